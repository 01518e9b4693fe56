#pragma once

#include "pkg/services/dashboards/database/dashboard_store.h"

namespace lumeris::dashboards::database {

/// Lets a saved row's people, alert rules, public configurations and comments follow it to its uid, where `before` had
/// another. What somebody else has left at that uid doesn't become its own. `before` is empty for a new row, which can
/// take over public configurations and comments.
Result<> TakeUID(DBSession& session, Sharing& sharing, const DashboardRow& before, const models::Dashboard& saved,
                 bool takeOverSharing, const Time& now);

}  // namespace lumeris::dashboards::database
