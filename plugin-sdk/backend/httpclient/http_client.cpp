/*
 * Builds HTTP clients and transports from options. New fills in defaults and calls GetTransport,
 * which derives the TLS configuration, the transport options and the list of middlewares in turn,
 * each open to change by its hook before it is used. A request passes the middlewares first, then
 * the step that removes secrets after a change of server, then the real transport. The overloads
 * without options share the process's default transport and skip all of this.
 */
#include "plugin-sdk/backend/httpclient/http_client.h"

#include "base/http/client/credentials.h"
#include "plugin-sdk/backend/httpclient/middleware.h"
#include "plugin-sdk/backend/httpclient/secret_headers.h"

namespace lumeris::backend::httpclient {
namespace {

// Only unset fields are filled, so an empty list of middlewares stays empty. New and GetTransport
// both call this; the second call finds everything set and changes nothing.
void FillInDefaults(Options& options) {
  if (!options.Timeouts) {
    options.Timeouts = DefaultTimeoutOptions;
  }
  if (!options.Middlewares) {
    options.Middlewares = DefaultMiddlewares();
  }
}

http::TransportOptions TransportOptionsOf(const TimeoutOptions& timeouts, net::TLSConfig tls) {
  // Zero stands for the default here, so it does not turn keep-alive off.
  const Duration keepAlive = timeouts.KeepAlive == 0s ? net::DefaultKeepAlive : timeouts.KeepAlive;
  // Timeout also bounds the wait for response headers, which covers callers who take the transport
  // without a client.
  return {.Dial = http::DialTCP({.Timeout = timeouts.DialTimeout, .KeepAlive = keepAlive}),
          .Proxy = http::ProxyFromEnvironment(),
          .TLS = std::move(tls),
          .TLSHandshakeTimeout = timeouts.TLSHandshakeTimeout,
          .ResponseHeaderTimeout = timeouts.Timeout,
          .ExpectContinueTimeout = timeouts.ExpectContinueTimeout,
          .IdleConnTimeout = timeouts.IdleConnTimeout,
          .MaxConnsPerHost = timeouts.MaxConnsPerHost,
          .MaxIdleConns = timeouts.MaxIdleConns,
          .MaxIdleConnsPerHost = timeouts.MaxIdleConnsPerHost};
}

/// Whatever middlewares and back ends put on a request, the secrets among it are meant for the server that was asked.
http::Sender KeepSecretsFromOtherServers(const Options& options, http::Sender next) {
  // Sits inside the middlewares, so it also sees the headers they add. The list of secrets is
  // drawn up once, when the transport is built.
  return http::RoundTripperFunc([secrets = SecretHeaders(options), next](http::Request request) {
    if (request.Context.Value(http::LeftServerKey) != nullptr) {
      secrets.RemoveFrom(request.Header);
      // Comes after the removal, so that credentials taken from the new URL are not removed with
      // the old ones.
      http::AuthorizeFromURL(request);
    }
    return next->RoundTrip(std::move(request));
  });
}

}  // namespace

Result<http::Client> New(Options options) {
  FillInDefaults(options);
  http::Client client;
  client.Transport = TRY(GetTransport(options));
  client.Timeout = options.Timeouts->Timeout;
  // Runs last, so the hook can still replace the transport and the time limit.
  if (options.ConfigureClient) {
    options.ConfigureClient(options, client);
  }
  return client;
}

http::Client New() {
  return {.Transport = GetTransport()};
}

Result<http::Sender> GetTransport(Options options) {
  FillInDefaults(options);
  net::TLSConfig tls = TRY(GetTLSConfig(options));
  if (options.ConfigureTLSConfig) {
    options.ConfigureTLSConfig(options, tls);
  }
  http::TransportOptions transport = TransportOptionsOf(*options.Timeouts, std::move(tls));
  if (options.ConfigureTransport) {
    options.ConfigureTransport(options, transport);
  }
  if (options.ConfigureMiddleware) {
    options.Middlewares = options.ConfigureMiddleware(options, *options.Middlewares);
  }
  return Chain(options, *options.Middlewares,
               KeepSecretsFromOtherServers(options, http::NewTransport(std::move(transport))));
}

http::Sender GetTransport() {
  return http::DefaultTransport();
}

Result<net::TLSConfig> GetTLSConfig(const Options& options) {
  if (!options.TLS) {
    return net::TLSConfig();
  }
  const TLSOptions& tls = *options.TLS;
  net::TLSConfig config{.ServerName = tls.ServerName, .InsecureSkipVerify = tls.InsecureSkipVerify};
  // Without a CA text RootCAs stays unset. Otherwise a new pool is made for the given
  // certificates.
  if (!tls.CACertificate.empty() && !config.RootCAs.emplace().AppendCertsFromPEM(tls.CACertificate)) {
    return errors::New("failed to parse TLS CA PEM certificate");
  }
  // Half a pair counts as none and is no error.
  if (!tls.ClientCertificate.empty() && !tls.ClientKey.empty()) {
    config.Certificate = TRY(net::KeyPair::FromPEM(tls.ClientCertificate, tls.ClientKey));
  }
  if (tls.MinVersion != 0) {
    config.MinVersion = static_cast<net::TLSVersion>(tls.MinVersion);
  }
  if (tls.MaxVersion != 0) {
    config.MaxVersion = static_cast<net::TLSVersion>(tls.MaxVersion);
  }
  return config;
}

}  // namespace lumeris::backend::httpclient
