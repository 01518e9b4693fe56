/*
 * Turns a client's TLSConfig into Schannel credentials and, where the config brings its own roots,
 * a certificate chain engine built on just those. PEM certificates are decoded once into batches
 * that copies of a pool share. ForClient copies them into a memory store, makes the engine from
 * that store and acquires the credentials last. Several client settings, and servers altogether,
 * are refused with an error.
 */
#include "base/net/pem.h"
#include "base/net/schannel.h"
#include "base/os/error.h"

namespace lumeris::net {

struct CertPool::Batch {
  struct Release {
    void operator()(const CERT_CONTEXT* certificate) const { CertFreeCertificateContext(certificate); }
  };

  std::vector<std::unique_ptr<const CERT_CONTEXT, Release>> certificates;
};

bool CertPool::AppendCertsFromPEM(std::string_view pem) {
  Batch batch;
  for (const PEMBlock& block : SplitPEM(pem)) {
    // Base64 text is longer than what it decodes to, so a buffer of the text's size is enough. The
    // call then sets size to the decoded length.
    std::vector<BYTE> bytes(block.Text.size());
    auto size = static_cast<DWORD>(bytes.size());
    if (block.Type != "CERTIFICATE" ||
        CryptStringToBinaryA(block.Text.data(), static_cast<DWORD>(block.Text.size()), CRYPT_STRING_BASE64HEADER,
                             bytes.data(), &size, nullptr, nullptr) == 0) {
      continue;
    }
    if (const CERT_CONTEXT* certificate = CertCreateCertificateContext(X509_ASN_ENCODING, bytes.data(), size)) {
      batch.certificates.emplace_back(certificate);
    }
  }
  // Unreadable blocks among good ones are merely skipped, but a text without a single certificate
  // leaves the pool as it was.
  if (batch.certificates.empty()) {
    return false;
  }
  batches.push_back(std::make_shared<const Batch>(std::move(batch)));
  return true;
}

// The engine was built on the store, so it goes first. The checks allow for a State that ForClient
// gave up halfway.
TLSContext::State::~State() {
  if (hasCredentials) {
    FreeCredentialsHandle(&credentials);
  }
  if (engine != nullptr) {
    CertFreeCertificateChainEngine(engine);
  }
  if (roots != nullptr) {
    CertCloseStore(roots, 0);
  }
}

void TLSContext::Trust(State& state, const CertPool& roots) {
  state.roots = CertOpenStore(CERT_STORE_PROV_MEMORY, 0, 0, 0, nullptr);
  for (const auto& batch : roots.batches) {
    for (const auto& certificate : batch->certificates) {
      CertAddCertificateContextToStore(state.roots, certificate.get(), CERT_STORE_ADD_ALWAYS, nullptr);
    }
  }
}

/// TLS 1.2, which is what Schannel speaks with these credentials.
Result<TLSContext> TLSContext::ForClient(const TLSConfig& config) {
  // TLS 1.2 has to lie within the range: V10 to V12 passes, V13 to V13 doesn't.
  if (config.Certificate || !config.NextProtos.empty() || !config.CipherSuites.empty() ||
      config.MinVersion > TLSVersion::V12 || config.MaxVersion < TLSVersion::V12) {
    return errors::New("tls: programs for Windows choose only whom to trust");
  }
  auto state = std::make_shared<State>();
  state->serverName = config.ServerName;
  state->verifies = !config.InsecureSkipVerify;
  // Without RootCAs the engine stays null, which makes Windows build chains with its default
  // engine.
  if (state->verifies && config.RootCAs) {
    Trust(*state, *config.RootCAs);
    CERT_CHAIN_ENGINE_CONFIG settings{};
    // Older systems refuse the members that follow.
    settings.cbSize = offsetof(CERT_CHAIN_ENGINE_CONFIG, dwExclusiveFlags);
    settings.hExclusiveRoot = state->roots;
    if (CertCreateCertificateChainEngine(&settings, &state->engine) == 0) {
      return os::LastError("CertCreateCertificateChainEngine");
    }
  }
  SCHANNEL_CRED wanted{};
  wanted.dwVersion = SCHANNEL_CRED_VERSION;
  wanted.grbitEnabledProtocols = SP_PROT_TLS1_2_CLIENT;
  // Manual validation leaves judging the server's certificate to the connection's own code.
  // Without default credentials, Windows doesn't pick a client certificate by itself.
  wanted.dwFlags = SCH_CRED_MANUAL_CRED_VALIDATION | SCH_CRED_NO_DEFAULT_CREDS | SCH_USE_STRONG_CRYPTO;
  const SECURITY_STATUS status =
      AcquireCredentialsHandleW(nullptr, const_cast<wchar_t*>(UNISP_NAME_W), SECPKG_CRED_OUTBOUND, nullptr, &wanted,
                                nullptr, nullptr, &state->credentials, nullptr);
  if (status != SEC_E_OK) {
    return errors::Format("tls: %s", os::ErrorText(status));
  }
  // Set only now, since the destructor must not free a handle that was never acquired.
  state->hasCredentials = true;
  return TLSContext(std::move(state));
}

Result<TLSContext> TLSContext::ForServer(const TLSConfig&) {
  return errors::New("tls: programs for Windows serve no TLS");
}

}  // namespace lumeris::net
