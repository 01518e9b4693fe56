#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace lumeris::diagnostics {

/// Return addresses, innermost first.
using CallStack = std::vector<uintptr_t>;

/// A call stack that needs no allocation. It loses the outer frames of a very deep one.
class CapturedStack {
 public:
  /// Takes the calling thread's stack from the frame on that `from`, a return address, leads back to. Once it has been
  /// called outside a signal handler, which loads the unwinder, it is safe inside one.
  void Capture(const void* from);

  std::span<void* const> Addresses() const { return std::span(addresses).subspan(first, count - first); }

 private:
  std::array<void*, 128> addresses{};
  size_t first = 0;
  size_t count = 0;
};

/// The calling thread's stack from the frame on that `from` leads back to.
CallStack StackFrom(const void* from);

CallStack ToCallStack(std::span<void* const> addresses);

}  // namespace lumeris::diagnostics
