#pragma once

#include "alertmanager/types/alert.h"
#include "base/context/context.h"

namespace lumeris::alertmanager::notify {

/// Sends notifications to one place: a contact point. Called for many groups at once.
class Notifier {
 public:
  virtual ~Notifier() = default;

  /// Notifies of the alerts of one group. The context holds the values of context_values.h, and ends when the flush's
  /// time is up. A failure is final for this flush unless it is `Retryable`.
  virtual Result<> Notify(const Context& ctx, const types::AlertSlice& alerts) = 0;

  /// Whether to notify of resolved alerts too.
  virtual bool SendResolved() const = 0;
};

/// The same failure, marked as one after which another attempt may succeed.
Error Retryable(Error failure);
bool IsRetryable(const Error& failure);

}  // namespace lumeris::alertmanager::notify
