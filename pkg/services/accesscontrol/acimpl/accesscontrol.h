/*
 * Offers the permission evaluator behind its interface alone, and merely names the clock and
 * metrics types, so including it costs callers little.
 */
#pragma once

#include <memory>

#include "pkg/services/accesscontrol/accesscontrol.h"

namespace lumeris::metrics {
class Catalogue;
}

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::accesscontrol {

/// As yet without resolvers.
std::unique_ptr<AccessControl> ProvideAccessControl(const setting::Cfg& cfg, Service& service, tasks::Clock& clock,
                                                    metrics::Catalogue& metrics);

}  // namespace lumeris::accesscontrol
