#include "pkg/api/documentation.h"

#include "base/tmpl/value.h"

namespace lumeris::api {

void SwaggerUI(web::Context& context) {
  context.HTML(http::StatusOK, "swagger", {});
}

void OpenAPI3(web::Context& context) {
  context.HTML(http::StatusOK, "openapi3", {});
}

}  // namespace lumeris::api
