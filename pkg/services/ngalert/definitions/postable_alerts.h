#pragma once

#include <vector>

#include "alertmanager/api/v2/models/models.h"
#include "base/records/records.h"

namespace lumeris::ngalert::definitions {

/// Alerts on their way to alert managers: what an evaluation makes and the router delivers, and what clients post.
struct PostableAlerts {
  std::vector<alertmanager::models::PostableAlert> PostableAlerts;
};
RECORD(PostableAlerts);

}  // namespace lumeris::ngalert::definitions
