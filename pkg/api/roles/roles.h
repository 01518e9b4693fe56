#pragma once

#include "base/errors/result.h"

namespace lumeris::accesscontrol {
class Service;
}

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::api {

/// Declares the roles that open the API for content, data sources, organisations, teams and keys.
Result<> DeclareFixedRoles(accesscontrol::Service& service, const setting::Cfg& cfg);

}  // namespace lumeris::api
