#include "pkg/services/ngalert/provisioning/notification_policies.h"

#include "pkg/services/ngalert/provisioning/configuration.h"
#include "pkg/services/ngalert/provisioning/errors.h"
#include "pkg/services/ngalert/store/provenances.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert::provisioning {
namespace {

using definitions::Route;

template <class Named>
std::set<std::string> NamesOf(const std::vector<Named>& items) {
  std::set<std::string> names;
  for (const Named& item : items) {
    names.insert(item.Name);
  }
  return names;
}

}  // namespace

Result<Route> NotificationPolicyService::GetPolicyTree(const Context& ctx, int64_t orgID) const {
  CfgRevision revision = TRY(GetLastConfiguration(ctx, stores, orgID));
  Route& tree = *revision.Cfg.AlertmanagerConfig.Route;
  tree.Provenance = TRY(stores.Provenances.GetProvenance(ctx, tree, orgID));
  return std::move(tree);
}

Result<> NotificationPolicyService::UpdatePolicyTree(const Context& ctx, int64_t orgID, Route tree,
                                                     const models::Provenance& provenance) const {
  TRY_OR(tree.Validate(), InvalidObjectSpec(error));
  CfgRevision revision = TRY(GetLastConfiguration(ctx, stores, orgID));
  definitions::PostableApiAlertingConfig& config = revision.Cfg.AlertmanagerConfig;
  TRY_OR(tree.ValidateReceivers(NamesOf(config.Receivers)), InvalidObjectSpec(error));
  TRY_OR(tree.ValidateMuteTimes(NamesOf(config.MuteTimeIntervals)), InvalidObjectSpec(error));
  config.Route = std::move(tree);
  return PersistConfig(ctx, stores, revision, *config.Route, provenance);
}

Result<Route> NotificationPolicyService::ResetPolicyTree(const Context& ctx, int64_t orgID) const {
  const Result<definitions::PostableUserConfig> defaults = DeserializeAlertmanagerConfig(cfg.DefaultConfiguration);
  if (!defaults) {
    const Error error = errors::Format("failed to parse default alertmanager config: %w", defaults.Err());
    logger.Error(error.Text());
    return error;
  }
  CfgRevision revision = TRY(GetLastConfiguration(ctx, stores, orgID));
  definitions::PostableApiAlertingConfig& config = revision.Cfg.AlertmanagerConfig;
  config.Route = defaults->AlertmanagerConfig.Route;
  const std::string& receiver = config.Route->Receiver;
  if (FindNamed(config.Receivers, receiver) == nullptr) {
    // The defaults have this receiver: reading them has checked that.
    config.Receivers.push_back(*FindNamed(defaults->AlertmanagerConfig.Receivers, receiver));
  }
  TRY(PersistConfig(ctx, stores, revision, *config.Route, models::ProvenanceNone));
  return std::move(*config.Route);
}

}  // namespace lumeris::ngalert::provisioning
