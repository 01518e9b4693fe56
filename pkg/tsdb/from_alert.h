#pragma once

#include "plugin-sdk/backend/data.h"

namespace lumeris::tsdb {

/// Alert rules mark their requests. They tell series apart by labels, where panels go by names.
inline bool IsFromAlert(const backend::QueryDataRequest& request) {
  const auto alert = request.Headers.find("FromAlert");
  return alert != request.Headers.end() && alert->second == "true";
}

}  // namespace lumeris::tsdb
