#pragma once

#include <array>
#include <cstddef>
#include <string_view>

namespace lumeris::os {

/// From now on, a crash first writes to standard error that `program` has crashed, and the addresses of the calls that
/// led there. Then the process ends by its signal, as it would have without this. Call it first in a program that
/// serves.
void ReportCrashes(std::string_view program);

/// As long as it lives, the thread that made it can report even a crash for want of stack.
class CrashStack {
 public:
  CrashStack();
  CrashStack(const CrashStack&) = delete;
  CrashStack& operator=(const CrashStack&) = delete;
  ~CrashStack();

 private:
  std::array<std::byte, 64 << 10> memory;  // Not initialised, so that it costs hardly any until there is a crash.
};

}  // namespace lumeris::os
