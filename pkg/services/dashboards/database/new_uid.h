#pragma once

#include "pkg/services/dashboards/database/dashboard_store.h"

namespace lumeris::dashboards::database {

/// Lets the permissions, alert rules, public configurations and comments of a saved row follow it to its uid, where
/// `before` had another. What an earlier row has left at that uid is deleted, except for alert rules. `before` is empty
/// for a new row, which with `takeOverSharing` takes over the public configurations and comments. With that, the public
/// link of an existing row is switched off if its file is about another dashboard now.
Result<> TakeUID(DBSession& session, Sharing& sharing, const DashboardRow& before, const models::Dashboard& saved,
                 bool takeOverSharing, const Time& now);

}  // namespace lumeris::dashboards::database
