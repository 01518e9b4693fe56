#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/web/handler.h"

namespace lumeris::web {
class Router;
}

namespace lumeris::routing {

/// Makes a handler for each route from the route's full pattern.
using RegisterNamedMiddleware = std::function<web::Handler(std::string_view pattern)>;

/// The process's table of routes. Services add theirs while they are constructed; the HTTP server then hands them
/// all to its router, once. For one task, at start-up.
///
///   routes.Group("/api/teams", [this](RouteRegister& teams) {
///     teams.Get("/:id", routing::Wrap(this, &TeamApi::GetTeam));
///   }, middleware::RequireSignedIn);
///
/// A route's chain is: the named middlewares, the handlers of its groups from the outermost in, its own handlers.
/// The same method and pattern twice on one level throws.
class RouteRegister {
 public:
  using AddRoutes = std::function<void(RouteRegister&)>;

  explicit RouteRegister(std::vector<RegisterNamedMiddleware> namedMiddlewares = {})
      : namedMiddlewares(std::move(namedMiddlewares)) {}

  /// Answers HEAD too.
  void Get(std::string_view pattern, auto... handlers) { Add("GET", pattern, {web::Handler(std::move(handlers))...}); }
  void Post(std::string_view pattern, auto... handlers) {
    Add("POST", pattern, {web::Handler(std::move(handlers))...});
  }
  void Put(std::string_view pattern, auto... handlers) { Add("PUT", pattern, {web::Handler(std::move(handlers))...}); }
  void Patch(std::string_view pattern, auto... handlers) {
    Add("PATCH", pattern, {web::Handler(std::move(handlers))...});
  }
  void Delete(std::string_view pattern, auto... handlers) {
    Add("DELETE", pattern, {web::Handler(std::move(handlers))...});
  }
  void Any(std::string_view pattern, auto... handlers) { Add("*", pattern, {web::Handler(std::move(handlers))...}); }

  /// The routes that `addRoutes` adds get the pattern and the handlers in front of their own.
  void Group(std::string_view pattern, const AddRoutes& addRoutes, auto... handlers) {
    AddGroup(pattern, addRoutes, {web::Handler(std::move(handlers))...});
  }

  /// Like `Group`, inside the existing group whose full prefix is `pattern`. Without one, nothing happens.
  void Insert(std::string_view pattern, const AddRoutes& addRoutes, auto... handlers) {
    InsertGroup(pattern, addRoutes, {web::Handler(std::move(handlers))...});
  }

  /// Hands all routes to the router, each level's own before those of its groups. The given named middlewares
  /// follow the register's own.
  void Register(web::Router& router, const std::vector<RegisterNamedMiddleware>& moreNamedMiddlewares = {}) const;

  using VisitRoute = std::function<void(std::string_view method, std::string_view pattern, web::Handlers& chain)>;

  /// Shows every route with the chain that it will have, which may be changed until `Register`. "*" is every method.
  void ForEach(const VisitRoute& visit);

  /// Forgets all routes and groups.
  void Reset();

 private:
  struct Route {
    std::string_view method;
    std::string pattern;
    web::Handlers handlers;  ///< Those of the groups, then its own.
  };

  void Add(std::string_view method, std::string_view pattern, const web::Handlers& handlers);
  void AddGroup(std::string_view pattern, const AddRoutes& addRoutes, const web::Handlers& handlers);
  void InsertGroup(std::string_view pattern, const AddRoutes& addRoutes, const web::Handlers& handlers);

  std::string prefix;
  web::Handlers groupHandlers;
  std::vector<RegisterNamedMiddleware> namedMiddlewares;
  std::vector<Route> routes;
  std::vector<RouteRegister> groups;
};

/// The register of the server, which gives every route its pattern as its operation name.
RouteRegister ProvideRegister();

/// A handler from a function that returns a response. When that is empty, nothing is written.
template <std::invocable<models::ReqContext&> Function>
web::Handler Wrap(Function function) {
  return web::Handler(std::move(function));
}

/// A handler from a method of an object that outlives the server: `Wrap(this, &TeamApi::GetTeam)`.
template <class Object, class Method>
web::Handler Wrap(Object* object, Method method) {
  return [object, method](models::ReqContext& context) { return (object->*method)(context); };
}

}  // namespace lumeris::routing
