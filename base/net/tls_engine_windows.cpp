/*
 * Runs the client side of TLS through Schannel on strings in memory. AddInput appends received
 * bytes to Input; Handshake and Decrypt consume whole messages from its front and keep the
 * remainder; what has to be sent gathers in Output until TakeOutput hands it over. Schannel is
 * told not to judge the server's certificate, so Handshake does it through Verify before it
 * declares the connection established. Decrypt and Encrypt need a completed handshake.
 */
#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>

#include "base/net/errors.h"
#include "base/net/schannel.h"
#include "base/net/tls_engine.h"
#include "base/os/error.h"
#include "base/os/wide_text.h"
#include "base/text/strings.h"

namespace lumeris::net {
namespace {

// With ALLOCATE_MEMORY Schannel allocates the output tokens, which Step must free.
// MANUAL_CRED_VALIDATION leaves the certificate to Verify. USE_SUPPLIED_CREDS makes Schannel
// report a request for a client certificate instead of looking for one, and Handshake deals with
// that status.
constexpr unsigned long ContextFlags = ISC_REQ_ALLOCATE_MEMORY | ISC_REQ_CONFIDENTIALITY | ISC_REQ_REPLAY_DETECT |
                                       ISC_REQ_SEQUENCE_DETECT | ISC_REQ_STREAM | ISC_REQ_MANUAL_CRED_VALIDATION |
                                       ISC_REQ_USE_SUPPLIED_CREDS;

Error Failure(SECURITY_STATUS status) {
  return errors::Format("tls: %s", os::ErrorText(status));
}

Error Unverified(std::string_view reason) {
  return errors::Format("tls: failed to verify certificate: %s", reason);
}

// The result only points at the bytes, which must outlive the call that uses it. Without bytes it
// is a free slot in which Schannel can report something.
SecBuffer BufferFor(unsigned long type, std::span<char> bytes = {}) {
  return {.cbBuffer = static_cast<unsigned long>(bytes.size()), .BufferType = type, .pvBuffer = bytes.data()};
}

template <size_t Size>
SecBufferDesc Describe(std::array<SecBuffer, Size>& buffers) {
  return {.ulVersion = SECBUFFER_VERSION, .cBuffers = Size, .pBuffers = buffers.data()};
}

/// The end of the input that a call has left for the next one.
template <size_t Size>
std::string Rest(const std::array<SecBuffer, Size>& buffers, std::string_view input) {
  // Only the count of the extra buffer is used, since the handshake doesn't promise a pointer.
  // With 100 bytes of input and a count of 30, the last 30 are kept, from offset 70. No such
  // buffer means that everything was used up.
  const auto extra = std::ranges::find(buffers, SECBUFFER_EXTRA, &SecBuffer::BufferType);
  return extra != buffers.end() ? std::string(input.substr(input.size() - extra->cbBuffer)) : std::string();
}

/// What is wrong with a chain. Whatever stands among the given roots is trusted, also an intermediate authority or the
/// peer's own certificate, and nobody needs to vouch for it.
DWORD FaultsOf(const CERT_CHAIN_CONTEXT& chain, HCERTSTORE roots) {
  const DWORD faults = chain.TrustStatus.dwErrorStatus;
  const CERT_SIMPLE_CHAIN& links = *chain.rgpChain[0];
  // Without a store of own roots the span is empty, and the verdict of Windows stands as it is.
  for (const CERT_CHAIN_ELEMENT* link : std::span(links.rgpElement, roots != nullptr ? links.cElement : 0)) {
    if (const CERT_CONTEXT* trusted =
            CertFindCertificateInStore(roots, X509_ASN_ENCODING, 0, CERT_FIND_EXISTING, link->pCertContext, nullptr)) {
      CertFreeCertificateContext(trusted);
      // Only the faults of a missing or unknown root are forgiven. A chain that is both partial
      // and out of date still comes back as out of date.
      return faults & ~DWORD{CERT_TRUST_IS_PARTIAL_CHAIN | CERT_TRUST_IS_UNTRUSTED_ROOT};
    }
  }
  return faults;
}

/// The names for which a certificate holds. Where it lists no host names, its common name is one.
class CertificateNames {
 public:
  explicit CertificateNames(const CERT_CONTEXT& certificate) {
    const CERT_INFO& info = *certificate.pCertInfo;
    CERT_ALT_NAME_INFO* names = nullptr;
    DWORD size = 0;
    // The subject's alternative names. If the extension is missing or can't be decoded, both lists
    // stay empty and the common name below takes over for hosts.
    if (const CERT_EXTENSION* extension = CertFindExtension(szOID_SUBJECT_ALT_NAME2, info.cExtension, info.rgExtension);
        extension != nullptr &&
        CryptDecodeObjectEx(X509_ASN_ENCODING, X509_ALTERNATE_NAME, extension->Value.pbData, extension->Value.cbData,
                            CRYPT_DECODE_ALLOC_FLAG, nullptr, static_cast<void*>(&names), &size) != 0) {
      for (const CERT_ALT_NAME_ENTRY& name : std::span(names->rgAltEntry, names->cAltEntry)) {
        if (name.dwAltNameChoice == CERT_ALT_NAME_DNS_NAME) {
          hosts.push_back(os::FromWide(name.pwszDNSName));
        } else if (name.dwAltNameChoice == CERT_ALT_NAME_IP_ADDRESS) {
          addresses.emplace_back(name.IPAddress.pbData, name.IPAddress.pbData + name.IPAddress.cbData);
        }
      }
      // CRYPT_DECODE_ALLOC_FLAG made the call allocate the names with LocalAlloc.
      LocalFree(names);
    }
    // A certificate that lists only addresses gets here too, but its common name counts only for
    // host names: Cover compares an address with nothing but the listed addresses.
    if (hosts.empty()) {
      std::array<wchar_t, 256> common{};
      // The call takes a pointer to non-const, hence a copy of the literal.
      char commonName[] = szOID_COMMON_NAME;
      CertGetNameStringW(&certificate, CERT_NAME_ATTR_TYPE, 0, commonName, common.data(), common.size());
      hosts.push_back(os::FromWide(common.data()));
    }
  }

