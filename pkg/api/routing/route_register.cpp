/*
 * Keeps routes in a tree of registers and later flattens it into a router. Each group stores its
 * full prefix and all handlers inherited from above, so a route's pattern and chain are complete
 * once added. Only the named middlewares wait until `Register`, which makes them for each route.
 */
#include "pkg/api/routing/route_register.h"

#include "base/text/strings.h"
#include "pkg/middleware/route_name.h"
#include "pkg/web/router.h"

namespace lumeris::routing {
namespace {

template <class T>
std::vector<T> Joined(std::vector<T> first, const std::vector<T>& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

}  // namespace

// Compares full patterns within this register only. "GET" and "*" differ as methods, so both may
// hold "/a".
void RouteRegister::Add(std::string_view method, std::string_view pattern, const web::Handlers& handlers) {
  std::string fullPattern = text::Concat(prefix, pattern);
  for (const Route& route : routes) {
    if (route.method == method && route.pattern == fullPattern) {
      errors::Fail("cannot add duplicate route");
    }
  }
  routes.push_back({method, std::move(fullPattern), Joined(groupHandlers, handlers)});
}

void RouteRegister::AddGroup(std::string_view pattern, const AddRoutes& addRoutes, const web::Handlers& handlers) {
  RouteRegister group(namedMiddlewares);
  group.prefix = text::Concat(prefix, pattern);
  group.groupHandlers = Joined(groupHandlers, handlers);
  addRoutes(group);
  // Stored only after the callback returns, so a callback that throws leaves no group behind.
  groups.push_back(std::move(group));
}

void RouteRegister::InsertGroup(std::string_view pattern, const AddRoutes& addRoutes, const web::Handlers& handlers) {
  for (RouteRegister& group : groups) {
    if (group.prefix == pattern) {
      group.AddGroup("", addRoutes, handlers);
      return;
    }
    // Prefixes are stored in full, so the pattern goes down unshortened.
    if (pattern.starts_with(group.prefix)) {
      group.InsertGroup(pattern, addRoutes, handlers);
    }
  }
}

void RouteRegister::Register(web::Router& router,
                             const std::vector<RegisterNamedMiddleware>& moreNamedMiddlewares) const {
  const auto allNamed = Joined(namedMiddlewares, moreNamedMiddlewares);
  for (const Route& route : routes) {
    web::Handlers named;
    for (const RegisterNamedMiddleware& makeHandler : allNamed) {
      named.push_back(makeHandler(route.pattern));
    }
    const web::Handlers handlers = Joined(std::move(named), route.handlers);
    if (route.method == "GET") {
      router.Get(route.pattern, handlers);
    } else {
      router.Handle(route.method, route.pattern, handlers);
    }
  }
  for (const RouteRegister& group : groups) {
    // Passes on only the extra middlewares: the group has its own copy of the others, which would
    // otherwise run twice.
    group.Register(router, moreNamedMiddlewares);
  }
}

void RouteRegister::ForEach(const VisitRoute& visit) {
  for (Route& route : routes) {
    visit(route.method, route.pattern, route.handlers);
  }
  for (RouteRegister& group : groups) {
    group.ForEach(visit);
  }
}

// Keeps the prefix and the named middlewares.
void RouteRegister::Reset() {
  routes.clear();
  groups.clear();
  groupHandlers.clear();
}

RouteRegister ProvideRegister() {
  return RouteRegister({middleware::ProvideRouteOperationName});
}

}  // namespace lumeris::routing
