/*
 * Adds the two API documentation routes if the Swagger toggle is on when this is called; otherwise
 * it adds nothing.
 */
#include "pkg/api/routes.h"

#include "pkg/api/documentation.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/services/featuremgmt/toggles.h"

namespace lumeris::api {

void RegisterRoutes(routing::RouteRegister& routes, const featuremgmt::FeatureToggles& features) {
  if (features.IsEnabled(featuremgmt::FlagSwaggerUi)) {
    routes.Get("/swagger-ui", SwaggerUI);
    routes.Get("/openapi3", OpenAPI3);
  }
}

}  // namespace lumeris::api
