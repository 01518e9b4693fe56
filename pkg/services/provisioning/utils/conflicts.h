#pragma once

#include <optional>

#include "base/context/context.h"

namespace lumeris::provisioning::utils {

/// For entries that another server, which starts from the same files, changes at the same moment. The caller looks at
/// the stored state again after a pause, and applies the entry to that.
class Conflicts {
 public:
  /// Short and random, so that the two servers don't collide again and again. False, without a pause, once ten seconds
  /// have passed since the first call.
  Result<bool> Pause(const Context& ctx);

 private:
  std::optional<Instant> end;
};

/// Applies an entry, and again while that fails with a conflict.
template <class Apply, class IsConflict>
std::invoke_result_t<Apply> ApplyDespiteConflicts(const Context& ctx, const Apply& apply,
                                                  const IsConflict& isConflict) {
  Conflicts conflicts;
  while (true) {
    auto applied = apply();
    if (applied.Ok() || !isConflict(applied.Err()) || !TRY(conflicts.Pause(ctx))) {
      return applied;
    }
  }
}

}  // namespace lumeris::provisioning::utils
