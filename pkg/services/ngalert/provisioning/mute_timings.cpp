#include "pkg/services/ngalert/provisioning/mute_timings.h"

#include "pkg/services/ngalert/definitions/provisioning.h"
#include "pkg/services/ngalert/provisioning/configuration.h"
#include "pkg/services/ngalert/provisioning/errors.h"
#include "pkg/services/ngalert/store/provenances.h"

namespace lumeris::ngalert::provisioning {

using definitions::MuteTimeInterval;

Result<std::vector<MuteTimeInterval>> MuteTimingService::GetMuteTimings(const Context& ctx, int64_t orgID) const {
  const CfgRevision revision = TRY(GetLastConfiguration(ctx, stores, orgID));
  std::vector<MuteTimeInterval> timings;
  for (const alertmanager::config::MuteTimeInterval& interval : revision.Cfg.AlertmanagerConfig.MuteTimeIntervals) {
    timings.push_back({interval});
  }
  return timings;
}

Result<> MuteTimingService::CreateMuteTiming(const Context& ctx, const MuteTimeInterval& timing, int64_t orgID) const {
  TRY_OR(timing.Validate(), InvalidObjectSpec(error));
  CfgRevision revision = TRY(GetLastConfiguration(ctx, stores, orgID));
  auto& intervals = revision.Cfg.AlertmanagerConfig.MuteTimeIntervals;
  if (FindNamed(intervals, timing.Name) != nullptr) {
    return InvalidObjectSpec(errors::New("a mute timing with this name already exists"));
  }
  intervals.push_back(timing);
  return PersistConfig(ctx, stores, revision, timing, timing.Provenance);
}

Result<bool> MuteTimingService::UpdateMuteTiming(const Context& ctx, const MuteTimeInterval& timing,
                                                 int64_t orgID) const {
  TRY_OR(timing.Validate(), InvalidObjectSpec(error));
  CfgRevision revision = TRY(GetLastConfiguration(ctx, stores, orgID));
  auto& intervals = revision.Cfg.AlertmanagerConfig.MuteTimeIntervals;
  alertmanager::config::MuteTimeInterval* stored = FindNamed(intervals, timing.Name);
  if (stored == nullptr) {
    return false;
  }
  *stored = timing;
  TRY(PersistConfig(ctx, stores, revision, timing, timing.Provenance));
  return true;
}

Result<> MuteTimingService::DeleteMuteTiming(const Context& ctx, std::string_view name, int64_t orgID) const {
  CfgRevision revision = TRY(GetLastConfiguration(ctx, stores, orgID));
  definitions::PostableApiAlertingConfig& config = revision.Cfg.AlertmanagerConfig;
  MuteTimeInterval timing;
  timing.Name = name;
  if (config.MuteTimeIntervals.empty()) {
    return stores.Provenances.DeleteProvenance(ctx, timing, orgID);
  }
  const auto isMutedInIt = [&](const definitions::Route& policy) {
    return std::ranges::find(policy.MuteTimeIntervals, name) != policy.MuteTimeIntervals.end();
  };
  if (AnyPolicy(*config.Route, isMutedInIt)) {
    return errors::Format("mute time '%s' is currently used by a notification policy", name);
  }
  std::erase_if(config.MuteTimeIntervals, [&](const auto& interval) { return interval.Name == name; });
  return PersistConfig(ctx, stores, revision, timing, models::ProvenanceNone);
}

}  // namespace lumeris::ngalert::provisioning
