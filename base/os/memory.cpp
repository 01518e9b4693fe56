#include "base/os/memory.h"

#include <malloc.h>
#include <sys/mman.h>

#include <cstdlib>
#include <new>
#include <thread>

namespace lumeris::os {
namespace {

constexpr size_t HugePage = 2 << 20;

}  // namespace

void KeepFreedMemory() {
  mallopt(M_ARENA_MAX, static_cast<int>(std::thread::hardware_concurrency()));
  mallopt(M_TRIM_THRESHOLD, 16 << 20);
  mallopt(M_MMAP_THRESHOLD, 4 << 20);
}

void ReserveToFill(std::string& text, size_t size) {
  text.reserve(size);
  void* start = text.data();
  if (size >= 4 * HugePage && std::align(HugePage, HugePage, start, size) != nullptr) {
    madvise(start, size / HugePage * HugePage, MADV_HUGEPAGE);
  }
}

std::shared_ptr<void> NewMemoryToFill(size_t size) {
  const size_t rounded = (size + HugePage - 1) / HugePage * HugePage;
  void* memory = std::aligned_alloc(HugePage, rounded);
  if (memory == nullptr) {
    throw std::bad_alloc();
  }
  madvise(memory, rounded, MADV_HUGEPAGE);
  return {memory, std::free};
}

}  // namespace lumeris::os
