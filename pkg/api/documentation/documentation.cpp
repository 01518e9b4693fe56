#include "pkg/api/documentation/documentation.h"

#include "base/tmpl/value.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/services/featuremgmt/toggles.h"

namespace lumeris::api {
namespace {

void SwaggerUI(web::Context& c) {
  c.HTML(http::StatusOK, "swagger", {});
}

void OpenAPI3(web::Context& c) {
  c.HTML(http::StatusOK, "openapi3", {});
}

}  // namespace

void DocumentationAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  if (services.Features.IsEnabled(featuremgmt::FlagSwaggerUi)) {
    routes.Get("/swagger-ui", SwaggerUI);
    routes.Get("/openapi3", OpenAPI3);
  }
}

}  // namespace lumeris::api
