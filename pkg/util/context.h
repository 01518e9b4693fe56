#pragma once

#include "base/context/context.h"

namespace lumeris::util {

/// A context that is cancelled with a reason. Afterwards its `Reason()` is one error that is both `ErrCanceled` and
/// that reason; when the parent or the end of this scope came first, it is the plain cancellation.
class CancelCauseScope : public CancelScope {
 public:
  explicit CancelCauseScope(const Context& parent) : CancelScope(parent.WithCancel()) {}

  /// From any thread. Only the first call counts.
  void Cancel(Error reason) const;
};

[[nodiscard]] CancelCauseScope WithCancelCause(const Context& parent);

/// Whether an operation failed only because its context has been cancelled, as it is when a client leaves. A back end
/// may report a cancellation of its own, which is a failure like any other.
bool IsCancellation(const Context& ctx, const Error& error);

}  // namespace lumeris::util
