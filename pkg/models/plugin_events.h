#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"

namespace lumeris::models {

/// Published on the bus when a plug-in gets its first setting in an organisation, or is enabled or disabled there.
struct PluginStateChangedEvent {
  std::string PluginId;
  int64_t OrgId = 0;
  bool Enabled = false;
};
RECORD(PluginStateChangedEvent);

}  // namespace lumeris::models
