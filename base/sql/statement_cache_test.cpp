/*
 * Checks both bounds of the cache, the number of statements and the total length of their texts.
 */
#include "base/sql/statement_cache.h"

#include <gtest/gtest.h>

namespace lumeris::sql::driver {
namespace {

using Cache = StatementCache<int>;

TEST(StatementCacheTest, DropsOnlyWhatWasUsedLongestAgo) {
  Cache cache(2);
  cache.Add("a", 1);
  cache.Add("b", 2);
  // Makes "b" the oldest, so adding "c" evicts it.
  cache.Find("a");
  cache.Add("c", 3);
  cache.Add(std::string(Cache::LongestText + 1, 'd'), 4);
  EXPECT_EQ(cache.Find("b"), nullptr);
  ASSERT_NE(cache.Find("a"), nullptr);
  EXPECT_EQ(*cache.Find("a"), 1);
  EXPECT_NE(cache.Find("c"), nullptr);
}

TEST(StatementCacheTest, LongTextsFillItSooner) {
  const auto text = [](int number) { return std::string(Cache::LongestText, static_cast<char>(number)); };
  // 512 KiB / 8192 is 64; the loop adds 65 texts, and the last one pushes out text 0.
  constexpr int Fitting = Cache::MaxText / Cache::LongestText;
  Cache cache(1000);
  for (int number = 0; number <= Fitting; number++) {
    cache.Add(text(number), number);
  }
  EXPECT_EQ(cache.Find(text(0)), nullptr);
  EXPECT_NE(cache.Find(text(1)), nullptr);
}

}  // namespace
}  // namespace lumeris::sql::driver
