/*
 * Tests the default templates, the functions, the data and the handling of files by rendering
 * texts and comparing the whole result. Most tests share the data of Mixed, with one firing and
 * one resolved alert, and a template from Make, which has the defaults plus any files given.
 * Render goes through the text set and stops at an error, so tests of HTML escaping or of failures
 * call the template's methods themselves. Time is fixed, which keeps the expected texts stable.
 */
#include "alertmanager/template/template.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::alertmanager::templates {
namespace {

using testing::HasSubstr;
using testing::Not;

// Alerts made below start an hour earlier, at 11:00, and count as firing or resolved by comparing
// their end with this time.
const Time Now = MUST(Time::Parse(layouts::RFC3339, "2024-03-05T12:00:00Z"));

types::AlertPtr MakeAlert(types::LabelSet labels, types::LabelSet annotations, const Time& end = {}) {
  types::Alert alert;
  alert.Labels = std::move(labels);
  alert.Annotations = std::move(annotations);
  alert.StartsAt = Now - 1h;
  alert.EndsAt = end;
  alert.GeneratorURL = "http://rules/1";
  return std::make_shared<types::Alert>(std::move(alert));
}

Template Make(const std::vector<std::string>& patterns = {}) {
  Template made = MUST(Template::FromGlobs(patterns));
  // The links in the default templates start with this address, so it has to be set before
  // rendering.
  made.ExternalURL = MUST(url::Parse("http://console/alerting"));
  return made;
}

std::string Render(const Template& set, std::string_view text, const Data& data) {
  std::string out;
  MUST(set.ExecuteTextString({}, text, tmpl::Value::Of(data), out));
  return out;
}

std::string Call(std::string_view name) {
  // Gives `{{ template "name" . }}`. The dot hands on the data, without which the called template
  // would see none.
  return text::Format("{{ template %q . }}", name);
}

// The first alert ends at 13:00 and so fires at 12:00, while the second ends right at 12:00 and is
// resolved. They differ in "host", and only the first has "more", so neither of these is common to
// both. The "&" and the dot in the receiver and the "<b>" show how each output escapes.
Data Mixed() {
  return Make().Data("team & co.", {{"alertname", "Down"}, {"area", "eu"}},
                     {MakeAlert({{"alertname", "Down"}, {"area", "eu"}, {"job", "api"}, {"host", "a"}},
                                {{"summary", "It's down"}, {"more", "<b>"}}, Now + 1h),
                      MakeAlert({{"alertname", "Down"}, {"area", "eu"}, {"job", "api"}, {"host", "b"}},
                                {{"summary", "It's down"}}, Now)},
                     Now);
}

TEST(Template, MakesTheDataOfANotification) {
  EXPECT_EQ(
      MUST(json::Marshal(Mixed())),
      R"({"receiver":"team \u0026 co\\.","status":"firing","alerts":[{"status":"firing",)"
      R"("labels":{"alertname":"Down","area":"eu","host":"a","job":"api"},)"
      R"("annotations":{"more":"\u003cb\u003e","summary":"It's down"},"startsAt":"2024-03-05T11:00:00Z",)"
      R"("endsAt":"0001-01-01T00:00:00Z","generatorURL":"http://rules/1","fingerprint":"113b377972afe349"},)"
      R"({"status":"resolved","labels":{"alertname":"Down","area":"eu","host":"b","job":"api"},)"
      R"("annotations":{"summary":"It's down"},"startsAt":"2024-03-05T11:00:00Z","endsAt":"2024-03-05T12:00:00Z",)"
      R"("generatorURL":"http://rules/1","fingerprint":"50eae1454cfe4bfa"}],)"
      R"("groupLabels":{"alertname":"Down","area":"eu"},)"
      R"("commonLabels":{"alertname":"Down","area":"eu","job":"api"},)"
      R"("commonAnnotations":{"summary":"It's down"},"externalURL":"http://console/alerting"})");
  // Without alerts the lists and maps are empty rather than null, and the status is "resolved".
  EXPECT_EQ(MUST(json::Marshal(Make().Data("", {}, {}, Now))),
            R"({"receiver":"","status":"resolved","alerts":[],"groupLabels":{},"commonLabels":{},)"
            R"("commonAnnotations":{},"externalURL":"http://console/alerting"})");
}

TEST(Template, HasTextsForEveryService) {
  // One alert fires, "Down eu" are the values of the group labels, and "api" is the value of the
  // one common label that isn't among them.
  const std::string subject = "[FIRING:1] Down eu (api)";
  // The receiver's pattern as a query value: spaces turn into "+", "&" into "%26" and the
  // backslash into "%5C", while the dot stays.
  const std::string url = "http://console/alerting/#/alerts?receiver=team+%26+co%5C.";
  // Begins right after the parenthesis and ends with a line break, which the texts put together
  // below count on. The "<b>" stays as it is, since this is plain text.
  const std::string firing = R"(Labels:
 - alertname = Down
 - area = eu
 - host = a
 - job = api
Annotations:
 - more = <b>
 - summary = It's down
Source: http://rules/1
)";
  const std::string resolved = R"(Labels:
 - alertname = Down
 - area = eu
 - host = b
 - job = api
Annotations:
 - summary = It's down
Source: http://rules/1
)";
  // Some services get the two lists close together and others with blank lines around them. "It's
  // down" is the summary that both alerts share.
  const std::string close = "It's down\nAlerts Firing:\n" + firing + "\nAlerts Resolved:\n" + resolved;
  const std::string spaced = "\nAlerts Firing:\n" + firing + "\n\n\nAlerts Resolved:\n" + resolved + "\n\n";
  const std::vector<std::pair<std::string_view, std::string>> cases{
      {"__alertmanager", "Alertmanager"},
      {"__description", ""},
      {"slack.default.title", subject},
      {"slack.default.username", "Alertmanager"},
      {"slack.default.fallback", subject + " | " + url},
      {"slack.default.callbackid", ""},
      {"slack.default.pretext", ""},
      {"slack.default.titlelink", url},
      {"slack.default.iconemoji", ""},
      {"slack.default.iconurl", ""},
      {"slack.default.text", ""},
      {"slack.default.footer", ""},
      {"pagerduty.default.description", subject},
      {"pagerduty.default.client", "Alertmanager"},
      {"pagerduty.default.clientURL", url},
      {"opsgenie.default.message", subject},
      {"opsgenie.default.description", close},
      {"opsgenie.default.source", url},
      {"wechat.default.message", subject + "\n" + close + "\nAlertmanagerUrl:\n" + url},
      {"wechat.default.to_user", ""},
      {"wechat.default.to_party", ""},
      {"wechat.default.to_tag", ""},
      {"wechat.default.agent_id", ""},
      {"victorops.default.state_message", close},
      {"victorops.default.entity_display_name", subject},
      {"victorops.default.monitoring_tool", "Alertmanager"},
      {"pushover.default.title", subject},
      {"pushover.default.message", "It's down\n" + spaced},
      {"pushover.default.url", url},
      {"sns.default.subject", subject},
      {"sns.default.message", "It's down\n" + spaced},
      {"telegram.default.message", "\n" + spaced},
      {"email.default.subject", subject},
  };
  const Template set = Make();
  for (const auto& [name, text] : cases) {
    // Compares every space and line break, so a change to the white space of a default template
    // shows up here.
    EXPECT_EQ(Render(set, Call(name), Mixed()), text) << name;
  }
  // This template takes a list of alerts in place of the whole data, so it can't go through Call.
  EXPECT_EQ(Render(set, R"({{ template "pagerduty.default.instances" .Alerts.Firing }})", Mixed()), firing);

  const Data ended = set.Data("r", {{"alertname", "A"}}, {MakeAlert({{"alertname", "A"}}, {}, Now)}, Now);
  // Here the group label is the only common one, so no parentheses follow. The space after "A" is
  // part of the result, and no count is given for resolved alerts.
  EXPECT_EQ(Render(set, Call("__subject"), ended), "[RESOLVED] A ");
}

TEST(Template, HasAMailThatBrowsersUnderstand) {
  const Template set = Make();
  std::string mail;
  // Uses the HTML set, as Render would leave the "<b>" of the annotation unescaped and the parser
  // would take it for markup.
  ASSERT_OK(set.ExecuteHTMLString({}, Call("email.default.html"), tmpl::Value::Of(Mixed()), mail));
  // A strict parser finds no fault in it, and no markup in what came with the alerts.
  constexpr std::string_view Read = R"(
import html5lib, sys
mail = sys.stdin.read().partition(">")
page = html5lib.HTMLParser(strict=True, namespaceHTMLElements=False).parse("<!DOCTYPE html>" + mail[2])
print(page.find("head/title").text)
for cell in page.iter("td"):
    if cell.find(".//table") is None and "".join(cell.itertext()).strip():
        print(cell.get("class"), "|", " ".join("".join(cell.itertext()).split()))
print(*[link.get("href") for link in page.iter("a")])
)";
  // Needs Python with html5lib. The script swaps the mail's own document type for the plain one,
  // then prints the title, the cells that have text and no table inside, and the links. In strict
  // mode a parse error raises before the first print, so the output would no longer match. The
  // four links are the view of the alerts, the source of each alert and the footer.
  EXPECT_EQ(testkit::Run({.Arguments = {"/usr/bin/python3", "-c", std::string(Read)}, .Input = mail}).Output,
            R"([FIRING:1] Down eu (api)
alert alert-warning | 2 alerts for alertname=Down area=eu
content-block | View in Alertmanager
content-block | [1] Firing
content-block | Labels alertname = Down area = eu host = a job = api Annotations more = <b> summary = It's down Source
content-block | [1] Resolved
content-block | Labels alertname = Down area = eu host = b job = api Annotations summary = It's down Source
aligncenter content-block | Sent by Alertmanager
http://console/alerting/#/alerts?receiver=team+%26+co%5C. http://rules/1 http://rules/1 http://console/alerting
)");
  // The line stands in this mail with both kinds of alerts, and is missing from the one below with
  // a resolved alert only.
  EXPECT_THAT(mail, HasSubstr("<hr"));

