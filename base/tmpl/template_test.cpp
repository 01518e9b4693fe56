/*
 * Tests the template language from parsing to output, mostly as pairs of a template and its
 * expected result. `Outcome` builds a fresh `Alert` and a fresh set for each text, so cases can't
 * affect one another, and it joins output and error into one string. The later tests build their
 * own sets to check limits on work, output and depth, cancellation, and the independence of
 * copies.
 */
#include "base/tmpl/template.h"

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::tmpl {
namespace {

using Cases = std::initializer_list<std::pair<std::string, std::string>>;

// Returned by the function `fail`, so that tests can see how an error from a function is wrapped:
// "error calling fail: broken".
constexpr errors::Named ErrBroken{"broken"};

// A map type with a template method. `Remove` works on a copy, so calls can be chained and the
// data of the template stays as it was.
struct Labels : std::map<std::string, std::string> {
  Labels Remove(const std::vector<std::string>& names) const {
    Labels rest = *this;
    for (const std::string& name : names) {
      rest.erase(name);
    }
    return rest;
  }

  static FuncMap TemplateMethods() { return {{"Remove", &Labels::Remove}}; }
};
DESCRIBE_AS_WITH(Labels, FACETS(Methods), std::map<std::string, std::string>);

struct Event {
  std::string Status;

  bool Is(std::string_view status) const { return Status == status; }
  static FuncMap TemplateMethods() { return {{"Is", &Event::Is}}; }
};
DESCRIBE_WITH(Event, FACETS(Methods), FIELD(Status));

// The data behind `Outcome`, with one field per kind of value. `Event` is embedded, so templates
// reach `.Status` and `.Is` directly. `Cause` stays null, which prints as "<nil>", counts as false
// and ranges over nothing.
struct Alert : Event {
  Labels Tags;
  std::vector<int> Numbers{1, 2, 3, 4};
  std::map<int, bool> Ports{{9, true}, {10, false}};
  std::shared_ptr<Event> Cause;
  Time Start = Time::FromUnix(1704110400).UTC();
  Duration For = 90s;
  // Too large for a signed 64-bit integer, so comparing it with -1 shows whether signs are
  // respected: the two are not equal, and -1 is less.
  uint64_t Huge = UINT64_MAX;
  // The number is written 1.50 to check that printing keeps its last zero.
  json::Value Extra = MUST(json::Parse(R"({"n":1.50,"list":[{"a":"b"}],"none":null})"));
  json::Raw Model{R"({"id":7})"};
};
DESCRIBE(Alert, EMBEDDED(Event), FIELD(Tags), FIELD(Numbers), FIELD(Ports), FIELD(Cause), FIELD(Start), FIELD(For),
         FIELD(Huge), FIELD(Extra), FIELD(Model));

// A record around a list, so tests can nest records as well as lists.
struct Args {
  List All;
};
DESCRIBE(Args, FIELD(All));

// `adder` returns a function whose parameter is an `int8_t`, so `call (adder 1) 2` gives 3, while
// 300 doesn't fit and is an error.
FuncMap Functions() {
  return {
      {"join", [](std::string_view glue, const std::vector<std::string>& texts) { return text::Join(texts, glue); }},
      {"list", [](Arguments values) { return List(values.begin(), values.end()); }},
      {"args", [](Arguments values) { return Args{{values.begin(), values.end()}}; }},
      {"fail", []() -> Result<bool> { return ErrBroken; }},
      {"adder", [](int first) { return Value(Function([first](int8_t second) { return first + second; })); }},
  };
}

/// The output, followed by the error if there is one.
std::string Outcome(std::string_view text, const Options& options = {}) {
  Alert alert;
  alert.Status = "firing";
  alert.Tags.insert({{"team", "ops"}, {"env", "prod"}});

  Set set(options, Functions());
  std::string out;
  // The name "t" shows up in the expected messages, as in "template: t:1". After a failed parse
  // nothing is executed, so the result then starts with "!".
  Result<> outcome = set.Parse("t", text);
  if (outcome) {
    outcome = set.Execute({}, "t", Value::Of(alert), out);
  }
  return outcome ? out : text::Concat(out, "!", outcome.Err().Text());
}

void ExpectOutcomes(Cases cases, const Options& options = {}) {
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(Outcome(text, options), expected) << text;
  }
}

// `{{-2}}` is a number because a trim marker needs white space after the minus. A "}}" inside a
// comment or a quoted text doesn't end the action, and a character constant prints as its number,
// 97 for 'a'.
TEST(Templates, TextAndConstants) {
  ExpectOutcomes({
      {"a \n {{- 1 -}} \t\n b {{-2}} }}", "a1b -2 }}"},
      {"a {{/* }} */}} b {{- /* c */ -}} c", "a  bc"},
      {R"({{"a\n}}"}}{{`\n`}} {{'a'}} {{0x10}} {{1e6}} {{2.50}} {{true}})", "a\n}}\\n 97 16 1e+06 2.5 true"},
  });
  // With other delimiters, "{{x}}" is plain text.
  EXPECT_EQ(Outcome("{{x}}[[- .Status ]]", {.LeftDelimiter = "[[", .RightDelimiter = "]]"}), "{{x}}firing");
}

