/*
 * Reads a dashboard provisioning file into Configs, accepting a current and a deprecated layout.
 * ParseConfigs picks the layout from apiVersion and reads the matching Provider form;
 * MapToDashboardsAsConfig then turns either form into the same Config list, refusing repeated
 * names. Callers can tell the layouts apart by IsDeprecated alone.
 */
#include "pkg/services/provisioning/dashboards/config.h"

#include <algorithm>

#include "base/yaml/yaml.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/values/values.h"

namespace lumeris::provisioning::dashboards {
namespace {

using values::Current;
using values::Deprecated;
using values::ValueOf;

// Fields supplies the value types, so both layouts share one list of members. ValueOf hides the
// difference when they are mapped, and a new member must be added to both descriptions below.
template <class Fields>
struct Provider {
  typename Fields::String Name;
  typename Fields::String Type;
  typename Fields::Int64 OrgID{};
  typename Fields::String Folder;
  typename Fields::String FolderUID;
  typename Fields::Bool Editable{};  ///< Must be a boolean, and means nothing.
  typename Fields::JSON Options;
  typename Fields::Bool DisableDeletion{};
  typename Fields::Int64 UpdateIntervalSeconds{};
  typename Fields::Bool AllowUIUpdates{};
};

struct Document {
  std::vector<Provider<Current>> Providers;
};

DESCRIBE(Provider<Current>, FIELD(Name), FIELD(Type), FIELD(OrgID, .yaml = "orgId"), FIELD(Folder),
         FIELD(FolderUID, .yaml = "folderUid"), FIELD(Editable), FIELD(Options),
         FIELD(DisableDeletion, .yaml = "disableDeletion"),
         FIELD(UpdateIntervalSeconds, .yaml = "updateIntervalSeconds"),
         FIELD(AllowUIUpdates, .yaml = "allowUiUpdates"));
// Differs from the current form in one key, org_id instead of orgId.
DESCRIBE(Provider<Deprecated>, FIELD(Name), FIELD(Type), FIELD(OrgID, .yaml = "org_id"), FIELD(Folder),
         FIELD(FolderUID, .yaml = "folderUid"), FIELD(Editable), FIELD(Options),
         FIELD(DisableDeletion, .yaml = "disableDeletion"),
         FIELD(UpdateIntervalSeconds, .yaml = "updateIntervalSeconds"),
         FIELD(AllowUIUpdates, .yaml = "allowUiUpdates"));
DESCRIBE(Document, FIELD(Providers));

template <class Fields>
Result<std::vector<Config>> MapToDashboardsAsConfig(const std::vector<Provider<Fields>>& providers) {
  std::vector<Config> configs;
  for (const Provider<Fields>& provider : providers) {
    const std::string name = ValueOf(provider.Name);
    // Looks only at the providers mapped so far, so the second of two equal names fails. Names
    // must be unique within one file; other files are not compared.
    if (std::ranges::count(configs, name, &Config::Name) > 0) {
      return errors::Format("dashboard name %q is not unique", name);
    }
    configs.push_back({.Name = name,
                       .Type = ValueOf(provider.Type),
                       .OrgID = ValueOf(provider.OrgID),
                       .Folder = ValueOf(provider.Folder),
                       .FolderUID = ValueOf(provider.FolderUID),
                       .Options = ValueOf(provider.Options),
                       .DisableDeletion = ValueOf(provider.DisableDeletion),
                       .UpdateIntervalSeconds = ValueOf(provider.UpdateIntervalSeconds),
                       .AllowUIUpdates = ValueOf(provider.AllowUIUpdates)});
  }
  return configs;
}

}  // namespace

Result<Configs> ParseConfigs(std::string_view text) {
  const yaml::Node document = TRY(utils::ParseDocument(text));
  const yaml::Node* version = document.Find("apiVersion");
  // An empty document takes this branch and gives no providers, without being marked deprecated.
  // An apiVersion of 1 or more also leads here; 0 or a missing key means the old layout.
  if (document.IsNull() || (version != nullptr && version->AsInt64() > 0)) {
    Document current;
    TRY(yaml::Read(document, current));
    std::vector<Config> providers = TRY(MapToDashboardsAsConfig(current.Providers));
    return Configs{.Providers = std::move(providers)};
  }
  // In the old layout the document itself is the list, with no providers key around it.
  std::vector<Provider<Deprecated>> deprecated;
  TRY(yaml::Read(document, deprecated));
  std::vector<Config> providers = TRY(MapToDashboardsAsConfig(deprecated));
  return Configs{.IsDeprecated = true, .Providers = std::move(providers)};
}

}  // namespace lumeris::provisioning::dashboards