  bool Cover(std::string_view name) const {
    if (const std::optional<IP> address = ParseIP(text::Cut(name, "%").Before)) {
      const std::string bytes(address->AsBytes().begin() + (address->IsV4() ? 12 : 0), address->AsBytes().end());
      return std::ranges::count(addresses, bytes) > 0;
    }
    name = text::TrimSuffix(name, ".");
    return std::ranges::any_of(hosts, [name](std::string_view host) {
      // A "*" stands for one whole label.
      return text::AsciiEqualFold(host, name) ||
             (text::ConsumePrefix(host, "*.") && text::AsciiEqualFold(host, text::Cut(name, ".").After));
    });
  }

 private:
  std::vector<std::string> hosts;
  std::vector<std::string> addresses;
};

}  // namespace

struct TLSConn::Engine::Session {
  Session(const TLSContext& context, std::string_view host)
      : Context(context), State(*context.state), Name(State.serverName.empty() ? host : State.serverName) {}
  // The destructor deletes the security context, so a copy would have it deleted twice.
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  ~Session() {
    if (HasHandle) {
      DeleteSecurityContext(&Handle);
    }
  }

  /// One step of the handshake, or of the farewell.
  SECURITY_STATUS Step(SecBufferDesc* input) {
    std::array output{BufferFor(SECBUFFER_TOKEN)};
    SecBufferDesc description = Describe(output);
    unsigned long attributes = 0;
    // The first call has no context yet and creates one in Handle; later calls pass it back in.
    // The credentials are shared and const here, but the function's signature wants them mutable.
    const SECURITY_STATUS status = InitializeSecurityContextW(
        const_cast<CredHandle*>(&State.credentials), HasHandle ? &Handle : nullptr, os::ToWide(Name).data(),
        ContextFlags, 0, 0, input, 0, &Handle, &description, &attributes, nullptr);
    // Once set it stays set, so a later failure doesn't keep the destructor from deleting the
    // context.
    HasHandle |= status == SEC_I_CONTINUE_NEEDED || status == SEC_E_OK;
    // A token is passed on whatever the status, since a failing step may produce one as well.
    if (output[0].pvBuffer != nullptr) {
      Output.append(static_cast<const char*>(output[0].pvBuffer), output[0].cbBuffer);
      FreeContextBuffer(output[0].pvBuffer);
    }
    return status;
  }

