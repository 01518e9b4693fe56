#pragma once

#include "plugin-sdk/backend/httpclient/options.h"

namespace lumeris::backend::httpclient {

struct ProviderOptions {
  /// These two are for clients that are asked for without options.
  std::optional<TimeoutOptions> Timeout;
  std::optional<TLSOptions> TLS;

  /// In every chain, inside the client's own. Absent: `DefaultMiddlewares`.
  std::optional<std::vector<Middleware>> Middlewares;

  /// Run for every client, after the client's own. All but the first see its options before defaults are filled in.
  ConfigureMiddlewareFunc ConfigureMiddleware;
  ConfigureClientFunc ConfigureClient;
  ConfigureTransportFunc ConfigureTransport;
  ConfigureTLSConfigFunc ConfigureTLSConfig;
};

/// Builds clients like the functions of http_client.h, adding what all of them have in common. Usable from any thread.
class Provider {
 public:
  Result<http::Client> New(Options options) const;
  Result<http::Sender> GetTransport(Options options) const;
  Result<net::TLSConfig> GetTLSConfig(Options options) const;

  Result<http::Client> New() const { return New(OwnOptions()); }
  Result<http::Sender> GetTransport() const { return GetTransport(OwnOptions()); }
  Result<net::TLSConfig> GetTLSConfig() const { return GetTLSConfig(OwnOptions()); }

  /// The options, in which `Middlewares` is always present.
  const ProviderOptions& Opts() const { return opts; }

 private:
  friend Provider NewProvider(ProviderOptions options);
  explicit Provider(ProviderOptions opts) : opts(std::move(opts)) {}

  Options OwnOptions() const { return {.Timeouts = opts.Timeout, .TLS = opts.TLS}; }
  Options Combine(Options options) const;
  Options WithTransportHooks(const Options& combined) const;

  ProviderOptions opts;
};

Provider NewProvider(ProviderOptions options = {});

}  // namespace lumeris::backend::httpclient
