#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "pkg/web/handler.h"

namespace lumeris::web {

/// Finds the handlers for a request's method and path. Filled by one task at start-up; after that any number may
/// look up. The patterns' segments are described in pkg/web/segment.h.
///
/// The first registration of a method and pattern wins, silently. There is no answer of its own for OPTIONS, and no
/// 405: what has no route is not found.
class Router {
 public:
  struct Match {
    const http::Handler& Handle;
    RouteParams Params;
  };

  Router();
  ~Router();

  /// `method` in any letter case, or "*" for all seven. Throws on an unknown one.
  void Handle(std::string_view method, std::string_view pattern, const Handlers& handlers);

  /// Answers HEAD too.
  void Get(std::string_view pattern, const Handlers& handlers);
  void Head(std::string_view pattern, const Handlers& handlers) { Handle("HEAD", pattern, handlers); }
  void Post(std::string_view pattern, const Handlers& handlers) { Handle("POST", pattern, handlers); }
  void Put(std::string_view pattern, const Handlers& handlers) { Handle("PUT", pattern, handlers); }
  void Patch(std::string_view pattern, const Handlers& handlers) { Handle("PATCH", pattern, handlers); }
  void Delete(std::string_view pattern, const Handlers& handlers) { Handle("DELETE", pattern, handlers); }
  void Options(std::string_view pattern, const Handlers& handlers) { Handle("OPTIONS", pattern, handlers); }
  void Any(std::string_view pattern, const Handlers& handlers) { Handle("*", pattern, handlers); }

  /// The routes that `addRoutes` registers get the pattern and the handlers in front of their own.
  void Group(std::string_view pattern, const std::function<void()>& addRoutes, const Handlers& handlers = {});

  /// Replaces the plain 404 answer.
  void NotFound(const Handlers& handlers);

  /// The chain of the route, or else the one of `NotFound`. It lives as long as the router.
  Match Find(std::string_view method, const url::URL& url) const;

 private:
  struct Routes;

  struct OpenGroup {
    std::string prefix;
    Handlers handlers;
  };

  std::unique_ptr<Routes> routes;
  OpenGroup group;  ///< All open groups together.
  http::Handler notFound;
};

}  // namespace lumeris::web
