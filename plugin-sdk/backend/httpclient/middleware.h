#pragma once

#include <span>
#include <vector>

#include "plugin-sdk/backend/httpclient/options.h"

namespace lumeris::backend::httpclient {

/// "BasicAuth": sends the options' `BasicAuth` with each request that has no "Authorization" of its own.
Middleware BasicAuthenticationMiddleware();

/// "CustomHeaders": sets the options' `Headers` on each request, in place of the values that it had.
Middleware CustomHeadersMiddleware();

/// "contextual-middleware": the place in the chain where the middlewares of a request's context run.
Middleware ContextualMiddleware();

/// The three above, in that order.
std::vector<Middleware> DefaultMiddlewares();

/// A context whose requests also pass `middlewares`, inside of those that `ctx` has already.
Context WithContextualMiddleware(const Context& ctx, std::vector<Middleware> middlewares);

/// The middlewares live as long as the context.
std::span<const Middleware> ContextualMiddlewareFromContext(const Context& ctx);

/// `next` inside the middlewares, of which the first sees a request first and its response last.
http::Sender Chain(const Options& options, std::span<const Middleware> middlewares, http::Sender next);

}  // namespace lumeris::backend::httpclient
