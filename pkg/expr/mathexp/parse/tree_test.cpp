/*
 * Checks the parser through Expr::New: the message for each kind of fault, the names of variables,
 * and the limit of nesting. The messages are compared in full, so a change of wording or of the
 * order in which faults are found shows here.
 */
#include "pkg/expr/mathexp/parse/tree.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/expr/mathexp/expr.h"

namespace lumeris::mathexp {
namespace {

TEST(Expression, SaysWhatIsWrongWithIt) {
  // The cases cover syntax first, then variables, numbers, and calls with their types. In "$A*-1"
  // the run "*-" is one item, which no operator matches. The last two cases fix the order of the
  // checks: "nan(1)" on the left is found before the minus sign on the right, and without it the
  // minus sign is found before the faulty calls inside its operand.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "unexpected EOF in input: F()"},
      {"1 +", "unexpected EOF in input: F()"},
      {"(1", "unexpected EOF in input: F()"},
      {"(1 2)", R"(unexpected "2" in input: F())"},
      {"1 2", R"(unexpected "2" in root input)"},
      {"$A*-1", "unexpected *- in root input"},
      {"1 ?", "unexpected invalid character: ? in root input"},
      {"1 \xff", "unexpected invalid character: \uFFFD in root input"},
      {"$A_long_name_of_a_variable $B", R"(unexpected "$B" in root input)"},
      {"$A $A_long_name", R"(unexpected "$A_long_na"... in root input)"},
      {"1 $ééééé", R"(unexpected "$ééééé"... in root input)"},
      {R"("a\"")", R"(unexpected "\"a\\\"" in input: F())"},
      {R"(abs("a)", "unexpected unterminated string in input: F()"},
      {R"(abs("\q"))", "Unquoting error: invalid syntax"},

      {"$", "unexpected incomplete variable in input: F()"},
      {"${}", "unexpected incomplete variable in input: F()"},
      {"${A-B}", "unexpected unsupported variable character in input: F()"},
      {"${A", "unexpected unterminated variable missing closing } in input: F()"},

      {"0x", R"(illegal number syntax: "0x")"},
      {"0x1.8", R"(illegal number syntax: "0x1.8")"},
      {"1e", R"(illegal number syntax: "1e")"},
      {".", R"(illegal number syntax: ".")"},
      {"1e400", R"(illegal number syntax: "1e400")"},
      {"٣", R"(illegal number syntax: "")"},
      {"1 ٣", R"(unexpected "" in root input)"},

      {"abs", "unexpected EOF in func"},
      {"abs 1", R"(unexpected "1" in func)"},
      {"log10($A)", R"(unexpected "10" in func)"},
      {"abc(1)", "non existent function abc"},
      {"abs($A, $B)", R"(unexpected "," in input: F())"},
      {"abs($A $B)", "parse: too many arguments for abs"},
      {"abs() + 1", "parse: not enough arguments for abs"},
      {"nan(1)", "parse: too many arguments for nan"},
      {R"(abs("x"))", "parse: expected numberSet or seriesSet for argument 0, got string"},
      {"-abs()", R"(parse: type error in -abs(), expected "number", got string)"},
      {"nan(1) + -(abs() + (abs( \"x\"$A)-abs()))", "parse: too many arguments for nan"},
      {"1 + -(abs() + (abs( \"x\"$A)-abs()))",
       R"(parse: type error in -abs() + abs("x", $A) - abs(), expected "number", got string)"},
  };
  for (const auto& [text, message] : cases) {
    EXPECT_FAILS(Expr::New(text), text::Concat("expr: ", message)) << text;
  }
}

TEST(Expression, NamesItsVariables) {
  // The braces may hold a space, and "C_1" is listed twice because it occurs twice.
  EXPECT_THAT(MUST(Expr::New("${A B} + $C_1*abs($é) - $C_1")).VarNames(),
              testing::ElementsAre("A B", "C_1", "é", "C_1"));
}

TEST(Expression, NestsToALimit) {
  // The space after "-" and "!" keeps them apart; "--" would be read as one unknown symbol. The
  // last entry climbs through all six precedences before each parenthesis, which makes the parser
  // recurse the most for one level of nesting.
  const std::pair<std::string_view, std::string_view> brackets[] = {
      {"(", ")"}, {"abs(", ")"}, {"- ", ""}, {"! ", ""}, {"0||1&&1==1+1*1**(", ")"}};
  for (const auto& [open, close] : brackets) {
    const auto nested = [&](int depth) {
      return Expr::New(text::Repeat(open, depth) + "1" + text::Repeat(close, depth));
    };
    // The innermost "1" doesn't count as a level, so 1000 brackets just fit.
    EXPECT_OK(nested(1000)) << open;
    EXPECT_FAILS(nested(1001), testing::StartsWith("expr: ")) << open;
    // So deep a text must fail at the limit, before the recursion can use up the stack.
    EXPECT_FAILS(nested(1'000'000), testing::HasSubstr("1000")) << open;
  }
}

}  // namespace
}  // namespace lumeris::mathexp
