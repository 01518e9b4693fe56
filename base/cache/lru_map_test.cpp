/*
 * Checks that finding or replacing an entry makes it the one used last, and that this order
 * survives a move.
 */
#include "base/cache/lru_map.h"

#include <gmock/gmock.h>

namespace lumeris::cache {
namespace {

using testing::Pair;
using testing::Pointee;

TEST(LruMap, KnowsWhatWasUsedLongestAgo) {
  LruMap<int> map;
  for (const char* key : {"found", "replaced", "oldest", "removed"}) {
    map.Put(key, 1);
  }
  EXPECT_THAT(map.Find("found"), Pointee(1));
  map.Put("replaced", 2);
  EXPECT_TRUE(map.Remove("removed"));
  EXPECT_FALSE(map.Remove("removed"));

  // Moving a list keeps its nodes in place, so the iterators and key views in the look-up table
  // stay valid.
  LruMap<int> moved = std::move(map);
  EXPECT_EQ(moved.Size(), 3);
  EXPECT_THAT(moved.TakeOldest(), Pair("oldest", 1));
  EXPECT_EQ(moved.Find("oldest"), nullptr);
  EXPECT_THAT(moved.TakeOldest(), Pair("found", 1));
  EXPECT_THAT(moved.TakeOldest(), Pair("replaced", 2));
}

}  // namespace
}  // namespace lumeris::cache
