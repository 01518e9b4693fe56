#pragma once

#include "pkg/services/sqlstore/migrations/ualert/alert_rule.h"
#include "pkg/services/sqlstore/migrations/ualert/conditions.h"
#include "pkg/services/sqlstore/migrations/ualert/legacy_alert.h"

namespace lumeris::ualert {

/// The rule that takes a legacy alert's place, not stored yet. It is alone in its group, which has its title.
Result<AlertRule> MakeAlertRule(Condition condition, const DashAlert& alert, std::string uid, std::string folderUID,
                                Time now);

/// Gives a rule whose title is taken in its folder another one, with the uid in it.
void MakeTitleUnique(AlertRule& rule);

}  // namespace lumeris::ualert
