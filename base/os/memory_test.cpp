#include "base/os/memory.h"

#include <malloc.h>

#include <barrier>
#include <cstdio>
#include <thread>
#include <vector>

#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/numbers.h"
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

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // Their allocators keep what they like.
int64_t ResidentPages() {
  return MUST(text::ParseInt(text::Split(MUST(ReadFile("/proc/self/statm")), " ").at(1)));
}

constexpr int64_t Blocks = 4096;

std::vector<std::string> MakeBlocks() {
  constexpr size_t BlockSize = 8 << 10;  // Two pages.
  std::vector<std::string> blocks;
  for (int64_t i = 0; i < Blocks; ++i) {
    blocks.emplace_back(BlockSize, 'x');
  }
  return blocks;
}

void AwaitReturnOfFreedMemory() {
  KeepFreedMemory();
  const int64_t before = ResidentPages();
  // The last block stays, and with it all below: the allocator gives back only what lies at the end.
  const std::string last = std::move(MakeBlocks().back());
  std::jthread(MakeBlocks).join();
  ASSERT_GT(ResidentPages(), before + 3 * Blocks);

  lumeris::testkit::ManualClock clock;
  tasks::Group group;
  group.Start([&](const Context& ctx) { return ReturnFreedMemory(ctx, clock); });
  EXPECT_SOON((clock.Advance(1min), ResidentPages()), testing::Le(before + Blocks));
}

TEST(MemoryDeathTest, IsGivenBackAfterWork) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT((AwaitReturnOfFreedMemory(), std::exit(HasFailure() ? 1 : 0)), testing::ExitedWithCode(0), "");
}
#endif

}  // namespace
}  // namespace lumeris::os
