/*
 * Tests what valid templates are turned into and which errors the invalid ones give, then takes
 * one mute time interval through a series of changes.
 */
#include "base/testkit/expect.h"
#include "pkg/services/ngalert/definitions/provisioning.h"

namespace lumeris::ngalert::definitions {
namespace {

TEST(MessageTemplate, BecomesADefinition) {
  // The longest name that is accepted; the last case adds one character and is refused.
  const std::string longest(255, 'n');
  const struct {
    std::string Name;
    std::string_view Template;
    std::string Outcome;
  } cases[] = {
      {"slack", " Hello {{ .Status }}\nBye \n", "{{ define \"slack\" }}\n  Hello {{ .Status }}\n  Bye\n{{ end }}"},
      {"a", " {{define \"b\"}}c{{end}} ", "{{define \"b\"}}c{{end}}"},
      {"a", "{{- define \"b\" -}} c {{- end }}", "{{- define \"b\" -}} c {{- end }}"},
      {"say \"hi\"", "x", "{{ define \"say \\\"hi\\\"\" }}\n  x\n{{ end }}"},
      {longest, "x", "{{ define \"" + longest + "\" }}\n  x\n{{ end }}"},
      {"", "x", "template must have a name"},
      {"a", "", "template must have content"},
      {"a", "{{ nothing }}", "invalid template: template: a:1: function \"nothing\" not defined"},
      {"a/b", "x", "template file name 'a/b' is not valid"},
      {"..", "x", "template file name '..' is not valid"},
      {longest + "n", "x", "template file name '" + longest + "n' is not valid"},
  };
  for (const auto& [name, given, outcome] : cases) {
    MessageTemplate one{.Name = name, .Template = std::string(given)};
    const Result<> valid = one.Validate();
    // Outcome is the rewritten template where validation succeeds and the error text where it
    // fails.
    EXPECT_EQ(valid ? one.Template : testkit::ErrorText(valid), outcome);
  }
}

TEST(MuteTimeInterval, IsCheckedLikeOneThatIsRead) {
  MuteTimeInterval interval;
  EXPECT_FAILS(interval.Validate(), "missing name in mute time interval");
  interval.Name = "night";
  // Minutes count from midnight, so this is 01:00 to 02:00.
  interval.TimeIntervals.emplace_back().Times = {{.StartMinute = 60, .EndMinute = 120}};
  EXPECT_OK(interval.Validate());
  interval.TimeIntervals[0].Location.Name = "Mars/Olympus";
  EXPECT_FAILS(interval.Validate(), "unknown time zone Mars/Olympus");
  // The end, 30, now lies before the start, 60. The time zone is still wrong, but the error is
  // about the start time because the YAML round trip comes before the zones are loaded.
  interval.TimeIntervals[0].Times->at(0).EndMinute = 30;
  EXPECT_FAILS(interval.Validate(), testing::HasSubstr("start time"));
}

}  // namespace
}  // namespace lumeris::ngalert::definitions
