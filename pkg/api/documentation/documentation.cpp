#include "pkg/api/documentation/documentation.h"

#include "base/tmpl/value.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/models/req_context.h"
#include "pkg/services/featuremgmt/toggles.h"

namespace lumeris::api {
namespace {

void Show(models::ReqContext& c, std::string_view page) {
  c.HTML(http::StatusOK, page, tmpl::Map{{"Nonce", c.RequestNonce}, {"Login", c.Login}});
}

}  // namespace

void DocumentationAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  if (services.Features.IsEnabled(featuremgmt::FlagSwaggerUi)) {
    routes.Get("/swagger-ui", [](models::ReqContext& c) { Show(c, "swagger"); });
    routes.Get("/openapi3", [](models::ReqContext& c) { Show(c, "openapi3"); });
  }
}

}  // namespace lumeris::api
