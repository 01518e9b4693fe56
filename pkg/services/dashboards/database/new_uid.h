#pragma once

#include "pkg/services/dashboards/database/dashboard_store.h"

namespace lumeris::dashboards::database {

/// Lets a saved row's people, alert rules, public configurations and comments follow it to its uid, where `before` had
/// another. What somebody else has left at that uid doesn't become its own. `before` is empty for a new row; one that
/// comes from a file takes over public configurations and comments, since it may have been deleted to be made anew.
Result<> TakeUID(DBSession& session, const DashboardRow& before, const models::Dashboard& saved, bool isFromFile,
                 const Time& now);

}  // namespace lumeris::dashboards::database