  // Checks the chain first and the name second. Needs the Mutex held and a handshake that Schannel
  // has completed, because only then is there a certificate to query.
  Result<> Verify() {
    const CERT_CONTEXT* received = nullptr;
    if (const SECURITY_STATUS status = QueryContextAttributesW(&Handle, SECPKG_ATTR_REMOTE_CERT_CONTEXT, &received);
        status != SEC_E_OK) {
      return Failure(status);
    }
    const std::unique_ptr<const CERT_CONTEXT, decltype(&CertFreeCertificateContext)> certificate(
        received, &CertFreeCertificateContext);
    char serverAuthentication[] = szOID_PKIX_KP_SERVER_AUTH;
    char* usages[] = {serverAuthentication};
    CERT_CHAIN_PARA parameters{.cbSize = sizeof(CERT_CHAIN_PARA)};
    // The chain must be good for authenticating a server; otherwise a fault is set in its trust
    // status.
    parameters.RequestedUsage = {.dwType = USAGE_MATCH_TYPE_OR, .Usage = {1, usages}};
    const CERT_CHAIN_CONTEXT* chain = nullptr;
    // A null engine is the default one with the system's roots. The store that comes with the
    // received certificate supplies the intermediate ones the server sent. Missing ones are looked
    // up only in the cache, as a download would block while the Mutex is held.
    if (CertGetCertificateChain(State.engine, received, nullptr, received->hCertStore, &parameters,
                                CERT_CHAIN_CACHE_ONLY_URL_RETRIEVAL, nullptr, &chain) == 0) {
      return os::LastError("CertGetCertificateChain");
    }
    const DWORD faults = FaultsOf(*chain, State.roots);
    CertFreeCertificateChain(chain);
    // Tested ahead of the other faults to give the more precise message.
    if ((faults & CERT_TRUST_IS_NOT_TIME_VALID) != 0) {
      return Unverified("certificate has expired or is not yet valid");
    }
    if (faults != 0) {
      return Unverified("no trusted authority vouches for it");
    }
    return CertificateNames(*certificate).Cover(Name) ? Result<>() : Unverified("hostname mismatch");
  }

