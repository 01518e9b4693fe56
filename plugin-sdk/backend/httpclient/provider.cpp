/*
 * Merges what a provider adds for all clients into the options of one client, then leaves the
 * building to the free functions of the same names. Each call goes through `Combine` first.
 * Clients and transports also get a wrapped transport hook, while a bare TLS configuration gets
 * the provider's TLS hook directly, on the finished result.
 */
#include "plugin-sdk/backend/httpclient/provider.h"

#include "plugin-sdk/backend/httpclient/http_client.h"
#include "plugin-sdk/backend/httpclient/middleware.h"

namespace lumeris::backend::httpclient {
namespace {

// Where one of the two is empty the other is returned as it is, so the combined function never
// calls an empty one. With both empty the result is empty too.
ConfigureMiddlewareFunc InTurn(const ConfigureMiddlewareFunc& first, const ConfigureMiddlewareFunc& second) {
  if (!first || !second) {
    return first ? first : second;
  }
  return [first, second](const Options& options, std::vector<Middleware> middlewares) {
    return second(options, first(options, std::move(middlewares)));
  };
}

}  // namespace

Provider NewProvider(ProviderOptions options) {
  // `Combine` dereferences this list without a check, so it must be present from here on.
  if (!options.Middlewares) {
    options.Middlewares = DefaultMiddlewares();
  }
  return Provider(std::move(options));
}

Result<http::Client> Provider::New(Options options) const {
  const Options combined = Combine(std::move(options));
  http::Client client = TRY(httpclient::New(WithTransportHooks(combined)));
  if (opts.ConfigureClient) {
    opts.ConfigureClient(combined, client);
  }
  return client;
}

Result<http::Sender> Provider::GetTransport(Options options) const {
  return httpclient::GetTransport(WithTransportHooks(Combine(std::move(options))));
}

Result<net::TLSConfig> Provider::GetTLSConfig(Options options) const {
  const Options combined = Combine(std::move(options));
  net::TLSConfig config = TRY(httpclient::GetTLSConfig(combined));
  if (opts.ConfigureTLSConfig) {
    opts.ConfigureTLSConfig(combined, config);
  }
  return config;
}

Options Provider::Combine(Options options) const {
  // An absent list becomes an empty one here, not the defaults. Those come from the provider's
  // list, and so get into the chain only once. A client's [A] and a provider's [B, C] make [A, B,
  // C].
  std::vector<Middleware>& middlewares = options.Middlewares ? *options.Middlewares : options.Middlewares.emplace();
  middlewares.insert(middlewares.end(), opts.Middlewares->begin(), opts.Middlewares->end());
  options.ConfigureMiddleware = InTurn(options.ConfigureMiddleware, opts.ConfigureMiddleware);
  return options;
}

// The provider has the last word on a transport, also on its TLS settings. The hook holds copies, because middlewares
// may keep the options.
Options Provider::WithTransportHooks(const Options& combined) const {
  Options options = combined;
  // `combined` still has the client's own hook, as only the copy in `options` is changed. Calling
  // it from here therefore does not lead back into this function.
  options.ConfigureTransport = [combined, configureTLS = opts.ConfigureTLSConfig, configure = opts.ConfigureTransport](
                                   const Options& filledIn, http::TransportOptions& transport) {
    if (combined.ConfigureTransport) {
      combined.ConfigureTransport(filledIn, transport);
    }
    // Runs before `configure`, which thus sees the final TLS settings and can still change them.
    if (configureTLS) {
      configureTLS(combined, transport.TLS);
    }
    if (configure) {
      configure(combined, transport);
    }
  };
  return options;
}

}  // namespace lumeris::backend::httpclient
