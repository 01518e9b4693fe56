/*
 * Turns a stored data source into what is needed to talk to it over HTTP: client options, a
 * transport, a client or a TLS configuration. HTTPClientOptions decrypts the secrets and combines
 * them with the plain JSON settings and the server's configuration. GetHTTPTransport keeps one
 * transport for each data source id and makes a new one when the record's Updated differs, and
 * GetHTTPClient wraps that shared transport. GetTLSConfig works its options out anew on each call.
 */
#include "base/http/header.h"
#include "pkg/services/datasources/service/service.h"
#include "pkg/services/datasources/timeout.h"
#include "pkg/setting/cfg.h"

namespace lumeris::datasources::service {
namespace {

using SecureSettings = Service::SecureSettings;

// A secret that was not saved reads as empty, so callers get no error for it.
std::string ValueOf(const SecureSettings& secure, const std::string& key) {
  const auto found = secure.find(key);
  return found != secure.end() ? found->second : "";
}

backend::httpclient::TLSOptions TLSOptionsOf(const simplejson::Json& settings, const SecureSettings& secure) {
  backend::httpclient::TLSOptions tls{.InsecureSkipVerify = settings.Get("tlsSkipVerify").MustBool(),
                                      .ServerName = settings.Get("serverName").MustString()};
  // Certificates count only while their switch is on, so saved ones may stay in place unused.
  if (settings.Get("tlsAuthWithCACert").MustBool()) {
    tls.CACertificate = ValueOf(secure, "tlsCACert");
  }
  if (settings.Get("tlsAuth").MustBool()) {
    tls.ClientCertificate = ValueOf(secure, "tlsClientCert");
    tls.ClientKey = ValueOf(secure, "tlsClientKey");
  }
  return tls;
}

/// The numbered headers up to the first missing name, without the one that tells this server who a user is.
std::map<std::string, std::string> CustomHeaders(const simplejson::Json& settings, const SecureSettings& secure,
                                                 const setting::Cfg& cfg) {
  std::map<std::string, std::string> headers;
  // With names 1, 2 and 4 set, the count stops at 3 and the fourth header is not read.
  for (int64_t number = 1;; number++) {
    const std::string name = settings.Get(text::Format("httpHeaderName%d", number)).MustString();
    if (name.empty()) {
      return headers;
    }
    const auto value = secure.find(text::Format("httpHeaderValue%d", number));
    // Header names ignore case, so both are brought to one form first: x-proxy-user matches
    // X-Proxy-User.
    const bool isProxyHeader =
        cfg.AuthProxyEnabled && http::CanonicalHeaderKey(name) == http::CanonicalHeaderKey(cfg.AuthProxyHeaderName);
    // A name without a saved value is left out but does not end the count.
    if (value != secure.end() && !isProxyHeader) {
      headers[name] = value->second;
    }
  }
}

std::optional<backend::httpclient::BasicAuthOptions> BasicAuthOf(const DataSource& dataSource,
                                                                 const SecureSettings& secure) {
  // This switch wins over User, even if the user name that belongs to it is empty. The two ways
  // use different secrets.
  if (dataSource.BasicAuth) {
    return {{.User = dataSource.BasicAuthUser, .Password = ValueOf(secure, "basicAuthPassword")}};
  }
  if (!dataSource.User.empty()) {
    return {{.User = dataSource.User, .Password = ValueOf(secure, "password")}};
  }
  return std::nullopt;
}

// The service name is part of what Signature Version 4 signs, so a type without one is an error
// rather than a guess.
Result<std::string> SigV4ServiceOf(const std::string& type) {
  if (type == "prometheus" || type == "alertmanager") {
    return "aps";
  }
  if (type == "elasticsearch" || type == "zephrin-opensearch-datasource" ||
      type == "zephrin-es-open-distro-datasource") {
    return "es";
  }
  return errors::Format("Unsupported datasource %q", type);
}

Result<backend::httpclient::SigV4Config> SigV4Of(const DataSource& dataSource, const SecureSettings& secure) {
  const simplejson::Json& settings = dataSource.JsonData;
  const std::string service = TRY(SigV4ServiceOf(dataSource.Type));
  return backend::httpclient::SigV4Config{.AuthType = settings.Get("sigV4AuthType").MustString(),
                                          .Profile = settings.Get("sigV4Profile").MustString(),
                                          .Service = service,
                                          .AccessKey = ValueOf(secure, "sigV4AccessKey"),
                                          .SecretKey = ValueOf(secure, "sigV4SecretKey"),
                                          .AssumeRoleARN = settings.Get("sigV4AssumeRoleArn").MustString(),
                                          .ExternalID = settings.Get("sigV4ExternalId").MustString(),
                                          .Region = settings.Get("sigV4Region").MustString()};
}

}  // namespace

Result<httpclient::Options> Service::HTTPClientOptions(const Context& ctx, const DataSource& dataSource) {
  const SecureSettings secure = TRY(DecryptedValues(ctx, dataSource));
  const simplejson::Json& settings = dataSource.JsonData;
  httpclient::Options options{
      .Timeouts = backend::httpclient::DefaultTimeoutOptions,
      .BasicAuth = BasicAuthOf(dataSource, secure),
      .TLS = TLSOptionsOf(settings, secure),
      .Headers = CustomHeaders(settings, secure, dependencies.Cfg),
      .Labels = {{"datasource_type", dataSource.Type},
                 {"datasource_name", dataSource.Name},
                 {"datasource_uid", dataSource.Uid}},
  };
  // Replaces the overall limit alone. The other defaults, such as the one for dialling, stay.
  options.Timeouts->Timeout = TimeoutOf(dataSource);
  // Passes the plain settings on under their own keys. The decrypted values are not among them.
  for (const json::Member& setting : settings.Interface().Members()) {
    options.CustomOptions[std::string(setting.Key())] = setting.GetValue();
  }
  // Both the data source and the server must switch signing on. The type is checked inside, so an
  // unsupported one fails only then.
  if (settings.Get("sigV4Auth").MustBool() && dependencies.Cfg.SigV4AuthEnabled) {
    options.SigV4 = TRY(SigV4Of(dataSource, secure));
  }
  return options;
}

// The mutex guards the lookup alone, so that a slow transport does not block other data sources.
// The reference outlives the lock, so the map must keep its entries in place.
Service::CachedRoundTripper& Service::TransportOf(int64_t id) {
  const std::lock_guard lock(transportsMutex);
  return transports[id];
}

Result<http::Sender> Service::GetHTTPTransport(const Context& ctx, const DataSource& dataSource,
                                               const httpclient::Provider& provider,
                                               std::vector<httpclient::Middleware> moreMiddlewares) {
  CachedRoundTripper& cached = TransportOf(dataSource.Id);
  // Held while the transport is made: others who ask for the same data source wait here, then find
  // it cached.
  const tasks::Mutex::Guard lock = TRY(cached.Mutex.Lock(ctx));
  if (cached.RoundTripper && cached.Updated == dataSource.Updated) {
    return cached.RoundTripper;
  }
  // If a step from here on fails, the entry keeps what it had and the next call tries again. The
  // middlewares reach only a transport that is made here; a cached one is returned without regard
  // to them.
  httpclient::Options options = TRY(HTTPClientOptions(ctx, dataSource));
  options.Middlewares = std::move(moreMiddlewares);
  cached.RoundTripper = TRY(provider.GetTransport(std::move(options)));
  cached.Updated = dataSource.Updated;
  return cached.RoundTripper;
}

Result<http::Client> Service::GetHTTPClient(const Context& ctx, const DataSource& dataSource,
                                            const httpclient::Provider& provider) {
  http::Sender transport = TRY(GetHTTPTransport(ctx, dataSource, provider, {}));
  return http::Client{.Transport = std::move(transport), .Timeout = TimeoutOf(dataSource)};
}

Result<net::TLSConfig> Service::GetTLSConfig(const Context& ctx, const DataSource& dataSource,
                                             const httpclient::Provider& provider) {
  return provider.GetTLSConfig(TRY(HTTPClientOptions(ctx, dataSource)));
}

}  // namespace lumeris::datasources::service
