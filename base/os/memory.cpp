#include "base/os/memory.h"

#include <malloc.h>

namespace lumeris::os {

void KeepFreedMemory() {
  mallopt(M_TRIM_THRESHOLD, 16 << 20);
  mallopt(M_MMAP_THRESHOLD, 4 << 20);
}

}  // namespace lumeris::os
