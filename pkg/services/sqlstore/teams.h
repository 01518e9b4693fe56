#pragma once

// What the store's list of a user's teams shares with the lists of the team service.

#include <span>
#include <string>

#include "brelko/builder/cond.h"

namespace lumeris::migrator {
class Dialect;
}

namespace lumeris::sqlstore {

/// "SELECT" and the columns of a `models::TeamDTO` but for the permission, from a table that is called "team". The
/// members with these logins are not counted.
brelko::builder::Fragment SelectTeams(const migrator::Dialect& dialect, std::span<const std::string> uncounted = {});

}  // namespace lumeris::sqlstore
