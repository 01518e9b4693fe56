#include "pkg/plugins/storage/installed_plugin.h"

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/text/path.h"

namespace lumeris::plugins::storage {

DESCRIBE(InstalledPlugin, FIELD(ID, .json = "id"), FIELD(Info, .json = "info"),
         FIELD(Dependencies, .json = "dependencies"));

Result<std::optional<InstalledPlugin>> ReadInstalled(const std::string& directory) {
  for (const char* name : {"dist/plugin.json", "plugin.json"}) {
    if (const Result<std::string> document = os::ReadFile(path::Join(directory, name))) {
      auto installed = TRY(json::Unmarshal<InstalledPlugin>(*document));
      if (installed.Info.Version.empty()) {
        installed.Info.Version = "0.0.0";
      }
      return installed;
    }
  }
  return std::nullopt;
}

}  // namespace lumeris::plugins::storage
