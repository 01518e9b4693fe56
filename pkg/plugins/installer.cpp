/*
 * Refuses ids that would lead to another folder when appended to a path, such as "", ".." or
 * "a/b".
 */
#include "pkg/plugins/installer.h"

namespace lumeris::plugins {

Result<> CheckInstallableID(std::string_view pluginID) {
  if (pluginID.empty() || pluginID == "." || pluginID == ".." || pluginID.contains('/')) {
    return errors::Format("%q is no valid plugin id", pluginID);
  }
  return {};
}

}  // namespace lumeris::plugins
