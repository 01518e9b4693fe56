#include "base/os/memory.h"

#include <malloc.h>

#include <barrier>
#include <cstdio>
#include <thread>
#include <vector>

#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::os {
namespace {

/// Of the allocator, after that many threads at once have used it.
size_t HeapsFor(size_t threadCount) {
  std::barrier allAlive(static_cast<std::ptrdiff_t>(threadCount));
  std::vector<std::jthread> threads;
  for (size_t i = 0; i < threadCount; ++i) {
    threads.emplace_back([&] {
      const std::vector<char> block(1 << 16);
      allAlive.arrive_and_wait();
    });
  }
  threads.clear();

  char* report = nullptr;
  size_t size = 0;
  std::FILE* stream = open_memstream(&report, &size);
  malloc_info(0, stream);
  std::fclose(stream);
  const size_t heaps = text::Split(report, "<heap ").size() - 1;
  std::free(report);
  return heaps;
}

TEST(MemoryDeathTest, ManyThreadsShareAHeapForEachProcessor) {
  // A new process, because the allocator decides once.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const size_t processors = std::thread::hardware_concurrency();
  EXPECT_EXIT((KeepFreedMemory(), std::exit(HeapsFor(3 * processors) <= processors ? 0 : 1)),
              testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace lumeris::os
