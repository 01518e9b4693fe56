#include "base/text/quote.h"

#include "base/testkit/expect.h"
#include "base/text/numbers.h"

namespace lumeris::text {
namespace {

using namespace std::string_view_literals;

TEST(Quote, EscapesWhatIsNotPrintableAndReadsItBack) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", R"("")"},
      {R"(a "b" 'c' \)", R"("a \"b\" 'c' \\")"},
      {"\a\b\f\n\r\t\v", R"("\a\b\f\n\r\t\v")"},
      {"\0\x1b\x7f"sv, R"("\x00\x1b\x7f")"},
      {"ä€😀\uFFFD", "\"ä€😀\uFFFD\""},
      {"\u0085\u00a0\u00ad\u2028\ufeff", R"("\u0085\u00a0\u00ad\u2028\ufeff")"},
      {"\U000E0001\U0010FFFF", R"("\U000e0001\U0010ffff")"},
      {"\xff\xe2\x82", R"("\xff\xe2\x82")"},
  };
  for (const auto& [text, literal] : cases) {
    EXPECT_EQ(Quote(text), literal);
    EXPECT_EQ(MUST(Unquote(literal)), text);
  }
  EXPECT_EQ(QuoteToAscii("ä😀"), R"("\u00e4\U0001f600")");
  EXPECT_EQ(QuoteRune('\''), R"('\'')");
}

TEST(Unquote, ReadsTheOtherForms) {
  EXPECT_EQ(MUST(Unquote("`a\\n\r\n\"`")), "a\\n\n\"");
  EXPECT_EQ(MUST(Unquote("'ä'")), "ä");
  EXPECT_EQ(MUST(Unquote(R"('"')")), "\"");
  EXPECT_EQ(MUST(Unquote(R"("\101\377")")), "A\xff");
}

TEST(Unquote, RefusesMalformedLiterals) {
  for (const std::string_view literal :
       {"", "\"", "aa", "\"a'", R"("a"b")", "\"a\nb\"", R"("\")", R"("\q")", R"("\'")", R"("\x4")", R"("\x+4")",
        R"("\400")", R"("\18")", R"("\ud800")", R"("\U00110000")", "''", "'ab'", "`a`b`"}) {
    EXPECT_FAILS(Unquote(literal), ErrSyntax) << literal;
  }
}

}  // namespace
}  // namespace lumeris::text