  const Data ended = set.Data("r", {{"alertname", "A"}}, {MakeAlert({{"alertname", "A"}}, {}, Now)}, Now);
  // The text set will do here, since files are parsed into both sets and these checks don't depend
  // on escaping.
  const std::string green = Render(set, Call("email.default.html"), ended);
  EXPECT_THAT(green, HasSubstr("alert alert-good"));
  EXPECT_THAT(green, Not(HasSubstr("<hr")));
}

TEST(Template, OffersItsFunctions) {
  // The first two texts have no "{{" and come back unparsed. In the replacement, "$first1" asks
  // for a group "first1", which doesn't exist and gives nothing, whereas "${first}1" gives "a1".
  // "$$" stands for one dollar sign, and "$-" names no group and stays. As the "x" before the
  // match is kept, the result is "x|a1|b|$|$-". A match may lie anywhere unless the pattern is
  // anchored, so "own" is found in "Down" but "^own" isn't.
  const std::vector<std::pair<std::string_view, std::string_view>> cases{
      {"", ""},
      {" \n", " \n"},
      {R"({{ "hELLO wORLD" | title }} {{ toUpper "äß" }} {{ toLower "ÄB" }})", "Hello World Äß äb"},
      {R"({{ stringSlice "a" "b" | join ", " }})", "a, b"},
      {R"({{ match "^D.wn$" .GroupLabels.alertname }} {{ match "own" "Down" }} {{ match "^own" "Down" }})",
       "true true false"},
      {R"({{ reReplaceAll "(?P<first>a)(b)?" "$first1|${first}1|$2|$$|$-" "xab" }})", "x|a1|b|$|$-"},
      {R"({{ safeHtml "<b>" }})", "<b>"},
      {"{{ .CommonLabels.missing }}{{ .GroupLabels.SortedPairs.Names }}", "[alertname area]"},
      {R"({{ range (.CommonLabels.Remove (stringSlice "area")).SortedPairs }}{{ .Name }}={{ .Value }};{{ end }})",
       "alertname=Down;job=api;"},
      {"{{ (index .Alerts 1).EndsAt }} {{ (index .Alerts.Resolved 0).Fingerprint | len }}",
       "2024-03-05 12:00:00 +0000 UTC 16"},
  };
  const Template set = Make();
  for (const auto& [text, rendered] : cases) {
    EXPECT_EQ(Render(set, text, Mixed()), rendered) << text;
  }

  std::string out;
  ASSERT_OK(set.ExecuteHTMLString({}, R"({{ "<b>" }}{{ safeHtml "<b>" }})", tmpl::Value(), out));
  // The same text twice: the plain value is escaped, and the one marked by `safeHtml` passes
  // unchanged.
  EXPECT_EQ(out, "&lt;b&gt;<b>");
}

