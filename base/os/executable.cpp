#include "base/os/executable.h"

#include "base/os/file.h"

namespace lumeris::os {

Result<std::string> ExecutablePath() {
  return RealPath("/proc/self/exe");
}

}  // namespace lumeris::os
