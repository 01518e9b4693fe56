#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/ngalert/provisioning/stores.h"

namespace lumeris::ngalert::definitions {
struct MuteTimeInterval;
}

namespace lumeris::ngalert::provisioning {

/// The intervals in which policies are mute. Each belongs to the provenance that it brings along; nobody is kept from
/// changing it. Safe to use from any thread.
class MuteTimingService {
 public:
  explicit MuteTimingService(const Stores& stores) : stores(stores) {}

  /// Without their provenances.
  Result<std::vector<definitions::MuteTimeInterval>> GetMuteTimings(const Context& ctx, int64_t orgID) const;

  /// Fails with `InvalidObjectSpecError`, also when there is one of that name.
  Result<> CreateMuteTiming(const Context& ctx, const definitions::MuteTimeInterval& timing, int64_t orgID) const;

  /// Replaces the one of that name. Returns whether there is one. Fails with `InvalidObjectSpecError`.
  Result<bool> UpdateMuteTiming(const Context& ctx, const definitions::MuteTimeInterval& timing, int64_t orgID) const;

  /// Fails when a policy needs it. One that doesn't exist is no failure.
  Result<> DeleteMuteTiming(const Context& ctx, std::string_view name, int64_t orgID) const;

 private:
  const Stores stores;
};

}  // namespace lumeris::ngalert::provisioning