// Maps print in the order of their keys, and integer keys are compared as numbers: 9 comes before
// 10, though as text it would follow. Raw JSON such as `Model` can be selected from like a map.
TEST(Templates, SelectsAndPrintsValues) {
  ExpectOutcomes({
      {"{{.Status}} {{.Tags.team}} {{$.Tags}} {{.Numbers}} {{.Ports}}",
       "firing ops map[env:prod team:ops] [1 2 3 4] map[9:true 10:false]"},
      {"{{.Start}} {{.For}} {{.Cause}} {{.Huge}}", "2024-01-01 12:00:00 +0000 UTC 1m30s <nil> 18446744073709551615"},
      {"{{.Extra.n}} {{(index .Extra.list 0).a}} {{.Extra.none}} {{.Model.id}}", "1.50 b <no value> 7"},
      {R"({{.Is "firing"}} {{"x" | .Is}} {{(.Tags.Remove (list "env")).Remove (list)}})", "true false map[team:ops]"},
  });
}

// Layouts are matched piece by piece. "_2006" is an underscore and a year, not a padded day. In
// "100%" only the 1 is replaced, by month 3, and "Month" and "Janus" stay whole although they
// begin like "Mon" and "Jan". A zone without a name shows its offset for "MST".
TEST(Templates, TimesHaveMethods) {
  const Time time = MUST(Time::Parse(layouts::RFC3339Nano, "2024-03-05T21:08:09.5004+05:30"));
  const Cases cases = {
      {"2006-01-02 15:04:05", "2024-03-05 21:08:09"},
      {"Monday, January 2, 06 | Mon Jan _2 | _2006", "Tuesday, March 5, 24 | Tue Mar  5 | _2024"},
      {"02.01. 3:04PM 03pm 1/2 4:5", "05.03. 9:08PM 09pm 3/5 8:9"},
      {"05.000 05.999 05.000000000000 .9", "09.500 09.5 09.500400000000 .5"},
      {"MST -0700 -07:00 Z07:00", "+0530 +0530 +05:30 +05:30"},
      {"100% Month Janus %Y at 7", "300% Month Janus %Y at 7"},
  };
  Set set;
  MUST(set.Parse("format", "{{.time.Format .layout}}"));
  for (const auto& [layout, shown] : cases) {
    EXPECT_EQ(MUST(set.Render("format", Map{{"time", Value::Own(time)}, {"layout", layout}})), shown);
  }
  // 43200e9 nanoseconds are 12 hours, which takes noon to midnight, "12am". A floating-point
  // constant is accepted as a duration if it is whole, so 0.5 is refused. The 90 seconds of `For`
  // are 1.5 minutes or 0.025 hours.
  ExpectOutcomes({
      {R"({{.Start.Format "3PM"}} {{(.Start.Add 43200e9).Format "3pm .00 Z07:00"}})", "12PM 12am .00 Z"},
      {"{{.Start.Unix}} {{.Start.IsZero}} {{(.Start.Add -1).Before .Start}} {{.Start.After .Start}}",
       "1704110400 false true false"},
      {"{{with (.Start.Add .For).Sub .Start}}{{.}} {{.Seconds}} {{.Minutes}} {{printf `%.3f` .Hours}}{{end}}",
       "1m30s 90 1.5 0.025"},
      {"{{eq .Start.Local.Unix .Start.UTC.Unix}} {{.Start.UTC}}", "true 2024-01-01 12:00:00 +0000 UTC"},
      {"{{.Start.Add 0.5}}", R"(!template: t:1: executing "t": error calling Add: )"
                             "wrong type for value; expected Duration; got float64"},
  });
}

