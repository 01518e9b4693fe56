#include "base/net/tls.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <array>
#include <atomic>

#include "base/io/io.h"
#include "base/net/errors.h"
#include "base/net/tls_context_state.h"

namespace lumeris::net {
namespace {

constexpr size_t RecordSize = 16 * 1024;
constexpr size_t WriteBatchSize = 4 * RecordSize;

/// Under this context a write sends what fits at once and never waits.
Context EndedContext() {
  const CancelScope scope = Context::Background().WithCancel();
  return scope;
}

Result<> ExpectName(SSL* session, const std::string& name) {
  if (name.empty()) {
    if (SSL_get_verify_mode(session) == SSL_VERIFY_NONE) {
      return {};
    }
    return errors::New("tls: no server name to verify the certificate against");
  }
  bool usable = !name.contains('\0') && !name.starts_with('.');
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

Result<> TLSContext::Govern(SSL* session, std::string_view host) const {
  SSL_CTX* library = state->library.get();
  SSL_set_verify(session, SSL_CTX_get_verify_mode(library), nullptr);
  bool usable = SSL_set1_verify_cert_store(session, SSL_CTX_get_cert_store(library)) == 1 &&
                SSL_set1_param(session, SSL_CTX_get0_param(library)) == 1 &&
                SSL_set_min_proto_version(session, SSL_CTX_get_min_proto_version(library)) == 1 &&
                SSL_set_max_proto_version(session, SSL_CTX_get_max_proto_version(library)) == 1;
  if (X509* certificate = SSL_CTX_get0_certificate(library)) {
    STACK_OF(X509)* chain = nullptr;
    SSL_CTX_get0_chain_certs(library, &chain);
    usable = usable && SSL_use_cert_and_key(session, certificate, SSL_CTX_get0_privatekey(library), chain, 1) == 1;
  }
  if (!usable) {
    return errors::Format("tls: %s", openssl::TakeFailure());
  }
  return ExpectName(session, state->serverName.empty() ? std::string(host) : state->serverName);
}

/// The protocol's state between two memory buffers. It never waits, so its lock is only ever held briefly. Calls
/// that need more input fail with ErrWouldBlock.
class TLSConn::Engine {
 public:
  static Result<std::unique_ptr<Engine>> New(const TLSContext& context) {
    auto engine = std::make_unique<Engine>(context);
    if (!engine->session) {
      return errors::Format("tls: %s", openssl::TakeFailure());
    }
    SSL_set_bio(engine->session.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    return engine;
  }

  explicit Engine(const TLSContext& context) : context(context), session(SSL_new(context.state->library.get())) {}

  Result<> BecomeClient(std::string_view host) {
    SSL_set_connect_state(session.get());
    const std::string& configured = context.state->serverName;
    return ExpectName(session.get(), configured.empty() ? std::string(host) : configured);
  }

  void BecomeServer() { SSL_set_accept_state(session.get()); }

  bool IsEstablished() const { return established; }

  Result<> Handshake() {
    const std::lock_guard lock(mutex);
    ERR_clear_error();
    if (const int outcome = SSL_do_handshake(session.get()); outcome != 1) {
      return Explain(outcome);
    }
    established = true;
    return {};
  }

  Result<size_t> Decrypt(std::span<char> buffer) {
    const std::lock_guard lock(mutex);
    ERR_clear_error();
    size_t count = 0;
    const int outcome = SSL_read_ex(session.get(), buffer.data(), buffer.size(), &count);
    if (outcome != 1 && SSL_get_error(session.get(), outcome) != SSL_ERROR_ZERO_RETURN) {
      return Explain(outcome);
    }
    return count;
  }

  Result<> Encrypt(std::string_view bytes) {
    const std::lock_guard lock(mutex);
    ERR_clear_error();
    size_t count = 0;
    if (const int outcome = SSL_write_ex(session.get(), bytes.data(), bytes.size(), &count); outcome != 1) {
      return Explain(outcome);
    }
    return {};
  }

  void Finish() {
    const std::lock_guard lock(mutex);
    if (established && !failed && (SSL_get_shutdown(session.get()) & SSL_SENT_SHUTDOWN) == 0) {
      SSL_shutdown(session.get());
      ERR_clear_error();
    }
  }

  void AddInput(std::string_view bytes) {
    const std::lock_guard lock(mutex);
    BIO_write(SSL_get_rbio(session.get()), bytes.data(), static_cast<int>(bytes.size()));
  }

  std::string TakeOutput() {
    const std::lock_guard lock(mutex);
    return openssl::Drain(SSL_get_wbio(session.get()));
  }

  template <class Question>
  auto Ask(Question question) const {
    const std::lock_guard lock(mutex);
    return question(session.get());
  }

 private:
  Error Explain(int outcome) {
    if (SSL_get_error(session.get(), outcome) == SSL_ERROR_WANT_READ) {
      return ErrWouldBlock;
    }
    failed = true;
    const bool unverified = ERR_GET_REASON(ERR_peek_error()) == SSL_R_CERTIFICATE_VERIFY_FAILED;
    const std::string reason = openssl::TakeFailure();
    if (unverified) {
      return errors::Format("tls: failed to verify certificate: %s",
                            X509_verify_cert_error_string(SSL_get_verify_result(session.get())));
    }
    return errors::Format("tls: %s", reason);
  }

  const TLSContext context;
  mutable std::mutex mutex;
  openssl::Owned<SSL> session;
  std::atomic<bool> established = false;
  bool failed = false;
};

Result<std::unique_ptr<TLSConn>> TLSConn::Client(std::unique_ptr<Conn> transport, const TLSContext& context,
                                                 std::string_view host) {
  auto engine = TRY(Engine::New(context));
  TRY(engine->BecomeClient(host));
  return std::unique_ptr<TLSConn>(new TLSConn(std::move(transport), std::move(engine)));
}

Result<std::unique_ptr<TLSConn>> TLSConn::Server(std::unique_ptr<Conn> transport, const TLSContext& context) {
  auto engine = TRY(Engine::New(context));
  engine->BecomeServer();
  return std::unique_ptr<TLSConn>(new TLSConn(std::move(transport), std::move(engine)));
}

TLSConn::TLSConn(std::unique_ptr<Conn> transport, std::unique_ptr<Engine> engine)
    : transport(std::move(transport)), engine(std::move(engine)) {}

TLSConn::~TLSConn() {
  SendClosingMessage();
}

Result<> TLSConn::Handshake(const Context& ctx) {
  return RunHandshake(&ctx);
}

Result<> TLSConn::HandshakeNow() {
  return RunHandshake(nullptr);
}

Result<> TLSConn::RunHandshake(const Context* ctx) {
  while (!engine->IsEstablished()) {
    const Result<> step = engine->Handshake();
    // Also after a failure: the alert tells the peer what went wrong.
    const std::lock_guard lock(sending);
    const Result<> sent = SendOutput(ctx != nullptr ? *ctx : Context::Background());
    if (step) {
      return sent;
    }
    if (!step.Is(ErrWouldBlock)) {
      return step;
    }
    TRY(sent);
    if (TRY(Receive(ctx)) == 0) {
      return errors::Format("tls: handshake: %w", io::ErrUnexpectedEOF);
    }
  }
  return {};
}

Result<size_t> TLSConn::Read(const Context& ctx, std::span<char> buffer) {
  return Decrypt(&ctx, buffer);
}

Result<size_t> TLSConn::ReadNow(std::span<char> buffer) {
  return Decrypt(nullptr, buffer);
}

Result<size_t> TLSConn::Decrypt(const Context* ctx, std::span<char> buffer) {
  TRY(RunHandshake(ctx));
  for (;;) {
    Result<size_t> count = engine->Decrypt(buffer);
    if (count || !count.Is(ErrWouldBlock)) {
      return count;
    }
    // The peer may be waiting for our part of a key update or a renewed handshake.
    TRY(SendOutputUnlessBusy(ctx != nullptr ? *ctx : Context::Background()));
    if (TRY(Receive(ctx)) == 0) {
      return size_t{0};
    }
  }
}

Result<size_t> TLSConn::Receive(const Context* ctx) {
  std::array<char, RecordSize> buffer;
  const size_t count = TRY(ctx != nullptr ? transport->Read(*ctx, buffer) : transport->ReadNow(buffer));
  engine->AddInput({buffer.data(), count});
  return count;
}

Result<> TLSConn::Write(const Context& ctx, std::string_view bytes) {
  TRY(RunHandshake(&ctx));
  const std::lock_guard lock(sending);
  for (size_t done = 0; done < bytes.size(); done += WriteBatchSize) {
    TRY(engine->Encrypt(bytes.substr(done, WriteBatchSize)));
    TRY(SendOutput(ctx));
  }
  return {};
}

Result<> TLSConn::SendOutput(const Context& ctx) {
  for (std::string records = engine->TakeOutput(); !records.empty(); records = engine->TakeOutput()) {
    TRY(transport->Write(ctx, records));
  }
  return {};
}

// A reader must not queue behind a writer, who may be stuck until we read. That writer sends our records along.
Result<> TLSConn::SendOutputUnlessBusy(const Context& ctx) {
  const std::unique_lock lock(sending, std::try_to_lock);
  return lock ? SendOutput(ctx) : Result<>();
}

void TLSConn::SendClosingMessage() {
  if (const std::unique_lock lock(sending, std::try_to_lock); lock) {
    engine->Finish();
    SendOutput(EndedContext()).Ignore();  // A courtesy: the end of the stream follows anyway.
  }
}

void TLSConn::CloseWrite() {
  SendClosingMessage();
  transport->CloseWrite();
}

void TLSConn::Close() {
  SendClosingMessage();
  transport->Close();
}

std::string TLSConn::NegotiatedProtocol() const {
  return engine->Ask([](const SSL* session) {
    const unsigned char* name = nullptr;
    unsigned size = 0;
    SSL_get0_alpn_selected(session, &name, &size);
    return std::string(name, name + size);
  });
}

std::string TLSConn::CipherSuite() const {
  return engine->Ask([](const SSL* session) { return SSL_CIPHER_standard_name(SSL_get_current_cipher(session)); });
}

TLSVersion TLSConn::Version() const {
  return static_cast<TLSVersion>(engine->Ask(SSL_version));
}

}  // namespace lumeris::net
