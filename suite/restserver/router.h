#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/http/handler.h"
#include "base/http/reply.h"

/// What the suite's REST services share.
namespace lumeris::restserver {

/// The decoded values of the pattern's variables, in its order.
using Variables = std::span<const std::string>;

struct Route {
  std::string_view Method;
  /// "/v1/{kind}/{id}" takes one element for each variable, and a "{rest...}" at the end takes all that follows, or
  /// nothing. Texts must be literals.
  std::string_view Pattern;
  std::function<void(http::ResponseWriter&, http::Request&, Variables)> Handle;
};

struct RouterOptions {
  /// Whether a path that only has a "/" too many at its end is answered with 301 to the one without.
  bool RemovesTrailingSlash = false;
  http::Handler NotFound = http::ReplyNotFound;
  /// The path has a route, but not for this method. By default 405 without a body.
  http::Handler MethodNotAllowed = [](http::ResponseWriter& writer, http::Request&) {
    writer.WriteHeader(http::StatusMethodNotAllowed);
  };
};

/// Hands a request to the first route that fits its decoded path. A path with empty, "." or ".." elements is answered
/// with 301 to the clean one. Fits `http::Handler`.
class Router {
 public:
  explicit Router(std::vector<Route> routes, RouterOptions options = {});

  void operator()(http::ResponseWriter& writer, http::Request& request) const;

 private:
  std::vector<Route> routes;
  RouterOptions options;
};

/// Serves plain HTTP at "host:port" to the gateway in front, without any time limit; a request's head may have 64 KiB.
/// Never succeeds: it fails when it can't listen, or can no longer.
Result<> ListenAndServe(std::string_view address, http::Handler handler);

}  // namespace lumeris::restserver
