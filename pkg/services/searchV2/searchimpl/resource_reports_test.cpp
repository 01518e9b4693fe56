/*
 * Checks the two pure functions, which need neither a running process nor a clock.
 */
#include "pkg/services/searchV2/searchimpl/resource_reports.h"

#include "base/testkit/expect.h"

namespace lumeris::searchV2 {
namespace {

TEST(ResourceReportsTest, WritesSizesForPeople) {
  const std::pair<uint64_t, std::string> sizes[] = {
      {9, "9 B"},        {10, "10.0 B"},       {1023, "1023.0 B"},      {1024, "1.0 KiB"},
      {1536, "1.5 KiB"}, {3 << 20, "3.0 MiB"}, {UINT64_MAX, "16.0 EiB"}};
  for (const auto& [count, text] : sizes) {
    EXPECT_EQ(FormatBytes(count), text);
  }
}

TEST(ResourceReportsTest, FindsTheProcessInTheListing) {
  // The number 18 also stands in the command of process 17, before its own line. 99 occurs only in
  // a command, and the line with 7 is too short to have a processor time.
  const std::string_view listing =
      "USER PID %CPU %MEM COMMAND\nroot 7\nroot     17  0.3  0.1 a 18 99\nann     18  12.5  0.1 b\n";
  EXPECT_EQ(MUST(ParseProcessCPU(listing, 18)), 12.5);
  EXPECT_FAILS(ParseProcessCPU(listing, 7), "process not found");
  EXPECT_FAILS(ParseProcessCPU(listing, 99), "process not found");
}

}  // namespace
}  // namespace lumeris::searchV2
