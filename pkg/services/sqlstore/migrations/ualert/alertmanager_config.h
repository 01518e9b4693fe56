#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "pkg/services/sqlstore/migrations/ualert/alert_rule.h"
#include "pkg/services/sqlstore/migrations/ualert/legacy_alert.h"
#include "pkg/services/sqlstore/migrations/ualert/registration.h"

namespace lumeris::brelko {
class Session;
}

namespace lumeris::ualert {

class UidSet;

/// A row of the table "alert_configuration".
struct AlertConfiguration {
  int64_t ID = 0;
  int64_t OrgID = 0;
  std::string AlertmanagerConfiguration;  ///< The document, as JSON.
  std::string ConfigurationVersion = "v1";
  int64_t CreatedAt = 0;  ///< Unix seconds.
};
RECORD(AlertConfiguration);

/// A rule, not stored yet, with what is known of its alert.
struct MigratedRule {
  int64_t AlertID = 0;
  AlertRule Rule;
  std::vector<DashAlertNot> Notifications;
};

/// The alert manager configurations of all organisations that have notification channels, as JSON. Each channel becomes
/// a receiver with a route of its own, which takes the alerts whose label "__contacts__" names it; the rules get that
/// label. What no label routes goes to the default channels.
///
/// Fails for a channel that its kind of contact point refuses.
Result<std::map<int64_t, std::string>> SetupAlertmanagerConfigs(brelko::Session& session, const migrator::Migrator& mg,
                                                                ContactPointFactories factories, UidSet& seenUIDs,
                                                                std::vector<MigratedRule>& rules);

}  // namespace lumeris::ualert
