/*
 * Tests the route register by serving requests through a real router in a test app. Marker
 * handlers leave names in the "Trail" header, so one string shows both which handlers ran and in
 * what order. Other cases tell routes apart by the body.
 */
#include "pkg/api/routing/route_register.h"

#include "base/errors/guard.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/api/response/response.h"
#include "pkg/middleware/route_name.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::routing {
namespace {

using web::testkit::App;
using web::testkit::Says;

/// Leaves its name in the answer's header and passes on.
web::Handler Marks(std::string name) {
  return [name](web::Context& context) { context.Resp().Header().Add("Trail", name); };
}

// Records the pattern received when the handler is made, for example "own:/api/users/:id".
RegisterNamedMiddleware MarksPattern(std::string name) {
  return [name](std::string_view pattern) { return Marks(text::Concat(name, ":", pattern)); };
}

std::string Trail(const App& app, std::string_view method, std::string_view path) {
  return text::Join(app.Serve(method, path).Sent.Values("Trail"), " ");
}

TEST(RouteRegister, OrdersNamedGroupAndOwnHandlers) {
  RouteRegister routes({MarksPattern("own")});
  const auto addUsers = [](RouteRegister& users) { users.Get("/:id", Marks("route"), Says("")); };
  routes.Group("/api", [&](RouteRegister& api) { api.Group("/users", addUsers, Marks("inner")); }, Marks("outer"));
  // Joins the existing group, so "inserted" runs after "outer" and "inner".
  routes.Insert("/api/users", [](RouteRegister& users) { users.Post("/", Says("")); }, Marks("inserted"));
  // No group has this prefix, so the callback must not run.
  routes.Insert("/nowhere", [](RouteRegister&) { FAIL(); });

  App app;
  routes.Register(app, {MarksPattern("given")});
  // HEAD reaches the route added with `Get`.
  EXPECT_EQ(Trail(app, "HEAD", "/api/users/1"), "own:/api/users/:id given:/api/users/:id outer inner route");
  EXPECT_EQ(Trail(app, "POST", "/api/users"), "own:/api/users/ given:/api/users/ outer inner inserted");
}

TEST(RouteRegister, DuplicatesCountOnlyWithinOneLevel) {
  RouteRegister routes;
  // An empty prefix gives the same full pattern "/a" on another level, which is no duplicate.
  routes.Group("", [](RouteRegister& group) { group.Get("/a", Says("group")); });
  routes.Get("/a", Says("get"));
  routes.Any("/a", Says("any"));
  EXPECT_FAILS(errors::Guard([&] { routes.Get("/a", Says("again")); }), "cannot add duplicate route");

  App app;
  routes.Register(app);
  // The level's own routes are registered before those of its groups, so "get" answers rather than
  // "group".
  EXPECT_EQ(app.Serve("GET", "/a").Body, "get");
  EXPECT_EQ(app.Serve("PUT", "/a").Body, "any");

  // A fresh app is needed, as the first one keeps the routes that it was given.
  App empty;
  routes.Reset();
  routes.Register(empty);
  EXPECT_EQ(empty.Serve("GET", "/a").Status, 404);
}

TEST(RouteRegister, TheServersRegisterNamesEachRequestAfterItsRoute) {
  struct Api {
    response::Response Name(models::ReqContext& context) const {
      return response::Respond(200, middleware::RouteOperationName(context.Req()).value());
    }
  } api;
  // The handlers keep a pointer to `api`, which therefore has to outlive the requests below.
  RouteRegister routes = ProvideRegister();
  routes.Get("/api/things/:id", Wrap(&api, &Api::Name));
  routes.Get("/debug/pprof/:profile", Wrap(&api, &Api::Name));

  App app;
  app.Use(web::testkit::WithReqContext());
  routes.Register(app);
  EXPECT_EQ(app.Serve("GET", "/api/things/1").Body, "/api/things/:id");
  // Profiles share one fixed name instead of their pattern.
  EXPECT_EQ(app.Serve("GET", "/debug/pprof/heap").Body, "/debug/pprof-handlers");
}

}  // namespace
}  // namespace lumeris::routing
