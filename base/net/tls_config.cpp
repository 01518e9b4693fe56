/*
 * Turns a TLSConfig into an OpenSSL context for one side of a connection. Certificates and keys
 * are parsed once, when a CertPool or KeyPair is filled, and are then shared unchanged by the
 * contexts that use them. ForClient and ForServer both start with Prepare, which sets versions,
 * cipher suites and the own certificate, and then add what concerns their side: whom to trust,
 * renegotiation and the choice of protocol. The result holds a State, which owns the OpenSSL
 * context and the protocol list that its callback reads.
 */
#include "base/net/tls_config.h"

#include "base/net/openssl.h"
#include "base/net/tls_context_state.h"
#include "base/os/file.h"

namespace lumeris::net {

using openssl::Owned;

// The certificates of one PEM text. They are held behind a shared pointer to const, so sharing a
// batch costs no parsing and no copies.
struct CertPool::Batch {
  std::vector<Owned<X509>> certificates;
};

// The first certificate in the chain is the one that belongs to the key; those after it lead
// towards a root.
struct KeyPair::Parts {
  std::vector<Owned<X509>> chain;
  Owned<EVP_PKEY> key;
};

namespace {

Error LibraryFailure(std::string_view what) {
  return errors::Format("tls: %s: %s", what, openssl::TakeFailure());
}

const unsigned char* AsBytes(const std::string& text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

// Reading the system's roots takes tens of milliseconds, so all contexts share one store for the life of the process.
X509_STORE* SystemRoots() {
  // The first caller builds the store, and the language makes other threads wait for it. It is not
  // freed; contexts add references of their own.
  static X509_STORE* const roots = [] {
    X509_STORE* store = X509_STORE_new();
    X509_STORE_set_default_paths(store);
    return store;
  }();
  return roots;
}

// OpenSSL keeps the suites of TLS 1.3 apart from the older ones, so the names are sorted into two
// lists. An older name such as TLS_RSA_WITH_AES_128_CBC_SHA tells the cipher after "_WITH_";
// TLS_AES_128_GCM_SHA256 has no such part.
Result<> SetCipherSuites(SSL_CTX* library, const std::vector<std::string>& names) {
  std::string modern;
  std::string older;
  for (const std::string& name : names) {
    const std::string_view libraryName = OPENSSL_cipher_name(name.c_str());
    if (libraryName == "(NONE)") {
      return errors::Format("tls: unknown cipher suite %q", name);
    }
    std::string& list = name.contains("_WITH_") ? older : modern;
    list.append(list.empty() ? "" : ":").append(libraryName);
  }
  // A list without names is not passed on, so the library's default stays for that family. Naming
  // older suites alone therefore doesn't switch off those of TLS 1.3.
  if ((!modern.empty() && SSL_CTX_set_ciphersuites(library, modern.c_str()) != 1) ||
      (!older.empty() && SSL_CTX_set_cipher_list(library, older.c_str()) != 1)) {
    return LibraryFailure("cannot use the cipher suites");
  }
  return {};
}

// The order is kept: X25519 and P256 become "X25519:P-256". Without curves the library's own
// choice stands.
Result<> SetCurves(SSL_CTX* library, const std::vector<TLSCurve>& curves) {
  std::string names;
  for (const TLSCurve curve : curves) {
    names += names.empty() ? "" : ":";
    switch (curve) {
      case TLSCurve::P256:
        names += "P-256";
        break;
      case TLSCurve::P384:
        names += "P-384";
        break;
      case TLSCurve::P521:
        names += "P-521";
        break;
      case TLSCurve::X25519:
        names += "X25519";
        break;
    }
  }
  if (!names.empty() && SSL_CTX_set1_groups_list(library, names.c_str()) != 1) {
    return LibraryFailure("cannot use the curves");
  }
  return {};
}

// Stands in for the verdict on the chain: returning 1 lets the handshake go on whatever the check
// found.
int AcceptAnyCertificate(int /*isVerified*/, X509_STORE_CTX* /*chain*/) {
  return 1;
}

// Two separate questions: whether a client may come without a certificate, and whether one that it
// shows must verify. With VerifyIfGiven a client without one gets in, but one with a bad
// certificate is refused.
void SetClientAuth(SSL_CTX* library, TLSClientAuth wanted) {
  const bool isRequired = wanted == TLSClientAuth::RequireAny || wanted == TLSClientAuth::RequireAndVerify;
  const bool isVerified = wanted == TLSClientAuth::VerifyIfGiven || wanted == TLSClientAuth::RequireAndVerify;
  if (wanted != TLSClientAuth::None) {
    SSL_CTX_set_verify(library, SSL_VERIFY_PEER | (isRequired ? SSL_VERIFY_FAIL_IF_NO_PEER_CERT : 0),
                       isVerified ? nullptr : AcceptAnyCertificate);
    // The library refuses to resume a session with a certificate in a context without a name.
    const std::string name = "clients";
    SSL_CTX_set_session_id_context(library, AsBytes(name), static_cast<unsigned>(name.size()));
  }
}

// Writes the list as ALPN sends it, each name after a byte with its length: "h2" and "http/1.1"
// take 3 + 9 = 12 bytes. Hence the limit of 255, and an empty name is not allowed by the protocol.
Result<std::string> EncodeProtocols(const std::vector<std::string>& names) {
  std::string list;
  for (const std::string& name : names) {
    if (name.empty() || name.size() > UINT8_MAX) {
      return errors::Format("tls: invalid application protocol %q", name);
    }
    list.append(1, static_cast<char>(name.size())).append(name);
  }
  return list;
}

// A client with which we share no protocol is served as if it had named none.
int SelectProtocol(SSL* /*connection*/, const unsigned char** chosen, unsigned char* chosenSize,
                   const unsigned char* offered, unsigned offeredSize, void* argument) {
  const auto& ours = *static_cast<const std::string*>(argument);
  // Our list comes first, so our order of preference decides. Without a match the function still
  // sets `chosen`, but the answer NOACK makes the library disregard it.
  const int outcome = SSL_select_next_proto(const_cast<unsigned char**>(chosen), chosenSize, AsBytes(ours),
                                            static_cast<unsigned>(ours.size()), offered, offeredSize);
  return outcome == OPENSSL_NPN_NEGOTIATED ? SSL_TLSEXT_ERR_OK : SSL_TLSEXT_ERR_NOACK;
}

}  // namespace

// A text in which no certificate is found leaves the pool as it was and gives false.
bool CertPool::AppendCertsFromPEM(std::string_view pem) {
  Batch batch{openssl::ReadCertificates(pem)};
  if (batch.certificates.empty()) {
    return false;
  }
  batches.push_back(std::make_shared<const Batch>(std::move(batch)));
  return true;
}

Result<KeyPair> KeyPair::FromPEM(std::string_view chain, std::string_view key) {
  Parts parts{openssl::ReadCertificates(chain), openssl::ReadPrivateKey(key)};
  if (parts.chain.empty()) {
    return errors::New("tls: failed to find any PEM data in certificate input");
  }
  if (!parts.key) {
    return errors::New("tls: failed to find any PEM data in key input");
  }
  // The two checks above must come first: `front` needs a chain that isn't empty, and the
  // comparison needs a key. Only the first certificate has to match it.
  if (X509_check_private_key(parts.chain.front().get(), parts.key.get()) != 1) {
    return LibraryFailure("private key does not match public key");
  }
  return KeyPair(std::make_shared<const Parts>(std::move(parts)));
}

Result<KeyPair> KeyPair::FromFiles(const std::string& chainFile, const std::string& keyFile) {
  const std::string chain = TRY(os::ReadFile(chainFile));
  const std::string key = TRY(os::ReadFile(keyFile));
  return FromPEM(chain, key);
}

// Does what clients and servers have in common. The State is made on the heap and stays where it
// is, which the server's protocol callback relies on, as it keeps a pointer into it.
Result<std::shared_ptr<TLSContext::State>> TLSContext::Prepare(const TLSConfig& config) {
  auto state = std::make_shared<State>();
  state->serverName = config.ServerName;
  state->protocols = TRY(EncodeProtocols(config.NextProtos));
  state->library.reset(SSL_CTX_new(TLS_method()));
  SSL_CTX* library = state->library.get();
  if (library == nullptr || SSL_CTX_set_min_proto_version(library, static_cast<int>(config.MinVersion)) != 1 ||
      SSL_CTX_set_max_proto_version(library, static_cast<int>(config.MaxVersion)) != 1) {
    return LibraryFailure("cannot use the protocol versions");
  }
  if (config.MinVersion < TLSVersion::V12) {
    SSL_CTX_set_security_level(library, 0);  // Every higher level refuses the handshakes of the old versions.
  }
  // Idle connections give their buffers back, which saves memory where many are open.
  SSL_CTX_set_mode(library, SSL_MODE_RELEASE_BUFFERS);
  TRY(SetCipherSuites(library, config.CipherSuites));

  if (config.Certificate) {
    const KeyPair::Parts& parts = *config.Certificate->parts;
    // The certificate goes in before the key, which the library then checks against it.
    bool usable = SSL_CTX_use_certificate(library, parts.chain.front().get()) == 1 &&
                  SSL_CTX_use_PrivateKey(library, parts.key.get()) == 1;
    // Starts at 1, since the first certificate is already in place. The context takes its own
    // reference to each, so the shared parts remain valid for others.
    for (size_t i = 1; usable && i < parts.chain.size(); i++) {
      usable = SSL_CTX_add1_chain_cert(library, parts.chain[i].get()) == 1;
    }
    if (!usable) {
      return LibraryFailure("cannot use the certificate");
    }
  }
  return state;
}

void TLSContext::Trust(State& state, const CertPool& roots) {
  for (const auto& batch : roots.batches) {
    for (const auto& certificate : batch->certificates) {
      // This is the context's own store. The shared one with the system's roots must not be given
      // here, or the pool would hold for other contexts too.
      X509_STORE_add_cert(SSL_CTX_get_cert_store(state.library.get()), certificate.get());
    }
  }
  // Whatever stands in the pool is trusted, also an intermediate or the peer's own certificate.
  X509_VERIFY_PARAM_set_flags(SSL_CTX_get0_param(state.library.get()), X509_V_FLAG_PARTIAL_CHAIN);
}

Result<TLSContext> TLSContext::ForClient(const TLSConfig& config) {
  auto state = TRY(Prepare(config));
  SSL_CTX* library = state->library.get();
  SSL_CTX_set_verify(library, config.InsecureSkipVerify ? SSL_VERIFY_NONE : SSL_VERIFY_PEER, nullptr);
  // A given pool replaces the system's roots and is not added to them. Without verification the
  // roots aren't even loaded.
  if (config.RootCAs) {
    Trust(*state, *config.RootCAs);
  } else if (!config.InsecureSkipVerify) {
    // This call adds a reference, so freeing the context leaves the shared store alive.
    SSL_CTX_set1_cert_store(library, SystemRoots());
  }
  if (!config.AllowRenegotiation) {
    SSL_CTX_set_options(library, SSL_OP_NO_RENEGOTIATION);
  }
  // With no protocols the list is empty, and the client offers none.
  SSL_CTX_set_alpn_protos(library, AsBytes(state->protocols), static_cast<unsigned>(state->protocols.size()));
  return TLSContext(std::move(state));
}

Result<TLSContext> TLSContext::ForServer(const TLSConfig& config) {
  if (!config.Certificate) {
    return errors::New("tls: no certificates configured");
  }
  auto state = TRY(Prepare(config));
  SSL_CTX* library = state->library.get();
  SSL_CTX_set_options(library, SSL_OP_NO_RENEGOTIATION);
  // By default the library follows the client's order of suites; this option puts the server's
  // first.
  if (!config.PreferClientCipherSuites) {
    SSL_CTX_set_options(library, SSL_OP_CIPHER_SERVER_PREFERENCE);
  }
  TRY(SetCurves(library, config.Curves));
  // Sessions are resumed from tickets alone, so that they cost the server no memory.
  SSL_CTX_set_session_cache_mode(library, SSL_SESS_CACHE_OFF);
  if (config.ClientCAs) {
    Trust(*state, *config.ClientCAs);
  }
  // An explicit choice wins. Otherwise naming client authorities means that a valid certificate is
  // demanded, and without them none is asked for.
  SetClientAuth(library,
                config.ClientAuth.value_or(config.ClientCAs ? TLSClientAuth::RequireAndVerify : TLSClientAuth::None));
  if (!state->protocols.empty()) {
    // The callback gets the address of the list inside the State. Moving the shared pointer below
    // doesn't move the list, but it must stay unchanged as long as the context is in use.
    SSL_CTX_set_alpn_select_cb(library, SelectProtocol, &state->protocols);
  }
  return TLSContext(std::move(state));
}

}  // namespace lumeris::net
