#include "pkg/services/ngalert/provisioning/configuration.h"

#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "pkg/services/ngalert/store/alert_configurations.h"
#include "pkg/services/ngalert/store/provenances.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::ngalert::provisioning {

Result<definitions::PostableUserConfig> DeserializeAlertmanagerConfig(std::string_view config) {
  definitions::PostableUserConfig document;
  TRY_OR(json::Unmarshal(config, document),
         errors::Format("failed to deserialize alertmanager configuration: %w", error));
  return document;
}

Result<CfgRevision> GetLastConfiguration(const Context& ctx, const Stores& stores, int64_t orgID) {
  models::AlertConfiguration row = TRY(stores.Configurations.GetLatestAlertmanagerConfiguration(ctx, orgID));
  definitions::PostableUserConfig config = TRY(DeserializeAlertmanagerConfig(row.AlertmanagerConfiguration));
  return CfgRevision{orgID, std::move(config), std::move(row.ConfigurationHash), std::move(row.ConfigurationVersion)};
}

Result<> PersistConfig(const Context& ctx, const Stores& stores, const CfgRevision& revision,
                       const models::Provisionable& resource, const models::Provenance& owner) {
  const std::string document = TRY(json::Marshal(revision.Cfg));
  definitions::PostableUserConfig readBack;
  TRY_OR(json::Unmarshal(document, readBack),
         errors::Format("change would result in an invalid configuration state: %w", error));
  // Each start applies the files again. To write what is there already would fail on a full disk.
  if (crypto::Md5Hex(document) == revision.ConcurrencyToken &&
      TRY(stores.Provenances.GetProvenance(ctx, resource, revision.OrgID)) == owner) {
    return {};
  }
  return stores.DB.InTransaction(ctx, [&](const Context& ctx) -> Result<> {
    TRY(stores.Configurations.UpdateAlertmanagerConfiguration(ctx,
                                                              {.AlertmanagerConfiguration = document,
                                                               .FetchedConfigurationHash = revision.ConcurrencyToken,
                                                               .ConfigurationVersion = revision.Version,
                                                               .OrgID = revision.OrgID}));
    return owner == models::ProvenanceNone ? stores.Provenances.DeleteProvenance(ctx, resource, revision.OrgID)
                                           : stores.Provenances.SetProvenance(ctx, resource, revision.OrgID, owner);
  });
}

}  // namespace lumeris::ngalert::provisioning