// Covers errors while running, while parsing, and from the budget. In the last case the inner call
// would put 100,000 bytes in place of each of 100,000 characters, which makes 10 billion bytes, so
// it has to be refused along the way.
TEST(Template, KeepsWhatWasRenderedBeforeAFailure) {
  const Template set = Make();
  const tmpl::Value data;
  std::string out;
  // The pattern "(" is compiled only when the call runs, by which time "before " has been written.
  EXPECT_FALSE(set.ExecuteTextString({}, R"(before {{ match "(" "x" }} after)", data, out).Ok());
  EXPECT_EQ(out, "before ");
  // Rendering appends, so the rest of the last case has to go first.
  out.clear();
  // An unknown function is already an error of parsing, so not even the text before it is written.
  EXPECT_FALSE(set.ExecuteTextString({}, "before {{ nothing }}", data, out).Ok());
  EXPECT_EQ(out, "");
  // The result would be far longer than the texts that it is made of.
  EXPECT_FAILS(
      set.ExecuteTextString(
          {}, R"({{ $long := printf "%100000d" 1 }}{{ reReplaceAll "" (reReplaceAll "." $long $long) $long }})", data,
          out),
      tmpl::ErrTooMuchWork);

  EXPECT_OK(set.ExecuteTextString({}, R"({{ define "own" }}x{{ end }}{{ template "own" }})", data, out));
  // The definition of "own" went into the copy of the set that the previous call used, so it is
  // unknown here.
  EXPECT_FALSE(set.ExecuteTextString({}, Call("own"), data, out).Ok());
}

TEST(Template, TakesFilesInPlaceOfItsDefaults) {
  const testkit::TempFolder folder;
  // Read as a pattern, "[prod]" would stand for a single character and the file would not match
  // its own name. It is found because an existing path is taken literally.
  const std::string odd = folder.Write("x [prod].tmpl", R"({{ define "__subject" }}odd{{ end }})");
  folder.Write("a/1.tmpl", R"({{ define "own" }}{{ template "__subject" . }}{{ end }})");
  folder.Write("a/2.tmpl", R"({{ define "own" }}second {{ template "__subject" . }}{{ end }})");
  // Both files in "a" define "own", and the second one wins. The folder "missing" doesn't exist,
  // which is no error.
  const Template set = Make({odd, folder / "a/*.tmpl", folder / "missing/*"});
  EXPECT_EQ(Render(set, Call("own"), Mixed()), "second odd");
  // The default mail subject calls "__subject", so replacing that one definition changes it too.
  EXPECT_EQ(Render(set, Call("email.default.subject"), Mixed()), "odd");
  // A new template still has the original subject, which shows that the files didn't alter the
  // shared defaults.
  EXPECT_EQ(Render(Make(), Call("email.default.subject"), Mixed()), "[FIRING:1] Down eu (api)");

  // A malformed pattern fails, unlike one that matches nothing, and so does a file that can't be
  // parsed.
  EXPECT_FALSE(Template::FromGlobs(std::vector<std::string>{"[x"}).Ok());
  EXPECT_FALSE(Template::FromGlobs(std::vector<std::string>{folder.Write("bad", "{{ nothing }}")}).Ok());
}

}  // namespace
}  // namespace lumeris::alertmanager::templates
