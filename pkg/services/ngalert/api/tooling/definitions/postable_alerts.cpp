#include "pkg/services/ngalert/api/tooling/definitions/postable_alerts.h"

namespace lumeris::ngalert::definitions {

DESCRIBE(PostableAlerts, FIELD(PostableAlerts, .json = "PostableAlerts"));

}  // namespace lumeris::ngalert::definitions
