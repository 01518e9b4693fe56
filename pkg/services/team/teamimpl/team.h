#pragma once

#include <memory>

#include "pkg/services/team/team.h"

namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::sqlstore {
class Store;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::team {

/// The service on the tables team and team_member.
std::unique_ptr<Service> ProvideService(sqlstore::Store& store, const setting::Cfg& cfg, const tasks::Clock& clock);

}  // namespace lumeris::team
