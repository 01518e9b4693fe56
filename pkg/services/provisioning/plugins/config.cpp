#include "pkg/services/provisioning/plugins/config.h"

#include "base/text/strings.h"
#include "base/yaml/yaml.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/values/values.h"

namespace lumeris::provisioning::plugins {
namespace {

struct AppFromConfigV0 {
  values::Int64Value OrgID;
  values::StringValue OrgName;
  values::StringValue Type;
  values::BoolValue Disabled;
  values::JSONValue JSONData;
  values::StringMapValue SecureJSONData;
};

struct PluginsAsConfigV0 {
  std::vector<AppFromConfigV0> Apps;
};

DESCRIBE(AppFromConfigV0, FIELD(OrgID, .yaml = "org_id"), FIELD(OrgName, .yaml = "org_name"), FIELD(Type),
         FIELD(Disabled), FIELD(JSONData, .yaml = "jsonData"), FIELD(SecureJSONData, .yaml = "secureJsonData"));
DESCRIBE(PluginsAsConfigV0, FIELD(Apps));

}  // namespace

Result<std::vector<AppFromConfig>> ParsePluginConfig(std::string_view text) {
  PluginsAsConfigV0 document;
  TRY(yaml::Read(TRY(utils::ParseDocument(text)), document));
  std::vector<AppFromConfig> apps;
  std::vector<std::string> complaints;
  for (const AppFromConfigV0& entry : document.Apps) {
    apps.push_back({.OrgID = entry.OrgID.Value(),
                    .OrgName = entry.OrgName.Value(),
                    .PluginID = entry.Type.Value(),
                    .Enabled = !entry.Disabled.Value(),
                    .JSONData = entry.JSONData.Value(),
                    .SecureJSONData = entry.SecureJSONData.Value()});
    if (apps.back().PluginID.empty()) {
      complaints.push_back(
          text::Format("app item %d in configuration doesn't contain required field type", apps.size()));
    }
  }
  if (!complaints.empty()) {
    return errors::New(text::Join(complaints, "\n"));
  }
  return apps;
}

}  // namespace lumeris::provisioning::plugins
