#include "pkg/services/ngalert/state/stateimpl/template.h"

#include <limits>

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/services/ngalert/eval/eval.h"

namespace lumeris::ngalert::state {
namespace {

class TemplateTest : public testing::Test {
 protected:
  Result<std::string> Expand(std::string_view text) const { return Template(functions, "Load", text).Expand({}, data); }

  const tmpl::Set functions = NewTemplateSet(MUST(url::Parse("http://example.org/console/")));
  const TemplateData data = NewTemplateData(
      {{"instance", "a:9100"}},
      {.EvaluationString = "[ var='B' ]",
       .Values = {
           {"B", {"B", {{"host", "a"}}, 12.5}}, {"big", {"big", {}, 1e21}}, {"none", {"none", {}, std::nullopt}}}});
};

TEST_F(TemplateTest, ShowsWhatTheEvaluationSaw) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {" \n plain { text }} ", "plain { text }} "},
      {"  {{ $labels.instance }} is down", "a:9100 is down"},
      {"{{ $labels.missing }}", "<no value>"},
      {"{{ $values.B }} {{ $values.B.Value }} {{ $values.B.Labels.host }}", "12.5 12.5 a"},
      {"{{ $values.big }} {{ $values.none }}", "1000000000000000000000 NaN"},
      {"{{ $value }} {{ .Value }}", "[ var='B' ] [ var='B' ]"},
      {"{{ if gt $values.B.Value 10.0 }}high{{ end }}", "high"},
      {"{{ strvalue $values.B }}", ""},

      {R"({{ graphLink "{\"datasource\": \"prom\", \"expr\": \"up == 0\"}" }})",
       R"(/explore?left=["now-1h","now","prom",{"datasource":"prom","expr":"up+%3D%3D+0","instant":false,"range":true}])"},
      {R"({{ tableLink "{\"expr\": \"\\\"\"}" }})",
       R"(/explore?left=["now-1h","now","",{"datasource":"","expr":"%22","instant":true,"range":false}])"},
      {R"({{ graphLink "up" }})", ""},
      {"{{ externalURL }} {{ pathPrefix }}", "http://example.org/console/ /console/"},

      {R"({{ len (query "up") }} {{ len (sortByLabel "a" (query "up")) }})", "0 0"},
      {R"({{ (args 1 "b").arg1 }})", "b"},
      {R"({{ reReplaceAll "(.*):.*" "$1" $labels.instance | toUpper }} {{ title "ab" }} {{ match "^a" "ab" }})",
       "A Ab true"},
      {R"({{ safeHtml "<b>" }} {{ toLower "A" }})", "<b> a"},
  };
  for (const auto& [text, expanded] : cases) {
    EXPECT_EQ(Expand(text).Or("(failed)"), expanded) << text << ": " << testkit::ErrorText(Expand(text));
  }
}

TEST_F(TemplateTest, MakesNumbersReadable) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"humanize 0.0", "0"},
      {"humanize 1234567.0", "1.235M"},
      {"humanize -0.0123", "-12.3m"},
      {R"(humanize "1e30")", "1e+06Y"},
      {R"(humanize "NaN")", "NaN"},
      {"humanize1024 1048576", "1Mi"},
      {"humanize1024 0.5", "0.5"},
      {"humanizeDuration 0", "0s"},
      {"humanizeDuration 0.0015", "1.5ms"},
      {"humanizeDuration 59.5", "59.5s"},
      {"humanizeDuration -3661.5", "-1h 1m 1s"},
      {"humanizeDuration 86400", "1d 0h 0m 0s"},
      {R"(humanizeDuration "+Inf")", "+Infs"},
      {"humanizePercentage 0.12345", "12.35%"},
      {"humanizeTimestamp 1435065584.128", "2015-06-23 13:19:44.128 +0000 UTC"},
      {"humanizeTimestamp 1e300", "1e+300"},
  };
  for (const auto& [call, readable] : cases) {
    const std::string text = text::Concat("{{ ", call, " }}");
    EXPECT_EQ(Expand(text).Or("(failed)"), readable) << call << ": " << testkit::ErrorText(Expand(text));
  }
}

TEST_F(TemplateTest, SaysWhatIsWrong) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"{{ $labels.x", "error parsing template __alert_Load: "},
      {R"({{ first (query "up") }})", "error executing template __alert_Load: "},
      {"{{ humanize $values.B }}", "error executing template __alert_Load: "},
  };
  for (const auto& [text, error] : cases) {
    EXPECT_FAILS(Expand(text), testing::StartsWith(std::string(error)));
  }
  EXPECT_FAILS(Expand(R"({{ first (query "up") }})"), testing::HasSubstr("first() called on vector with no elements"));
}

TEST_F(TemplateTest, NothingTakesForeverOrAllMemory) {
  std::string doubling = R"({{ define "0" }}{{ end }})";
  for (int i = 1; i <= 40; ++i) {
    doubling += text::Format(R"({{ define "%d" }}{{ template "%d" }}{{ template "%d" }}{{ end }})", i, i - 1, i - 1);
  }
  EXPECT_FAILS(Expand(doubling + R"({{ template "40" }})"), tmpl::ErrTooMuchWork);
  EXPECT_FAILS(Expand(R"({{ $x := printf "%9999d" 1 }})" + text::Repeat("{{ $x }}", 110)),
               testing::HasSubstr("output is longer than"));

  const std::string zeros =
      R"({{ $some := printf "%09999d" 0 }}{{ $zeros := print)" + text::Repeat(" $some", 10) + " }}";
  std::string large;
  std::string wide;
  for (int i = 0; i < 10; ++i) {
    large += text::Format(R"({{ match "\\pL{50}%d" "" }})", i);
    wide += text::Format(R"({{ match "[%s%d]" "" }})", text::Repeat(R"(\\pL)", 200), i);
  }
  for (const std::string& search :
       {large, wide, std::string(R"({{ match "(\\pL{100}x){10}" "" }})"),
        zeros + R"({{ match "(0?){1000}0{1000}" $zeros }})", zeros + R"({{ reReplaceAll "0(.*1)?" "" $zeros }})",
        zeros + R"({{ reReplaceAll ")" + text::Repeat("(0)?", 100) + R"(" "" $zeros }})"}) {
    EXPECT_FAILS(Expand(search), tmpl::ErrTooMuchWork) << search;
  }
  // Compiled once, a pattern may be used often.
  EXPECT_EQ(MUST(Expand(text::Repeat(R"({{ match "\\pL{20}" "" }})", 100))), text::Repeat("false", 100));
}

}  // namespace
}  // namespace lumeris::ngalert::state
