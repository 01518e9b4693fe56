#pragma once

#include <cstdint>

#include "base/context/context.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/models/provenance.h"
#include "pkg/services/ngalert/provisioning/stores.h"

// clang-format off
namespace lumeris::ngalert::definitions { struct Route; }
namespace lumeris::setting { struct UnifiedAlertingSettings; }
// clang-format on

namespace lumeris::ngalert::provisioning {

/// The tree of notification policies, which is one resource. Safe to use from any thread.
class NotificationPolicyService {
 public:
  NotificationPolicyService(const Stores& stores, const setting::UnifiedAlertingSettings& cfg)
      : stores(stores), cfg(cfg) {}

  Result<definitions::Route> GetPolicyTree(const Context& ctx, int64_t orgID) const;

  /// Replaces it, whoever has provisioned it. Fails with `InvalidObjectSpecError`, also for receivers and mute timings
  /// that don't exist.
  Result<> UpdatePolicyTree(const Context& ctx, int64_t orgID, definitions::Route tree,
                            const models::Provenance& provenance) const;

  /// Puts back the tree with which organisations start, and its receiver if that is gone. Nobody owns it afterwards.
  Result<definitions::Route> ResetPolicyTree(const Context& ctx, int64_t orgID) const;

 private:
  const Stores stores;
  const setting::UnifiedAlertingSettings& cfg;
  const log::Logger logger = log::New("ngalert.provisioning.policies");
};

}  // namespace lumeris::ngalert::provisioning
