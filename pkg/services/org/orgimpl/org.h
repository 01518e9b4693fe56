/*
 * Offers the factory of the organisation service; forward declarations suffice for the
 * dependencies because it takes them by reference.
 */
#pragma once

#include <memory>

#include "pkg/services/org/org.h"

namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::sqlstore {
class Store;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::org {

std::unique_ptr<Service> ProvideService(sqlstore::Store& store, const setting::Cfg& cfg, const tasks::Clock& clock);

}  // namespace lumeris::org
