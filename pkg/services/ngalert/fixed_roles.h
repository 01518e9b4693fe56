#pragma once

#include "base/errors/result.h"

namespace lumeris::accesscontrol {
class Service;
}

namespace lumeris::ngalert {

/// Declares the roles for alert rules, for instances with their silences, for notifications and for provisioning.
Result<> DeclareFixedRoles(accesscontrol::Service& service);

}  // namespace lumeris::ngalert
