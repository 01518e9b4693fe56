/*
 * Checks how texts are parsed into pairs, which needs no database, and then that storing pairs
 * keeps one row and one id for a pair across calls.
 */
#include "pkg/services/tag/tagimpl/tag.h"

#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::tag {
namespace {

using Tags = std::vector<Tag>;

TEST(ParseTagPairs, SplitsTrimsAndDropsRepeats) {
  const std::pair<std::vector<std::string>, Tags> cases[] = {
      {{}, {}},
      {{"env: prod", "env:prod", "team", " :x", "a:b:c"}, {{0, "env", "prod"}, {0, "team", ""}, {0, "a", "b"}}},
      {{"key:", ":", "", " key ", "key:v"}, {{0, "key", ""}, {0, "key", "v"}}},
      {{"\tkey : v\t"}, {{0, "\tkey", "v\t"}}},
  };
  for (const auto& [texts, expected] : cases) {
    EXPECT_EQ(ParseTagPairs(texts), expected);
  }
}

class TagsTest : public sqlstore::testkit::StoreTest {};
ON_ALL_DATABASES(TagsTest);

TEST_P(TagsTest, EachPairHasOneRow) {
  const auto tags = ProvideService(store);
  EXPECT_EQ(MUST(tags->EnsureTagsExist(ctx, {})), Tags());
  EXPECT_EQ(MUST(tags->EnsureTagsExist(ctx, {{0, "env", "prod"}, {0, "env", ""}})),
            (Tags{{1, "env", "prod"}, {2, "env", ""}}));
  // The id that a tag brings along says nothing.
  EXPECT_EQ(MUST(tags->EnsureTagsExist(ctx, {{0, "env", ""}, {1, "team", "prod"}, {9, "env", "prod"}})),
            (Tags{{2, "env", ""}, {3, "team", "prod"}, {1, "env", "prod"}}));
  // The two calls asked for five pairs, of which three are distinct.
  EXPECT_EQ(sqlstore::testkit::CountRows(store, "tag"), 3);
}

}  // namespace
}  // namespace lumeris::tag
