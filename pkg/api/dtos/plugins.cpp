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

void Sort(PluginList& list) {
  std::ranges::sort(list, {}, &PluginListItem::Name);
}

}  // namespace lumeris::dtos
