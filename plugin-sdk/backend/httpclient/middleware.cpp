/*
 * Turns a list of middlewares into one sender, in which each layer does its part of the work on a
 * request and hands it to the next. What can be decided from the options is decided while the
 * chain is built, so a layer without credentials or headers to add leaves no trace in it. The
 * contextual layer differs: it builds a further chain for each request, from the list that the
 * request's context carries.
 */
#include "plugin-sdk/backend/httpclient/middleware.h"

namespace lumeris::backend::httpclient {
namespace {

constexpr ContextKey<std::vector<Middleware>> ContextualMiddlewareKey;

http::Sender AddBasicAuthentication(const Options& options, http::Sender next) {
  if (!options.BasicAuth) {
    return next;
  }
  return http::RoundTripperFunc([credentials = *options.BasicAuth, next](http::Request request) {
    // In the default order the custom headers run further in, so an "Authorization" among them
    // replaces the one set here.
    if (request.Header.Get("Authorization").empty()) {
      request.SetBasicAuth(credentials.User, credentials.Password);
    }
    return next->RoundTrip(std::move(request));
  });
}

http::Sender AddCustomHeaders(const Options& options, http::Sender next) {
  if (options.Headers.empty()) {
    return next;
  }
  return http::RoundTripperFunc([headers = options.Headers, next](http::Request request) {
    for (const auto& [name, value] : headers) {
      request.Header.Set(name, value);
    }
    return next->RoundTrip(std::move(request));
  });
}

http::Sender AddContextual(const Options& options, http::Sender next) {
  // Holds a copy of the options, because the inner chain is built from them long after the factory
  // has returned.
  return http::RoundTripperFunc([options, next](http::Request request) {
    // The context must be read before the request is moved away. Without contextual middlewares
    // the chain is `next` itself.
    const http::Sender chain = Chain(options, ContextualMiddlewareFromContext(request.Context), next);
    return chain->RoundTrip(std::move(request));
  });
}

}  // namespace

Middleware BasicAuthenticationMiddleware() {
  return {"BasicAuth", AddBasicAuthentication};
}

Middleware CustomHeadersMiddleware() {
  return {"CustomHeaders", AddCustomHeaders};
}

Middleware ContextualMiddleware() {
  return {"contextual-middleware", AddContextual};
}

std::vector<Middleware> DefaultMiddlewares() {
  return {BasicAuthenticationMiddleware(), CustomHeadersMiddleware(), ContextualMiddleware()};
}

Context WithContextualMiddleware(const Context& ctx, std::vector<Middleware> middlewares) {
  const std::span<const Middleware> outer = ContextualMiddlewareFromContext(ctx);
  // The outer ones go in front: [A] in `ctx` and [B] given here make [A, B], so A sees the request
  // first. `ctx` keeps its own list.
  middlewares.insert(middlewares.begin(), outer.begin(), outer.end());
  return ctx.With(ContextualMiddlewareKey, std::move(middlewares));
}

std::span<const Middleware> ContextualMiddlewareFromContext(const Context& ctx) {
  const std::vector<Middleware>* middlewares = ctx.Value(ContextualMiddlewareKey);
  return middlewares != nullptr ? *middlewares : std::span<const Middleware>();
}

http::Sender Chain(const Options& options, std::span<const Middleware> middlewares, http::Sender next) {
  // Goes backwards, because each step wraps what is there so far: for [A, B], B wraps `next`, then
  // A wraps B.
  for (auto middleware = middlewares.rbegin(); middleware != middlewares.rend(); ++middleware) {
    next = middleware->CreateMiddleware(options, std::move(next));
  }
  return next;
}

}  // namespace lumeris::backend::httpclient
