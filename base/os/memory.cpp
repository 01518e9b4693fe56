#include "base/os/memory.h"

#include <malloc.h>
#include <sys/mman.h>

#include <memory>
#include <thread>

namespace lumeris::os {

void KeepFreedMemory() {
  mallopt(M_ARENA_MAX, static_cast<int>(std::thread::hardware_concurrency()));
  mallopt(M_TRIM_THRESHOLD, 16 << 20);
  mallopt(M_MMAP_THRESHOLD, 4 << 20);
}

void ReserveToFill(std::string& text, size_t size) {
  constexpr size_t HugePage = 2 << 20;
  text.reserve(size);
  void* start = text.data();
  if (size >= 4 * HugePage && std::align(HugePage, HugePage, start, size) != nullptr) {
    madvise(start, size / HugePage * HugePage, MADV_HUGEPAGE);
  }
}

}  // namespace lumeris::os
