#pragma once

#include <memory>

#include "pkg/services/teamguardian/team_guardian.h"

namespace lumeris::team {
class Service;
}

namespace lumeris::teamguardian::manager {

std::unique_ptr<TeamGuardian> ProvideService(team::Service& teams);

}  // namespace lumeris::teamguardian::manager
