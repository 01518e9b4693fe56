#include "pkg/services/ldap/dial.h"

#include "base/net/dial.h"
#include "base/net/tls.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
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
  if (!config.ClientCert.empty() && !config.ClientKey.empty()) {
    settings.Certificate = TRY(net::KeyPair::FromFiles(config.ClientCert, config.ClientKey));
  }
  if (!config.UseSSL) {
    return std::nullopt;
  }
  return std::optional(TRY(net::TLSContext::ForClient(settings)));
}

Result<Connection> DialHost(const Context& ctx, const ServerConfig& config, const std::optional<net::TLSContext>& tls,
                            std::string_view host) {
  // The upgrade counts as connecting: a host that hangs in it must not keep us from the next.
  const CancelScope limited = ctx.WithTimeout(SpanOf(config.Timeout, 1s));
  std::unique_ptr<net::Conn> transport =
      TRY(net::Dial(limited, net::Network::TCP, net::JoinHostPort(host, std::to_string(config.Port))));
  if (tls && !config.StartTLS) {
    std::unique_ptr<net::TLSConn> secured = TRY(net::TLSConn::Client(std::move(transport), *tls, host));
    TRY(secured->Handshake(limited));
    transport = std::move(secured);
  }
  Connection connection = TRY(Connection::Over(std::move(transport), config.RequestTimeout));
  if (tls && config.StartTLS) {
    TRY(connection.StartTLS(limited, *tls, host));
  }
  return connection;
}

}  // namespace

Result<Connection> DialHosts(const Context& ctx, const ServerConfig& config) {
  const std::optional<net::TLSContext> tls = TRY(LoadTLS(config));
  // Even an empty text is one host.
  const std::vector<std::string_view> hosts = text::SplitViews(config.Host, " ");
  for (size_t index = 0;; ++index) {
    Result<Connection> connection =
        DialHost(ctx, config, tls, text::TrimSuffix(text::TrimPrefix(hosts[index], "["), "]"));
    if (connection.Ok() || index + 1 == hosts.size()) {
      return connection;
    }
  }
}

}  // namespace lumeris::ldap
