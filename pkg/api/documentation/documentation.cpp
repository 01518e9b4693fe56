#include "pkg/api/documentation/documentation.h"

#include "base/tmpl/value.h"
#include "pkg/api/dtos/frontend_settings.h"
#include "pkg/api/login/login.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {

void DocumentationAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  if (services.Features.IsEnabled(featuremgmt::FlagSwaggerUi)) {
    routes.Get("/swagger-ui", [this](models::ReqContext& c) { Show(c, "swagger"); });
    routes.Get("/openapi3", [this](models::ReqContext& c) { Show(c, "openapi3"); });
  }
}

void DocumentationAPI::Show(models::ReqContext& c, std::string_view page) const {
  const dtos::FrontendSettings settings{.DisableLoginForm = services.Cfg.DisableLoginForm,
                                        .OAuth = OAuthProviders(services.Social)};
  if (!c.IsSignedIn && settings.OAuth.Size() > 0) {
    middleware::WriteRedirectCookie(c);
  }
  c.HTML(http::StatusOK, page,
         tmpl::Map{{"Nonce", c.RequestNonce}, {"Login", c.Login}, {"Settings", tmpl::Value::Of(settings)}});
}

}  // namespace lumeris::api
