/*
 * Pins down how ParseParams rewrites statements and counts parameters, with one table of inputs,
 * expected texts and counts that a single loop runs through.
 */
#include "pellow/query_text.h"

#include "base/testkit/expect.h"

namespace lumeris::pellow {
namespace {

TEST(QueryTextTest, WritesPlaceholdersAsTheServersOwn) {
  // The first group has the forms of placeholders and signs that only resemble them. The second
  // has literals, quoted names and comments, where an unclosed one must reach to the end of the
  // text. The last has a byte that isn't UTF-8, which becomes a replacement character, and a
  // number beyond the parser's cap.
  const struct {
    std::string_view Text;
    std::string_view Expected;
    int64_t Count;
  } cases[] = {
      {"select * from t where a = ? and b = ?", "select * from t where a = @p1 and b = @p2", 2},
      {"$2, $1, $2", "@p2, @p1, @p2", 2},
      {"?3", "@p3", 3},
      {"? ?5 ?", "@p1 @p5 @p2", 5},
      {"$0 and :0", "@p1 and @p2", 2},
      {":id and $Id and :id", "@id and @Id and @id", 2},
      {":first_name ?", "@first_name @p1", 2},
      {"a::b", "a:@b", 1},
      {"$é :", "$é :", 0},
      {"total = $", "total = $", 0},
      {"@name a-b/c ?", "@name a-b/c @p1", 1},

      {"'a?b''?' ?", "'a?b''?' @p1", 1},
      {"\"a?'\" ?", "\"a?'\" @p1", 1},
      {"[c?]]d?] ?", "[c?]]d?] @p1", 1},
      {"-- ? '\n?", "-- ? '\n@p1", 1},
      {"a /* ? /* ? */ ? */ ?", "a /* ? /* ? */ ? */ @p1", 1},
      {"/*/* ? */*? */ ? */ ?", "/*/* ? */*? */ ? */ @p1", 1},
      {"'?", "'?", 0},
      {"[?]]", "[?]]", 0},
      {"/* ? /* */", "/* ? /* */", 0},
      {"--?", "--?", 0},

      {"\xFF?", "�@p1", 1},
      {"?99999999999999999999999", "@p100000000000000000", 100000000000000000},
  };
  for (const auto& [text, expected, count] : cases) {
    const ParsedQuery parsed = ParseParams(text);
    EXPECT_EQ(parsed.Text, expected);
    EXPECT_EQ(parsed.ParameterCount, count) << text;
  }
}

}  // namespace
}  // namespace lumeris::pellow
