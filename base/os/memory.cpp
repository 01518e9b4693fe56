#include "base/os/memory.h"

#include <malloc.h>
#include <sys/mman.h>

#include <cstdlib>
#include <ctime>
#include <exception>
#include <latch>
#include <new>
#include <thread>
#include <vector>

#include "base/tasks/thread.h"
#include "base/tasks/ticker.h"

namespace lumeris::os {
namespace {

constexpr size_t HugePage = 2 << 20;
constexpr size_t HugeBlock = 4 * HugePage;
constexpr int MaxKept = 64 << 20;  // What a thread's heap can hold.

/// Of all threads, since the start.
Duration ProcessorTime() {
  timespec used{};
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used);
  return std::chrono::seconds(used.tv_sec) + std::chrono::nanoseconds(used.tv_nsec);
}

/// malloc_trim passes over the free end of a thread's heap. Freeing a large block in the heap gives that end back, so
/// new threads do this. As long as none of them ends, each is given another heap.
void TrimThreadHeaps() {
  constexpr size_t LargeBlock = 64 << 10;
  const std::ptrdiff_t heaps = std::thread::hardware_concurrency();
  std::latch all(heaps);
  std::vector<std::thread> visitors;
  visitors.reserve(heaps);
  mallopt(M_TRIM_THRESHOLD, 0);
  for (std::ptrdiff_t i = 0; i < heaps; ++i) {
    try {
      visitors.push_back(tasks::StartThread("memory", [&] {
        void* volatile block = std::malloc(LargeBlock);
        std::free(block);
        all.arrive_and_wait();
      }));
    } catch (const std::exception&) {
      all.count_down();  // That heap is trimmed another time.
    }
  }
  for (std::thread& visitor : visitors) {
    visitor.join();
  }
  mallopt(M_TRIM_THRESHOLD, MaxKept);
}

}  // namespace

void KeepFreedMemory() {
  mallopt(M_ARENA_MAX, static_cast<int>(std::thread::hardware_concurrency()));
  mallopt(M_TRIM_THRESHOLD, MaxKept);
  mallopt(M_MMAP_THRESHOLD, HugeBlock);
}

Result<> ReturnFreedMemory(const Context& ctx, tasks::Clock& clock) {
  constexpr Duration Period = 5s;
  constexpr Duration LeastWork = 50ms;  // An idle server stays below that.

  tasks::Ticker ticker(clock, Period);
  Duration before{};
  while (ticker.Wait(ctx)) {
    if (ProcessorTime() - before >= LeastWork) {
      malloc_trim(0);
      TrimThreadHeaps();
      before = ProcessorTime();
    }
  }
  return ctx.Check();
}

void ReserveToFill(std::string& text, size_t size) {
  if (size <= text.capacity()) {
    return;
  }
  std::string larger;
  larger.reserve(size);
  void* start = larger.data();
  if (size >= HugeBlock && std::align(HugePage, HugePage, start, size) != nullptr) {
    madvise(start, size / HugePage * HugePage, MADV_HUGEPAGE);
  }
  larger += text;
  text = std::move(larger);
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