// A missing value can be selected from again, as in `.Extra.x.y`, and ranges over nothing. `index`
// gives the empty text for the absent label even where a selection gives "<no value>". With
// `MissingKey::Error` the first selection ends the execution, so only "[" is written.
TEST(Templates, MissingKeys) {
  const std::string text = "[{{.Tags.x}}|{{.Extra.x.y}}|{{index .Tags `x`}}{{range .Extra.x}}?{{end}}]";
  EXPECT_EQ(Outcome(text), "[<no value>|<no value>|]");
  EXPECT_EQ(Outcome(text + "{{eq .Extra.x ``}}", {.OnMissingKey = MissingKey::Zero}), "[||]true");
  EXPECT_EQ(Outcome(text, {.OnMissingKey = MissingKey::Error}),
            R"([!template: t:1: executing "t": map has no entry for key "x")");
}

// Scoping is the subtle part. The `else` of a `with` keeps the outer dot but still sees `$x`. A
// `break` in the `else` of an inner range leaves the outer one, so no "x" is written. `$a = 2`
// changes the outer variable while `$b := 3` hides it until `end`, which gives "321". Inside a
// called template, both dot and `$` are its argument.
TEST(Templates, ControlAndVariables) {
  ExpectOutcomes({
      {"{{if .Cause}}a{{else if 0}}b{{else if list}}c{{else if .Start}}d{{else}}e{{end}}", "d"},
      {"{{with .Tags}}{{.env}}{{$.Status}}{{end}} {{with $x := ``}}a{{else}}{{.Status}}{{$x}}{{end}}",
       "prodfiring firing"},
      {"{{range $k, $v := .Tags}}{{$k}}={{$v}}{{.}};{{end}}", "env=prodprod;team=opsops;"},
      {"{{range $n := .Numbers}}{{if eq . 2}}{{continue}}{{else if eq $n 4}}{{break}}{{end}}{{.}}{{end}}", "13"},
      {"{{range .Numbers}}{{range list}}{{else}}{{break}}{{end}}x{{end}}{{range .Cause}}{{else}}none{{end}}", "none"},
      {"{{$a := 1}}{{$b := 1}}{{if true}}{{$a = 2}}{{$b := 3}}{{$b}}{{end}}{{$a}}{{$b}}", "321"},
      {R"({{define "a"}}<{{.}}{{$}}>{{end}}{{template "a" 1}}{{block "b" .Tags}}{{.env}}{{end}}{{$.Status}})",
       "<11>prodfiring"},
  });
}

