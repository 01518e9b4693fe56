#pragma once

#include "base/errors/result.h"

namespace lumeris::accesscontrol {
class Service;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::plugins {

/// Declares the roles for using, setting up and installing plug-ins.
Result<> DeclareRBACRoles(accesscontrol::Service& service, const setting::Cfg& cfg);

}  // namespace lumeris::plugins
