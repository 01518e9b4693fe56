/*
 * Adds ids in and out of order and checks which ranges remain missing, before and after giving up.
 */
#include "pkg/services/searchV2/searchimpl/applied_events.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::searchV2 {
namespace {

TEST(AppliedEventsTest, KnowWhatIsMissingBelowTheLast) {
  AppliedEvents events(10);
  const auto missing = [&] {
    return text::Join(events.Missing(), " ",
                      [](const store::EventRange& range) { return text::Format("%d-%d", range.First, range.Last); });
  };
  const Instant first{1min};
  // Each step builds on the one before: 20 opens a gap, 15 splits it, 12 and 19 trim its ends. The
  // second 15, and 7, change nothing.
  const std::pair<int64_t, std::string_view> steps[] = {
      {11, ""},
      {20, "12-19"},
      {15, "12-14 16-19"},
      {15, "12-14 16-19"},
      {12, "13-14 16-19"},
      {19, "13-14 16-18"},
      {7, "13-14 16-18"},
  };
  for (const auto& [id, expected] : steps) {
    events.Add(id, first);
    EXPECT_EQ(missing(), expected) << id;
  }
  events.Add(30, first + 1s);
  EXPECT_EQ(events.Last(), 30);
  events.GiveUpMissingSince(first);
  EXPECT_EQ(missing(), "21-29");
}

}  // namespace
}  // namespace lumeris::searchV2