// `and` and `or` return the deciding argument and don't evaluate the rest, so `fail` is not
// called. `len` counts bytes, hence 2 for "é". `eq` compares its first argument with each of the
// others and needs one match. `urlquery` joins its arguments before escaping: "a b&" and 1 become
// "a+b%261".
TEST(Templates, BuiltInFunctions) {
  ExpectOutcomes({
      {"{{and 1 0 fail}} {{or `` 2 fail}} {{and 1 2}} {{3 | or 0}} {{not .Tags}}", "0 2 2 3 false"},
      {"{{len .Tags}} {{len `é`}} {{index .Ports 9}} {{index .Extra `list` 0 `a`}}", "2 2 true b"},
      {"{{slice .Numbers 1 3}} {{slice .Status 4}} {{slice .Extra.list 1}}", "[2 3] ng []"},
      {"{{print 1 2 `a` 3}}|{{println `a` 1}}", "1 2a3|a 1\n"},
      {R"({{printf "%5.1f%% %-3d|%q %v %s %d" 2 7 "a" .Numbers .Extra.n .For}})",
       R"(  2.0% 7  |"a" [1 2 3 4] 1.50 90000000000)"},
      {R"({{html "<a>"}} {{js "'\\"}} {{urlquery "a b&" 1}})", R"(&lt;a&gt; \u0027\\ a+b%261)"},
      {"{{eq 3 1 2 3}} {{ne `a` `b`}} {{lt -1 .Huge}} {{eq -1 .Huge}} {{ge .Extra.n 1}} {{le `b` `a`}} {{eq .Cause "
       "nil}}",
       "true true true false true false true"},
      {"{{list `a` `b` | join `, `}} {{call (adder 1) 2}}", "a, b 3"},
  });
}

// After an explicit index, counting goes on from there: `%[1]q %s` takes arguments 1 and 2. In
// "%[3]*.[2]*[1]f" the width is 6, the precision 2 and the value 12.0, giving " 12.00". A negative
// width from the arguments aligns to the left, whereas a negative precision is an error. Mistakes
// in a format are reported in the output and don't fail the call; unused arguments are listed as
// EXTRA, but not once indexes were used.
TEST(Templates, Printf) {
  ExpectOutcomes({
      {R"({{printf "%q %02d %q" (list "a" (list "b")) .Numbers .Tags}})",
       R"(["a" ["b"]] [01 02 03 04] map["env":"prod" "team":"ops"])"},
      {R"({{printf "%q %.1f %s" .Extra.list (args 1 .Extra.n) (list .For)}})", R"([map["a":"b"]] {[1.0 1.5]} [1m30s])"},
      {R"({{printf "%[2]s %[1]q %s %3[1]s" "a" "b" "unused"}})", R"(b "a" b   a)"},
      {R"({{printf "%.*f|%*d|%0*d|%*d|%.f" 2 1.234 3 7 3 7 -3 7 2.0}})", "1.23|  7|007|7  |2"},
      {R"({{printf "%[3]*.[2]*[1]f" 12.0 2 6}})", " 12.00"},
      {R"({{printf "%[3]d %[0]d %[d %d" 1}})", "%!d(BADINDEX) %!d(BADINDEX) %!d(BADINDEX) 1"},
      {R"({{printf "%*d %.*d %ä %d %" "a" 1 -1 2 3}})",
       "%!(BADWIDTH)1 %!(BADPREC)2 %!ä(int=3) %!d(MISSING) %!(NOVERB)"},
      {R"({{printf "%T" .Numbers "a" nil .Tags}})", "[]int32%!(EXTRA string=a, <nil>, Labels=map[env:prod team:ops])"},
  });
}

// Nothing precedes the "!" in these results, not even the text "a" before a bad action, because a
// failed parse is never executed. The 5000 parentheses check that nesting is bounded.
TEST(Templates, ParseErrors) {
  ExpectOutcomes({
      {"a\n{{nope}}", R"(!template: t:2: function "nope" not defined)"},
      {"{{if 1}}{{$x := 1}}{{end}}{{$x}}", R"(!template: t:1: undefined variable "$x")"},
      {"{{if 1}}", "!template: t:1: unexpected end of text in if"},
      {"{{end}}", R"(!template: t:1: unexpected "end" in the top level)"},
      {"{{if 1}}{{else}}{{else}}{{end}}", R"(!template: t:1: unexpected "else" in if)"},
      {"{{break}}", "!template: t:1: break outside range"},
      {"{{}}", "!template: t:1: missing value for command"},
      {"{{.a", "!template: t:1: unclosed action"},
      {"{{(1}}", "!template: t:1: unclosed left parenthesis"},
      {"{{1x}}", R"(!template: t:1: bad number syntax: "1x")"},
      {"{{1 | 2}}", R"(!template: t:1: only a function or a method can follow "|")"},
      {"{{" + std::string(5000, '(') + "}}", "!template: t:1: nested too deeply"},
  });
}

TEST(Templates, ExecutionErrorsKeepTheOutputSoFar) {
  const Cases cases = {
      {".Nope", "can't evaluate field Nope in type Alert"},
      {".Cause.Status", "can't evaluate field Status in type nil"},
      {".Status 1", "Status is not a method but has arguments"},
      {"fail", "error calling fail: broken"},
      {"len 1 2", "error calling len: wrong number of arguments: want 1, got 2"},
      {".Start.Format", "error calling Format: wrong number of arguments: want 1, got 0"},
      {"join `` .Numbers", "error calling join: wrong type for value; expected string; got int32"},
      {"call (adder 1) 300", "error calling call: wrong type for value; expected int8; got int64"},
      {"index .Numbers -1", "error calling index: index out of range: -1"},
      {"slice .Status 3 2", "error calling slice: slice indexes out of order"},
      {"lt 1 `a`", "error calling lt: cannot compare int64 with string"},
      {"printf `%999999999d` 1", "error calling printf: widths or precisions too large"},
      {"printf `%*d` -999999999 1", "error calling printf: widths or precisions too large"},
      {"range 3}}{{end", "range can't iterate over int64"},
      {"template `x`", R"(no template "x" is defined)"},
  };
  // The action is placed between delimiters on the second line, so messages say "t:2", and "range
  // 3}}{{end" becomes a complete loop. The text before it must be kept and "never" must not
  // appear.
  for (const auto& [action, message] : cases) {
    EXPECT_EQ(Outcome("so far\n{{" + action + "}}never"), "so far\n!template: t:2: executing \"t\": " + message);
  }
}

TEST(Templates, ExecutionIsBounded) {
  const Options small{.MaxOutput = 1000, .MaxWork = 10'000};
  // Twenty nested ranges over four numbers make 4^20 rounds, about 10^12, so these cases finish
  // only if a limit stops them.
  const auto repeated = [](std::string_view body) {
    return text::Concat(text::Repeat("{{range $.Numbers}}", 20), body, text::Repeat("{{end}}", 20));
  };
  EXPECT_TRUE(Outcome(R"({{template "t" .}})").ends_with("nested deeper than 300 levels"));
  EXPECT_TRUE(Outcome(repeated(""), small).ends_with("too much work"));
  // At three bytes a round, the 334th "abc" would pass 1000 bytes, long before the loops end.
  EXPECT_TRUE(Outcome(repeated("abc"), small).ends_with("output is longer than 1000 bytes"));
  // The text doubles each round and would have 16384 bytes after 14 of them, so a few rounds are
  // enough to use up the budget without any output.
  EXPECT_TRUE(Outcome("{{$x := `a`}}" + repeated("{{$x = print $x $x}}"), small).ends_with("too much work"));
  // A shared list is cheap to hand on, but not to print.
  Set set({.MaxWork = 1000});
  // The text has 4000 bytes and the budget is 1000; a precision of 1 must not make it cheap.
  MUST(set.Parse("t", R"({{printf "%.1v%.1v%.1v%.1v" . . . .}})"));
  EXPECT_TRUE(set.Render("t", List{std::string(4000, 'x')}).Err().Text().ends_with("too much work"));
}

TEST(Templates, ValuesAreBoundedInDepth) {
  // Applies `step` to `$a` 4^`ranges` times, then gives the length of `$a` as printed, so the
  // result shows how deep the value has become.
  const auto afterRounds = [](size_t ranges, std::string_view step) {
    return Outcome(text::Concat("{{$a := list 0}}", text::Repeat("{{range $.Numbers}}", ranges), "{{$a = ", step, "}}",
                                text::Repeat("{{end}}", ranges), "{{len (print $a)}}"));
  };
  // 4^4 are 256 rounds, each adding a pair of brackets to the three characters of "[0]": 3 + 2 *
  // 256 = 515.
  EXPECT_EQ(afterRounds(4, "list $a"), "515");
  // A part keeps its whole alive.
  for (const std::string_view step : {"list $a", "args $a", "(args $a).All", "slice (list $a) 0"}) {
    // Five ranges make 1024 rounds, just over the limit of 1000 levels.
    EXPECT_TRUE(afterRounds(5, step).ends_with("value nested deeper than 1000 levels")) << step;
  }
  // These steps add no level: the value is still "[0]" after 1024 rounds.
  for (const std::string_view step : {"slice $a 0", "index (list $a) 0"}) {
    EXPECT_EQ(afterRounds(5, step), "3") << step;
  }

  const Value circle = Map{};
  (*circle.EditableMap())["a"] = circle;
  // A map that contains itself must not print forever. Printing stops at 1000 levels, and the
  // brackets opened so far are not closed.
  EXPECT_EQ(circle.String(), text::Repeat("map[a:", 1000) + "...");
  // Emptied so that the map no longer holds itself.
  circle.EditableMap()->clear();
}

TEST(Templates, PrintingIsChargedAsItGoes) {
  // Four to the power of 64 texts.
  const std::string huge = text::Concat("{{$a := printf `%999d` 0}}", text::Repeat("{{$a = args $a $a $a $a}}", 64));
  for (const Output output : {Output::Text, Output::Html}) {
    const Options options{.Produces = output, .MaxWork = 100'000};
    // Building the value has to fit the budget, since it takes just 64 small steps. Otherwise the
    // failures below would say nothing about printing.
    EXPECT_EQ(Outcome(huge, options), "");
    for (const char* use : {"{{$a}}", "<script>{{$a}}", "{{print $a}}", "{{println $a}}", "{{printf `%.0s` $a}}",
                            "{{printf `` $a}}", "{{html $a}}", "{{js $a}}", "{{urlquery $a}}"}) {
      // This includes `%.0s`, which shows nothing of a text, and an empty format, which still
      // prints the argument as unused.
      EXPECT_TRUE(Outcome(huge + use, options).ends_with("too much work")) << use;
    }
  }
}

// Each of these writes next to nothing, and is cheap but for one thing that is large.
TEST(Templates, AllWorkIsCharged) {
  // Long enough that handling it a hundred times would come to 4,000,000 bytes, against a budget
  // of 100,000.
  const std::string name(40'000, 'n');
  Labels many;
  for (int i = 0; i < 300; ++i) {
    // Indexing alone creates the entry, with an empty text.
    many[std::to_string(i)];
  }
  const std::vector<json::Raw> documents{{"[" + json::Quote(name) + "]"}};
  const Map data{{"rounds", List(100, 0)},
                 {"many", Value::Of(many)},
                 {"longKey", Map{{name, 1}}},
                 {"longLabel", Value::Own(Labels{{{"a", name}}})},
                 {"longText", List{name}},
                 {"texts", List(2000, "")},
                 {"documents", Value::Of(documents)},
                 {"time", Value::Own(Time())},
                 {"longNumber", json::Value::Array({json::Value::Number("0." + std::string(40'000, '1'))})}};
  const std::string cases[] = {
      "{{range $.many}}{{break}}{{end}}",
      "{{range $.longKey}}{{end}}",
      "{{template `" + name + "`}}",
      "{{$.many." + name + "}}",
      "{{$" + name + " := 1}}" + text::Repeat("{{$" + name + " = 2}}", 5),
      "{{$.longText}}",
      "{{index $.longText 0 0}}",
      "{{if slice $.longText 0}}{{end}}",
      "{{if $.longLabel.Remove (list)}}{{end}}",
      "{{if list" + text::Repeat(" 1", 200) + "}}{{end}}",
      "{{join `` $.texts}}",
      "{{printf `%.9999g%.9999[1]g` 1}}",
      "{{range $.documents}}{{end}}",
      "{{range $.longNumber}}{{end}}",
      "{{`" + std::string(1500, '<') + "`}}",
      "{{if html `" + std::string(700, '<') + "`}}{{end}}",
      "{{if $.time.Format `" + std::string(1500, '-') + "`}}{{end}}",
  };
  for (const std::string& body : cases) {
    Set set({.Produces = Output::Html, .MaxWork = 100'000}, Functions());
    // `t` calls `once` for each of the 100 elements of `rounds` and hands on the whole data as
    // `$`. The open style element puts the calls where values are escaped for style. The empty
    // template with the long name is there for the case that calls it.
    MUST(set.Parse("t", text::Concat("{{define `", name, "`}}{{end}}{{define `once`}}", body, "{{end}}",
                                     "<style>{{range .rounds}}{{template `once` $}}{{end}}")));
    // One run must fit the budget and a hundred must not. A step that went uncharged would let the
    // second check fail. Only the start of the body is shown, as some contain the long name.
    EXPECT_TRUE(set.Render("once", data).Ok()) << body.substr(0, 40);
    EXPECT_TRUE(set.Render("t", data).Is(ErrTooMuchWork)) << body.substr(0, 40);
  }
}

TEST(Templates, AnExecutionEndsWithItsContext) {
  const CancelScope scope = Context().WithCancel();
  // Cancels in the middle of the execution and writes nothing itself.
  const auto leave = [&scope] {
    scope.Cancel();
    return "";
  };
  Set set({}, {{"leave", leave}});
  // After the cancellation come 5^20 rounds of empty loops, so the execution must notice the end
  // of its context inside them.
  MUST(set.Parse("t", text::Concat("so far{{leave}}", text::Repeat("{{range $}}", 20), text::Repeat("{{end}}", 20))));
  std::string out;
  EXPECT_TRUE(set.Execute(scope, "t", List(5, 0), out).Is(ErrCanceled));
  EXPECT_EQ(out, "so far");
}

TEST(Templates, TheSizeOfTheDataIsNoWork) {
  Set set({.MaxWork = 1000});
  // With a budget of 1000, a list of 10,000 elements can be sliced, indexed and measured, because
  // none of these is charged by its length. The output is ten sevens followed by 10000.
  MUST(set.Parse("t", "{{range slice .all 0 10}}{{index $.all 9999}}{{end}}{{len .all}}"));
  EXPECT_EQ(set.Render("t", Map{{"all", List(10'000, 7)}}).Or("failed"), "777777777710000");
}

TEST(Templates, ClonesAreIndependentAndBlankDefinitionsReplaceNothing) {
  Set original;
  MUST(original.Parse("base", R"({{define "a"}}A{{end}}{{define "b"}}B{{end}}{{template "a"}}{{template "b"}})"));
  Set clone = original;
  // Replaces a built-in function in the clone only.
  clone.AddFunctions({{"len", [] { return "mine"; }}});
  MUST(clone.Parse("more", R"({{define "a"}} {{end}}{{define "b"}}{{len}}{{end}})"));
  EXPECT_FALSE(clone.Parse("broken", R"({{define "a"}}lost{{end}}{{)"));

  // "A" survives both the blank definition and the failed parse. "mine" shows that `base`, parsed
  // before the copy was made, calls the clone's new `b`.
  EXPECT_EQ(MUST(clone.Render("base", {})), "Amine");
  EXPECT_EQ(MUST(original.Render("base", {})), "AB");
  EXPECT_FALSE(original.Has("more"));
}

TEST(Templates, AFunctionCanStoreIntoAMap) {
  const auto subject = [](const Value& map, std::string_view text) {
    (*map.EditableMap())["value"] = text;
    return "";
  };
  Set set({}, {{"Subject", subject}});
  MUST(set.Parse("mail", R"({{Subject .Subject "Hello"}})"));
  const Value holder = Map{};
  MUST(set.Render("mail", Map{{"Subject", holder}}));
  // The change is visible through `holder` because copies of a `Value` share one map.
  EXPECT_EQ(holder.String(), "map[value:Hello]");
}

}  // namespace
}  // namespace lumeris::tmpl
