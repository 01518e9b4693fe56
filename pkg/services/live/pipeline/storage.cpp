/*
 * Names the JSON keys of the commands for channel rules and write configurations, and moves a
 * plain password from the settings to the secure settings.
 */
#include "pkg/services/live/pipeline/storage.h"

namespace lumeris::pipeline {

DESCRIBE(ChannelRuleCreateCmd, FIELD(Pattern, .json = "pattern"), FIELD(Settings, .json = "settings"));

DESCRIBE(ChannelRuleUpdateCmd, FIELD(Pattern, .json = "pattern"), FIELD(Settings, .json = "settings"));

DESCRIBE(ChannelRuleDeleteCmd, FIELD(Pattern, .json = "pattern"));

DESCRIBE(WriteConfigGetCmd, FIELD(UID, .json = "uid"));

DESCRIBE(WriteConfigCreateCmd, FIELD(UID, .json = "uid"), FIELD(Settings, .json = "settings"),
         FIELD(SecureSettings, .json = "secureSettings"));

DESCRIBE(WriteConfigUpdateCmd, FIELD(UID, .json = "uid"), FIELD(Settings, .json = "settings"),
         FIELD(SecureSettings, .json = "secureSettings"));

DESCRIBE(WriteConfigDeleteCmd, FIELD(UID, .json = "uid"));

void HidePassword(WriteSettings& settings, std::map<std::string, std::string>& secureSettings) {
  if (settings.BasicAuth && !settings.BasicAuth->Password.empty()) {
    // A password already in `secureSettings` stays, as `try_emplace` doesn't overwrite. The plain
    // one is emptied even then, because the exchange runs before the call.
    secureSettings.try_emplace(std::string(BasicAuthPassword), std::exchange(settings.BasicAuth->Password, {}));
  }
}

}  // namespace lumeris::pipeline
