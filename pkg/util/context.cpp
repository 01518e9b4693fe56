/*
 * Joins a given reason with `ErrCanceled` on cancelling, so that checks for either error match,
 * and tells real cancellations from reported ones.
 */
#include "pkg/util/context.h"

#include <utility>

namespace lumeris::util {

void CancelCauseScope::Cancel(Error reason) const {
  CancelScope::Cancel(errors::Join({ErrCanceled, std::move(reason)}));
}

CancelCauseScope WithCancelCause(const Context& parent) {
  return CancelCauseScope(parent);
}

bool IsCancellation(const Context& ctx, const Error& error) {
  return error.Is(ErrCanceled) && ctx.Check().Is(ErrCanceled);
}

}  // namespace lumeris::util
