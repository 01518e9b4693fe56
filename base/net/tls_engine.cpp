/*
 * Runs TLS through OpenSSL without touching a socket: AddInput puts received bytes into one memory
 * BIO, and what OpenSSL wants to send gathers in another until TakeOutput collects it. When
 * Handshake or Decrypt reports ErrWouldBlock, the caller sends the output, adds input and calls
 * again. A mutex in each session serializes the calls that use OpenSSL's state. ApplyTo instead
 * fits a context's settings to a session that is driven elsewhere.
 */
#include "base/net/tls_engine.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <atomic>
#include <mutex>

#include "base/net/errors.h"
#include "base/net/tls_context_state.h"

namespace lumeris::net {
namespace {

// Sets the name that OpenSSL compares with the certificate during the handshake, so it has to run
// before that. An empty name passes only when the session verifies nothing, as otherwise a valid
// certificate for any host would do.
Result<> ExpectName(SSL* session, const std::string& name) {
  if (name.empty()) {
    if (SSL_get_verify_mode(session) == SSL_VERIFY_NONE) {
      return {};
    }
    return errors::New("tls: no server name to verify the certificate against");
  }
  // c_str() would end at a NUL inside the name, and OpenSSL takes a leading dot to mean any
  // subdomain.
  bool usable = !name.contains('\0') && !name.starts_with('.');
  // Certificates hold no zones, so fe80::1%eth0 is checked as fe80::1. An address isn't announced
  // to the server, because SNI is for host names.
  if (const std::optional<IP> address = ParseIP(name.substr(0, name.find('%')))) {
    usable = usable && X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(session), address->String().c_str()) == 1;
  } else {
    const std::string host = name.ends_with('.') ? name.substr(0, name.size() - 1) : name;
    SSL_set_hostflags(session, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    usable =
        usable && SSL_set1_host(session, host.c_str()) == 1 && SSL_set_tlsext_host_name(session, host.c_str()) == 1;
  }
  if (!usable) {
    return errors::Format("tls: invalid server name %q", name);
  }
  return {};
}

}  // namespace

Result<> TLSContext::ApplyTo(SSL* session, std::string_view host) const {
  SSL_CTX* library = state->library.get();
  // Without a callback here, the session would keep one that the other library has set, which may accept anything.
  SSL_set_verify(session, SSL_CTX_get_verify_mode(library), [](int isValid, X509_STORE_CTX*) { return isValid; });
  // The parameters are copied before ExpectName runs, since the expected name is stored among
  // them.
  bool usable = SSL_set1_verify_cert_store(session, SSL_CTX_get_cert_store(library)) == 1 &&
                SSL_set1_param(session, SSL_CTX_get0_param(library)) == 1 &&
                SSL_set_min_proto_version(session, SSL_CTX_get_min_proto_version(library)) == 1 &&
                SSL_set_max_proto_version(session, SSL_CTX_get_max_proto_version(library)) == 1;
  if (X509* certificate = SSL_CTX_get0_certificate(library)) {
    STACK_OF(X509)* chain = nullptr;
    SSL_CTX_get0_chain_certs(library, &chain);
    // The final 1 lets this certificate replace one that the session already has.
    usable = usable && SSL_use_cert_and_key(session, certificate, SSL_CTX_get0_privatekey(library), chain, 1) == 1;
  }
  if (!usable) {
    return errors::Format("tls: %s", openssl::TakeFailure());
  }
  return ExpectName(session, state->serverName.empty() ? std::string(host) : state->serverName);
}

struct TLSConn::Engine::Session {
  static Result<std::unique_ptr<Session>> New(const TLSContext& context) {
    auto session = std::make_unique<Session>(context);
    if (!session->SSL) {
      return errors::Format("tls: %s", openssl::TakeFailure());
    }
    // The session owns both BIOs from here on. An empty memory BIO asks for a retry instead of
    // reporting the end, and so a lack of input becomes SSL_ERROR_WANT_READ.
    SSL_set_bio(session->SSL.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    return session;
  }

  explicit Session(const TLSContext& context) : Context(context), SSL(SSL_new(context.state->library.get())) {}

  // Needs the Mutex held and the outcome of the latest OpenSSL call. A lack of input leaves the
  // session usable; everything else marks it as Failed.
  Error Explain(int outcome) {
    if (SSL_get_error(SSL.get(), outcome) == SSL_ERROR_WANT_READ) {
      return ErrWouldBlock;
    }
    Failed = true;
    // Peeked at before TakeFailure gets at the error queue.
    const bool unverified = ERR_GET_REASON(ERR_peek_error()) == SSL_R_CERTIFICATE_VERIFY_FAILED;
    const std::string reason = openssl::TakeFailure();
    if (unverified) {
      return errors::Format("tls: failed to verify certificate: %s",
                            X509_verify_cert_error_string(SSL_get_verify_result(SSL.get())));
    }
    return errors::Format("tls: %s", reason);
  }

  // Keeps the shared state alive until SSL, declared further down and so destroyed earlier, is
  // gone.
  const TLSContext Context;
  std::mutex Mutex;
  openssl::Owned<::SSL> SSL;
  // Atomic because IsEstablished reads it without the lock.
  std::atomic<bool> Established = false;
  bool Failed = false;
};

TLSConn::Engine::Engine(std::unique_ptr<Session> session) : session(std::move(session)) {}

TLSConn::Engine::~Engine() = default;

Result<std::unique_ptr<TLSConn::Engine>> TLSConn::Engine::Client(const TLSContext& context, std::string_view host) {
  auto session = TRY(Session::New(context));
  SSL_set_connect_state(session->SSL.get());
  const std::string& configured = context.state->serverName;
  // The client's first message already carries the name, so this can't wait until the handshake.
  TRY(ExpectName(session->SSL.get(), configured.empty() ? std::string(host) : configured));
  return std::unique_ptr<Engine>(new Engine(std::move(session)));
}

Result<std::unique_ptr<TLSConn::Engine>> TLSConn::Engine::Server(const TLSContext& context) {
  auto session = TRY(Session::New(context));
  SSL_set_accept_state(session->SSL.get());
  return std::unique_ptr<Engine>(new Engine(std::move(session)));
}

bool TLSConn::Engine::IsEstablished() const {
  return session->Established;
}

Result<> TLSConn::Engine::Handshake() {
  const std::lock_guard lock(session->Mutex);
  // SSL_get_error also looks at the thread's error queue, where a leftover from another call would
  // turn a mere lack of input into a failure.
  ERR_clear_error();
  if (const int outcome = SSL_do_handshake(session->SSL.get()); outcome != 1) {
    return session->Explain(outcome);
  }
  session->Established = true;
  return {};
}

Result<size_t> TLSConn::Engine::Decrypt(std::span<char> buffer) {
  const std::lock_guard lock(session->Mutex);
  ERR_clear_error();
  size_t count = 0;
  SSL* const ssl = session->SSL.get();
  const int outcome = SSL_read_ex(ssl, buffer.data(), buffer.size(), &count);
  // SSL_ERROR_ZERO_RETURN is the peer's orderly close, and count is still 0 then.
  if (outcome != 1 && SSL_get_error(ssl, outcome) != SSL_ERROR_ZERO_RETURN) {
    return session->Explain(outcome);
  }
  return count;
}

Result<> TLSConn::Engine::Encrypt(std::string_view bytes) {
  const std::lock_guard lock(session->Mutex);
  ERR_clear_error();
  size_t count = 0;
  if (const int outcome = SSL_write_ex(session->SSL.get(), bytes.data(), bytes.size(), &count); outcome != 1) {
    return session->Explain(outcome);
  }
  return {};
}

void TLSConn::Engine::Finish() {
  const std::lock_guard lock(session->Mutex);
  SSL* const ssl = session->SSL.get();
  // OpenSSL forbids SSL_shutdown after a fatal error, hence the look at Failed. The closing
  // message lands in the output, so TakeOutput has to follow.
  if (session->Established && !session->Failed && (SSL_get_shutdown(ssl) & SSL_SENT_SHUTDOWN) == 0) {
    SSL_shutdown(ssl);
    ERR_clear_error();
  }
}

void TLSConn::Engine::AddInput(std::string_view bytes) {
  const std::lock_guard lock(session->Mutex);
  BIO_write(SSL_get_rbio(session->SSL.get()), bytes.data(), static_cast<int>(bytes.size()));
}

std::string TLSConn::Engine::TakeOutput() {
  const std::lock_guard lock(session->Mutex);
  return openssl::Drain(SSL_get_wbio(session->SSL.get()));
}

std::string TLSConn::Engine::NegotiatedProtocol() const {
  const std::lock_guard lock(session->Mutex);
  const unsigned char* name = nullptr;
  unsigned size = 0;
  SSL_get0_alpn_selected(session->SSL.get(), &name, &size);
  // Without an agreed protocol, name is null and size 0, which makes an empty string.
  return {name, name + size};
}

std::string TLSConn::Engine::CipherSuite() const {
  const std::lock_guard lock(session->Mutex);
  // This is the registry's spelling, as in TLS_AES_128_GCM_SHA256, and not OpenSSL's own for the
  // older suites.
  return SSL_CIPHER_standard_name(SSL_get_current_cipher(session->SSL.get()));
}

TLSVersion TLSConn::Engine::Version() const {
  const std::lock_guard lock(session->Mutex);
  // OpenSSL uses the numbers on the wire too: 0x0303 becomes V12.
  return static_cast<TLSVersion>(SSL_version(session->SSL.get()));
}

}  // namespace lumeris::net
