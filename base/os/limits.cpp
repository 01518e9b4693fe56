#include "base/os/limits.h"

#include <sys/resource.h>

namespace lumeris::os {

void RaiseDescriptorLimit() {
  if (rlimit limit; getrlimit(RLIMIT_NOFILE, &limit) == 0) {
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
  }
}

}  // namespace lumeris::os
