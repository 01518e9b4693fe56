#pragma once

#include <memory>

#include "pkg/services/teamguardian/team_guardian.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::team {
class Service;
}

namespace lumeris::teamguardian::manager {

std::unique_ptr<TeamGuardian> ProvideService(db::DB& db, team::Service& teams);

}  // namespace lumeris::teamguardian::manager
