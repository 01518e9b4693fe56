#include "pkg/api/dtos/plugins.h"

#include <algorithm>

namespace lumeris::dtos {

DESCRIBE(PluginListItem, FIELD(Name, .json = "name"), FIELD(Type, .json = "type"), FIELD(Id, .json = "id"),
         FIELD(Enabled, .json = "enabled"), FIELD(Pinned, .json = "pinned"), FIELD(Info, .json = "info"),
         FIELD(Dependencies, .json = "dependencies"), FIELD(LatestVersion, .json = "latestVersion"),
         FIELD(HasUpdate, .json = "hasUpdate"), FIELD(DefaultNavUrl, .json = "defaultNavUrl"),
         FIELD(Category, .json = "category"), FIELD(State, .json = "state"), FIELD(Signature, .json = "signature"),
         FIELD(SignatureType, .json = "signatureType"), FIELD(SignatureOrg, .json = "signatureOrg"),
         FIELD(AccessControl, .json = "accessControl,omitempty"));

DESCRIBE(PluginSetting, FIELD(Name, .json = "name"), FIELD(Type, .json = "type"), FIELD(Id, .json = "id"),
         FIELD(Enabled, .json = "enabled"), FIELD(Pinned, .json = "pinned"), FIELD(Module, .json = "module"),
         FIELD(BaseUrl, .json = "baseUrl"), FIELD(Info, .json = "info"), FIELD(Includes, .json = "includes"),
         FIELD(Dependencies, .json = "dependencies"), FIELD(JsonData, .json = "jsonData"),
         FIELD(SecureJsonFields, .json = "secureJsonFields"), FIELD(DefaultNavUrl, .json = "defaultNavUrl"),
         FIELD(LatestVersion, .json = "latestVersion"), FIELD(HasUpdate, .json = "hasUpdate"),
         FIELD(State, .json = "state"), FIELD(Signature, .json = "signature"),
         FIELD(SignatureType, .json = "signatureType"), FIELD(SignatureOrg, .json = "signatureOrg"));

DESCRIBE(UpdatePluginSettingCmd, FIELD(Enabled, .json = "enabled"), FIELD(Pinned, .json = "pinned"),
         FIELD(JsonData, .json = "jsonData"), FIELD(SecureJsonData, .json = "secureJsonData"),
         FIELD(PluginVersion, .json = "version"));

DESCRIBE(InstallPluginCommand, FIELD(Version, .json = "version"));

void Sort(PluginList& list) {
  std::ranges::sort(list, {}, &PluginListItem::Name);
}

}  // namespace lumeris::dtos
