#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

struct ssl_st;

namespace lumeris::net {

/// Protocol versions, with their numbers on the wire.
enum class TLSVersion : uint16_t { V10 = 0x0301, V11 = 0x0302, V12 = 0x0303, V13 = 0x0304 };

/// Elliptic curves for the key exchange, with their numbers on the wire.
enum class TLSCurve : uint16_t { P256 = 23, P384 = 24, P521 = 25, X25519 = 29 };

/// What a server wants of its clients: no certificate, any or none, any, a verified one or none, a verified one.
enum class TLSClientAuth { None, Request, RequireAny, VerifyIfGiven, RequireAndVerify };

/// Trusted root certificates. An empty pool trusts nobody. Cheap to copy.
class CertPool {
 public:
  /// Adds every readable certificate of a PEM text; false when there was none.
  bool AppendCertsFromPEM(std::string_view pem);

 private:
  friend class TLSContext;
  struct Batch;
  std::vector<std::shared_ptr<const Batch>> batches;
};

/// A certificate chain with its private key. Immutable and cheap to copy.
class KeyPair {
 public:
  /// The chain starts with the owner's certificate. Fails when a part is unreadable or the two don't belong together.
  static Result<KeyPair> FromPEM(std::string_view chain, std::string_view key);
  static Result<KeyPair> FromFiles(const std::string& chainFile, const std::string& keyFile);

 private:
  friend class TLSContext;
  struct Parts;
  explicit KeyPair(std::shared_ptr<const Parts> parts) : parts(std::move(parts)) {}
  std::shared_ptr<const Parts> parts;
};

/// The settings of one side of TLS connections. The defaults make a client that verifies against the system's roots.
struct TLSConfig {
  /// What this side presents: a server needs it, a client sends it when asked.
  std::optional<KeyPair> Certificate{};

  /// Client: the only roots to trust; the system's when absent.
  std::optional<CertPool> RootCAs{};
  /// Client: the name to announce and to find in the certificate, in place of the host that was dialled.
  std::string ServerName{};
  /// Client: accept any certificate for any name.
  bool InsecureSkipVerify = false;
  /// Client: go along when the server starts a new handshake.
  bool AllowRenegotiation = false;

  /// Server: when present, every client must show a certificate signed by one of these, unless `ClientAuth` says
  /// otherwise.
  std::optional<CertPool> ClientCAs{};
  /// Server: to be verified, certificates need `ClientCAs`.
  std::optional<TLSClientAuth> ClientAuth{};
  /// Server: choose the cipher suite by the client's preferences instead of its own.
  bool PreferClientCipherSuites = false;
  /// Server: most preferred first; the library's choice when empty.
  std::vector<TLSCurve> Curves{};

  TLSVersion MinVersion = TLSVersion::V12;
  TLSVersion MaxVersion = TLSVersion::V13;
  /// Names from the IANA registry, most preferred first. The suites of TLS 1.3 and the older ones are two lists;
  /// the one of which nothing is named keeps its default.
  std::vector<std::string> CipherSuites{};
  /// Application protocols (ALPN), most preferred first.
  std::vector<std::string> NextProtos{};
};

/// Settings made ready for use. Making one is dear, so keep it for all connections of a client or listener.
/// Immutable, cheap to copy, usable from any thread.
class TLSContext {
 public:
  static Result<TLSContext> ForClient(const TLSConfig& config);
  static Result<TLSContext> ForServer(const TLSConfig& config);

  /// Gives a client's roots, certificate, versions and name check to a connection that another library has made with
  /// OpenSSL, before its handshake. `host` is the name to verify unless the settings have their own.
  Result<> ApplyTo(ssl_st* session, std::string_view host) const;

 private:
  friend class TLSConn;
  struct State;
  explicit TLSContext(std::shared_ptr<const State> state) : state(std::move(state)) {}
  static Result<std::shared_ptr<State>> Prepare(const TLSConfig& config);
  static void Trust(State& state, const CertPool& roots);

  std::shared_ptr<const State> state;
};

}  // namespace lumeris::net
