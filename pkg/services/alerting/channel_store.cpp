/*
 * Lists the fields of the notification state record for the macro that describes it.
 */
#include "pkg/services/alerting/channel_store.h"

namespace lumeris::alerting {

DESCRIBE(AlertNotificationState, FIELD(Id), FIELD(OrgId), FIELD(AlertId), FIELD(NotifierId), FIELD(State),
         FIELD(Version), FIELD(UpdatedAt), FIELD(AlertRuleStateUpdatedVersion));

}  // namespace lumeris::alerting
