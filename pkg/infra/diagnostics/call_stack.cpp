/*
 * Walks the calling thread's stack into a fixed array, drops the frames inside the wanted one and
 * turns the rest into a vector of integers.
 */
#include "pkg/infra/diagnostics/call_stack.h"

#include <execinfo.h>

#include <algorithm>

namespace lumeris::diagnostics {

void CapturedStack::Capture(const void* from) {
  count = backtrace(addresses.data(), addresses.size());
  first = std::find(addresses.begin(), addresses.begin() + count, from) - addresses.begin();
  // If `from` was not met, the whole stack is kept instead of an empty one.
  if (first == count) {
    first = 0;
  }
}

CallStack StackFrom(const void* from) {
  CapturedStack captured;
  captured.Capture(from);
  return ToCallStack(captured.Addresses());
}

CallStack ToCallStack(std::span<void* const> addresses) {
  CallStack stack(addresses.size());
  std::ranges::transform(addresses, stack.begin(), [](void* address) { return reinterpret_cast<uintptr_t>(address); });
  return stack;
}

}  // namespace lumeris::diagnostics
