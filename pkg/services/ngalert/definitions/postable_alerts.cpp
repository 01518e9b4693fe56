/*
 * Puts the alert list under a capitalised key in JSON.
 */
#include "pkg/services/ngalert/definitions/postable_alerts.h"

namespace lumeris::ngalert::definitions {

DESCRIBE(PostableAlerts, FIELD(PostableAlerts, .json = "PostableAlerts"));

}  // namespace lumeris::ngalert::definitions
