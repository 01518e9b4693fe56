#pragma once

#include <functional>
#include <string_view>

#include "pkg/api/response/response.h"
#include "pkg/web/handler.h"

namespace lumeris::ngalert::metrics {
struct API;
}
namespace lumeris::routing {
class RouteRegister;
}

/// The HTTP interface of unified alerting. Its areas are classes like those of pkg/api, and share these headers.
namespace lumeris::ngalert::api {

/// The routes of one area, all for those who are signed in, and measured.
///
///   const accesscontrol::Middleware authorize(services.AccessControl);
///   Endpoints endpoints(routes, services.Metrics);
///   endpoints.Get("/api/ruler/zephrin/api/v1/rules/:Namespace", authorize(RequireSignedIn, ActionAlertingRuleRead),
///                 std::bind_front(&RulerAPI::GetNamespace, this));
class Endpoints {
 public:
  using Handler = std::function<response::Response(lumeris::models::ReqContext&)>;

  /// The metrics outlive the routes.
  Endpoints(routing::RouteRegister& routes, metrics::API& metrics) : routes(routes), metrics(metrics) {}

  // A route first refuses callers who aren't signed in, and then asks `guard`.

  void Get(std::string_view path, const web::Handler& guard, Handler handler) const;
  void Post(std::string_view path, const web::Handler& guard, Handler handler) const;
  void Put(std::string_view path, const web::Handler& guard, Handler handler) const;
  void Delete(std::string_view path, const web::Handler& guard, Handler handler) const;

 private:
  routing::RouteRegister& routes;
  metrics::API& metrics;
};

}  // namespace lumeris::ngalert::api
