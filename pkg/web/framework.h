#pragma once

#include <string>
#include <string_view>

#include "pkg/web/router.h"

namespace lumeris::web {

/// What the HTTP server serves: the global middleware, then the handlers of the route. Set up by one task; after
/// that any number may serve. Chains are put together while it is set up, not for each request.
class Framework : public Router {
 public:
  Framework();

  /// Appends a middleware to the chain that runs before every route, and before the handlers of `NotFound`.
  void Use(Handler handler);
  void UseMiddleware(Middleware middleware) { Use(std::move(middleware)); }

  /// A text to cut from the front of each request's path, where it stands there, before anything else happens.
  void SetURLPrefix(std::string_view prefix) { urlPrefix = prefix; }

  /// Serves one request. A failure that no middleware catches, or a chain that writes nothing, is logged and answered
  /// with 500. Only the abort signal (`http::ErrAbortHandler`) leaves this function.
  void ServeHTTP(http::ResponseWriter& writer, http::Request& request) const;

  /// `ServeHTTP` for a server that this object outlives.
  http::Handler AsHandler() const;

 private:
  Handlers links;
  http::Handler chain;
  std::string urlPrefix;
};

}  // namespace lumeris::web
