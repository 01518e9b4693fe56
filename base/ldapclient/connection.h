#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/net/conn.h"
#include "base/net/tls_config.h"

/// The client's side of LDAP version 3. Not `ldap`, which is the console's package for signing in through it.
namespace lumeris::ldapclient {

inline constexpr errors::Named ErrEmptyPassword{"ldap: empty password not allowed by the client"};
inline constexpr errors::Named ErrNoAnswer{"ldap: the server did not answer in time"};

inline constexpr int ResultInvalidCredentials = 49;

/// The payload of every refusal by the server: `error.As<ldapclient::ResultError>()`.
struct ResultError {
  int Code = 0;
  std::string Diagnostic;  ///< The server's own words; may be empty.

  /// Reads like `LDAP Result Code 34 "Invalid DN syntax": invalid DN`.
  std::string Text() const;
};

/// A search of the whole subtree, without limits, that follows neither aliases nor referrals.
struct SearchRequest {
  std::string BaseDN;
  std::string Filter;
  /// None means all.
  std::vector<std::string> Attributes;

  std::string String() const;
};

struct Attribute {
  std::string Name;  ///< As the server spells it.
  std::vector<std::string> Values;
};

struct Entry {
  std::string DN;
  std::vector<Attribute> Attributes;
};

/// One session with a server, for one task. Its waits end with the context. After a `ResultError` it can be used
/// further; once the transport has failed or the server has kept silent or talked nonsense, every call fails.
/// Destroying it ends the session without waiting.
class Connection {
 public:
  /// Over a plain or a TLS connection. A request whose answer is not whole after `requestTimeout` is `ErrNoAnswer`.
  static Result<Connection> Over(std::unique_ptr<net::Conn> transport, Duration requestTimeout);
  Connection(Connection&&) noexcept;
  Connection& operator=(Connection&&) noexcept;
  ~Connection();

  /// `host` is the name that the server's certificate must hold for.
  Result<> StartTLS(const Context& ctx, const net::TLSContext& tls, std::string_view host);

  /// A simple bind. An empty password is `ErrEmptyPassword` and is not sent: servers may take it for an unauthenticated
  /// bind, and accept it.
  Result<> Bind(const Context& ctx, const std::string& name, std::string_view password);

  /// Proves nothing. With an empty name it is the anonymous bind.
  Result<> UnauthenticatedBind(const Context& ctx, const std::string& name);

  /// A search that the server cuts short fails.
  Result<std::vector<Entry>> Search(const Context& ctx, const SearchRequest& request);

  /// Why every further call fails; nothing while the server answers.
  const std::optional<Error>& Failure() const;

 private:
  class Session;
  explicit Connection(std::unique_ptr<Session> session);

  std::unique_ptr<Session> session;
};

}  // namespace lumeris::ldapclient
