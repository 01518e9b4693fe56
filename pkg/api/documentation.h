#pragma once

#include "pkg/web/context.h"

// The pages that present the API. Their templates come with the front end.
namespace lumeris::api {

void SwaggerUI(web::Context& context);
void OpenAPI3(web::Context& context);

}  // namespace lumeris::api
