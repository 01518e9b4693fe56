/*
 * Opens connections to a directory server. `DialHosts` prepares TLS once and then tries the
 * entry's hosts one after another, while `DialHost` gives each of them a time limit of its own for
 * `Connect` and the first bind. The kind of error steers the loop: `Unreachable` leads to the next
 * host, and any other outcome is final.
 */
#include "pkg/services/ldap/dial.h"

#include "base/net/dial.h"
#include "base/net/tls.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/services/ldap/errors.h"
#include "pkg/services/ldap/settings.h"

namespace lumeris::ldap {
namespace {

using ldapclient::Connection;

/// Nothing without `UseSSL`; the files that the entry names must be good all the same.
Result<std::optional<net::TLSContext>> LoadTLS(const ServerConfig& config) {
  net::TLSConfig settings{.InsecureSkipVerify = config.SkipVerifySSL};
  if (!config.RootCACert.empty()) {
    net::CertPool& roots = settings.RootCAs.emplace();
    for (const std::string& path : text::Split(config.RootCACert, " ")) {
      if (!roots.AppendCertsFromPEM(TRY(os::ReadFile(path)))) {
        return errors::Format("Failed to append CA certificate %s", path);
      }
    }
  }
  // It takes both paths to show a client certificate; with one of them empty the connection goes
  // without.
  if (!config.ClientCert.empty() && !config.ClientKey.empty()) {
    settings.Certificate = TRY(net::KeyPair::FromFiles(config.ClientCert, config.ClientKey));
  }
  if (!config.UseSSL) {
    return std::nullopt;
  }
  return std::optional(TRY(net::TLSContext::ForClient(settings)));
}

Result<Connection> Connect(const Context& connecting, const ServerConfig& config,
                           const std::optional<net::TLSContext>& tls, std::string_view host) {
  std::unique_ptr<net::Conn> transport =
      TRY(net::Dial(connecting, net::Network::TCP, net::JoinHostPort(host, std::to_string(config.Port))));
  // TLS either wraps the transport before any LDAP message is sent, or comes below as an upgrade
  // of the open LDAP connection.
  if (tls && !config.StartTLS) {
    std::unique_ptr<net::TLSConn> secured = TRY(net::TLSConn::Client(std::move(transport), *tls, host));
    TRY(secured->Handshake(connecting));
    transport = std::move(secured);
  }
  Connection connection = TRY(Connection::Over(std::move(transport), config.RequestTimeout));
  if (tls && config.StartTLS) {
    TRY(connection.StartTLS(connecting, *tls, host));
  }
  return connection;
}

Result<Connection> DialHost(const Context& ctx, const ServerConfig& config, const std::optional<net::TLSContext>& tls,
                            std::string_view host, const FirstBind& bind) {
  // The upgrade and the bind count as connecting: a host that hangs in them must not keep us from the next.
  const CancelScope limited = ctx.WithTimeout(SpanOf(config.Timeout, 1s));
  Connection connection = TRY_OR(Connect(limited, config, tls, host), errors::Of(Unreachable{error}));
  if (bind) {
    // With a `Failure` on the connection the host counts as unreachable. Without one the bind's
    // own error passes unchanged, and that ends the search for a host.
    TRY_OR(bind(limited, connection),
           connection.Failure() ? errors::Of(Unreachable{*connection.Failure()}) : Error(error));
  }
  return connection;
}

}  // namespace

Result<Connection> DialHosts(const Context& ctx, const ServerConfig& config, const FirstBind& bind) {
  // A bad certificate file is reported as `Unreachable` too, before any host is dialled.
  const std::optional<net::TLSContext> tls = TRY_OR(LoadTLS(config), errors::Of(Unreachable{error}));
  // Even an empty text is one host.
  const std::vector<std::string_view> hosts = text::SplitViews(config.Host, " ");
  for (size_t index = 0;; ++index) {
    // Brackets come off because `JoinHostPort` adds them itself: "[::1]" and "::1" are both
    // dialled as "[::1]:port".
    Result<Connection> connection =
        DialHost(ctx, config, tls, text::TrimSuffix(text::TrimPrefix(hosts[index], "["), "]"), bind);
    if (!IsUnreachable(connection.Status()) || index + 1 == hosts.size()) {
      return connection;
    }
  }
}

}  // namespace lumeris::ldap