  // Keeps alive the object that State refers to.
  const TLSContext Context;
  const TLSContext::State& State;
  const std::string Name;
  std::mutex Mutex;
  CtxtHandle Handle{};
  bool HasHandle = false;
  // Received and still encrypted. It may hold part of a message, or several messages.
  std::string Input;
  std::string Output;
  std::string Plain;  ///< What is decrypted and not yet read.
  // Atomic because IsEstablished reads it without the lock.
  std::atomic<bool> Established = false;
  bool Ended = false;  ///< The peer has said its last.
  bool Finished = false;
};

TLSConn::Engine::Engine(std::unique_ptr<Session> session) : session(std::move(session)) {}

TLSConn::Engine::~Engine() = default;

Result<std::unique_ptr<TLSConn::Engine>> TLSConn::Engine::Client(const TLSContext& context, std::string_view host) {
  auto session = std::make_unique<Session>(context, host);
  if (session->State.verifies && session->Name.empty()) {
    return errors::New("tls: no server name to verify the certificate against");
  }
  // Windows takes the name as a string that ends at the first NUL, so it would see only the front
  // part.
  if (session->Name.contains('\0')) {
    return errors::Format("tls: invalid server name %q", session->Name);
  }
  return std::unique_ptr<Engine>(new Engine(std::move(session)));
}

Result<std::unique_ptr<TLSConn::Engine>> TLSConn::Engine::Server(const TLSContext&) {
  // ForServer yields no context on Windows, so a caller can get here only with a client's.
  errors::Fail("programs for Windows serve no TLS");
}

bool TLSConn::Engine::IsEstablished() const {
  return session->Established;
}

Result<> TLSConn::Engine::Handshake() {
  const std::lock_guard lock(session->Mutex);
  // The first step takes no input and produces the client's opening message. Any status but
  // "continue" means that there is nothing to go on with.
  if (!session->HasHandle) {
    if (const SECURITY_STATUS status = session->Step(nullptr); status != SEC_I_CONTINUE_NEEDED) {
      return Failure(status);
    }
  }
  while (!session->Input.empty()) {
    // The empty second slot is where Schannel reports bytes beyond the message it has used.
    std::array input{BufferFor(SECBUFFER_TOKEN, session->Input), BufferFor(SECBUFFER_EMPTY)};
    SecBufferDesc description = Describe(input);
    const SECURITY_STATUS status = session->Step(&description);
    // Input stays whole, so that the next AddInput completes the message.
    if (status == SEC_E_INCOMPLETE_MESSAGE) {
      return ErrWouldBlock;
    }
    if (status == SEC_I_INCOMPLETE_CREDENTIALS) {
      continue;  // The server asks for a certificate. The same input once more goes on without one.
    }
    // Done before the status is judged: what follows the last handshake message already belongs to
    // Decrypt.
    session->Input = Rest(input, session->Input);
    if (status == SEC_E_OK) {
      if (session->State.verifies) {
        TRY(session->Verify());
      }
      // Comes after Verify, so a rejected certificate leaves the connection not established, and
      // Finish then sends nothing.
      session->Established = true;
      return {};
    }
    if (status != SEC_I_CONTINUE_NEEDED) {
      return Failure(status);
    }
  }
  // The server's answer is needed. Output may hold a message that has to be sent first.
  return ErrWouldBlock;
}

Result<size_t> TLSConn::Engine::Decrypt(std::span<char> buffer) {
  const std::lock_guard lock(session->Mutex);
  // Decrypted bytes left from an earlier call are served first. Once Ended is set, nothing more is
  // decrypted and the result is 0.
  if (session->Plain.empty() && !session->Ended) {
    std::string& input = session->Input;
    if (input.empty()) {
      return ErrWouldBlock;
    }
    // DecryptMessage wants four buffers for a stream: it works in place and relabels them as
    // header, data, trailer and extra.
    std::array buffers{BufferFor(SECBUFFER_DATA, input), BufferFor(SECBUFFER_EMPTY), BufferFor(SECBUFFER_EMPTY),
                       BufferFor(SECBUFFER_EMPTY)};
    SecBufferDesc description = Describe(buffers);
    const SECURITY_STATUS status = DecryptMessage(&session->Handle, &description, 0, nullptr);
    if (status == SEC_E_INCOMPLETE_MESSAGE) {
      return ErrWouldBlock;
    }
    if (status != SEC_E_OK && status != SEC_I_CONTEXT_EXPIRED) {
      return Failure(status);
    }
    if (const auto data = std::ranges::find(buffers, SECBUFFER_DATA, &SecBuffer::BufferType);
        status == SEC_E_OK && data != buffers.end()) {
      // The data lies inside input, so it has to be copied out before input is overwritten below.
      session->Plain.assign(static_cast<const char*>(data->pvBuffer), data->cbBuffer);
    }
    input = Rest(buffers, input);
    session->Ended = session->Plain.empty();  // Not every system tells a closing message from an empty record.
  }
  // With 10 bytes in Plain and room for 4, three calls return 4, 4 and 2.
  const size_t count = session->Plain.copy(buffer.data(), buffer.size());
  session->Plain.erase(0, count);
  return count;
}

Result<> TLSConn::Engine::Encrypt(std::string_view bytes) {
  const std::lock_guard lock(session->Mutex);
  SecPkgContext_StreamSizes sizes{};
  if (const SECURITY_STATUS status = QueryContextAttributesW(&session->Handle, SECPKG_ATTR_STREAM_SIZES, &sizes);
      status != SEC_E_OK) {
    return Failure(status);
  }
  while (!bytes.empty()) {
    // A record holds a limited amount. If the limit is 16384, then 40000 bytes become records of
    // 16384, 16384 and 7232. Empty input makes no record.
    const std::string_view part = bytes.substr(0, sizes.cbMaximumMessage);
    std::string record(sizes.cbHeader + part.size() + sizes.cbTrailer, '\0');
    part.copy(record.data() + sizes.cbHeader, part.size());
    const std::span whole(record);
    // The three parts lie side by side in one string and are encrypted in place. The last slot
    // stays empty, as Schannel asks.
    std::array buffers{BufferFor(SECBUFFER_STREAM_HEADER, whole.first(sizes.cbHeader)),
                       BufferFor(SECBUFFER_DATA, whole.subspan(sizes.cbHeader, part.size())),
                       BufferFor(SECBUFFER_STREAM_TRAILER, whole.last(sizes.cbTrailer)), BufferFor(SECBUFFER_EMPTY)};
    SecBufferDesc description = Describe(buffers);
    if (const SECURITY_STATUS status = EncryptMessage(&session->Handle, 0, &description, 0); status != SEC_E_OK) {
      return Failure(status);
    }
    // cbTrailer is only an upper bound, and the call lowers the buffer's count to what it used.
    // With 5 bytes of header, 100 of data and 20 used out of 36 for the trailer, 125 are appended
    // and the unused 16 left out.
    session->Output.append(record, 0, buffers[0].cbBuffer + buffers[1].cbBuffer + buffers[2].cbBuffer);
    bytes.remove_prefix(part.size());
  }
  return {};
}

void TLSConn::Engine::Finish() {
  const std::lock_guard lock(session->Mutex);
  // The order matters: a call before the handshake is done returns without setting Finished, so a
  // later one can still say goodbye.
  if (!session->Established || std::exchange(session->Finished, true)) {
    return;
  }
  DWORD request = SCHANNEL_SHUTDOWN;
  std::array buffers{BufferFor(SECBUFFER_TOKEN, {reinterpret_cast<char*>(&request), sizeof(request)})};
  SecBufferDesc description = Describe(buffers);
  if (ApplyControlToken(&session->Handle, &description) == SEC_E_OK) {
    // The control token only announces the shutdown. This step makes the closing message and puts
    // it into Output, from where TakeOutput must still fetch it.
    session->Step(nullptr);
  }
}

void TLSConn::Engine::AddInput(std::string_view bytes) {
  const std::lock_guard lock(session->Mutex);
  session->Input.append(bytes);
}

std::string TLSConn::Engine::TakeOutput() {
  const std::lock_guard lock(session->Mutex);
  return std::exchange(session->Output, {});
}

std::string TLSConn::Engine::NegotiatedProtocol() const {
  // ForClient refuses a config with application protocols, so none can have been agreed on.
  return {};
}

std::string TLSConn::Engine::CipherSuite() const {
  const std::lock_guard lock(session->Mutex);
  // Starts zeroed, so a query that fails without filling it in gives an empty name.
  SecPkgContext_CipherInfo info{.dwVersion = SECPKGCONTEXT_CIPHERINFO_V1};
  QueryContextAttributesW(&session->Handle, SECPKG_ATTR_CIPHER_INFO, &info);
  return os::FromWide(info.szCipherSuite);
}

TLSVersion TLSConn::Engine::Version() const {
  // ForClient enables no other version.
  return TLSVersion::V12;
}

}  // namespace lumeris::net
