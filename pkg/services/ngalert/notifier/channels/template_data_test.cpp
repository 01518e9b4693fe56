/*
 * Checks the data that is made of a group of alerts and the texts that are rendered from it. A
 * test fills a Notification with alerts and then asks it for a TmplText, whose Data is complete
 * from the start, so alerts added afterwards only show in the next TmplText. Texts go either
 * straight through the TmplText or through RenderRequired and RenderWithCount, which fall back on
 * the default title or add it. The TmplText refers to the templates of its Notification, which
 * therefore has to stay alive while texts are rendered.
 */
#include "pkg/services/ngalert/notifier/channels/template_data.h"

#include "alertmanager/notify/context_values.h"
#include "base/json/json.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"

namespace lumeris::ngalert::channels {
namespace {

using alertmanager::templates::Template;
using alertmanager::types::LabelSet;

// A group of the receiver "ops" with its own templates, clock and log. Add the alerts first, then
// call Text().
struct Notification {
  /// `own` are the templates of the organisation.
  explicit Notification(std::string_view own = "") {
    // The folder lives no longer than this constructor, so the templates have to be read
    // completely here.
    const testkit::TempFolder folder;
    // `own` follows the defaults in the same file, so a definition in it replaces the default of
    // the same name.
    set = MUST(Template::FromGlobs({{folder.Write("default.tmpl", text::Concat(DefaultTemplateText(), own))}}));
    set->ExternalURL = MUST(url::Parse("http://host/console/"));
  }

  // The sign of `endsIn` decides the state: with 1h the alert still fires, with -1s it is already
  // resolved.
  void Add(LabelSet labels, LabelSet annotations, Duration endsIn = 1h) {
    alertmanager::types::Alert alert;
    alert.Labels = std::move(labels);
    alert.Annotations = std::move(annotations);
    alert.StartsAt = clock.Now() - 1min;
    alert.EndsAt = clock.Now() + endsIn;
    alert.GeneratorURL = "http://host/rule?a=b";
    alerts.push_back(std::make_shared<alertmanager::types::Alert>(std::move(alert)));
  }

  // The group labels are the same whatever alerts were added. "__private__" is not filtered out of
  // them, which is why default titles end in "kept " below.
  TmplText Text() const {
    return {Context()
                .With(alertmanager::notify::ReceiverName, "ops")
                .With(alertmanager::notify::GroupLabels, {{"alertname", "High CPU"}, {"__private__", "kept"}}),
            *set, alerts, clock, log};
  }

  std::optional<Template> set;
  alertmanager::types::AlertSlice alerts;
  testkit::ManualClock clock;
  testkit::CapturedLog log;
};

TEST(TemplateData, IsWhatWebhooksReceive) {
  Notification notification;
  // "_a_" has to survive, as only names with two leading underscores are held back. The
  // annotations of that form come back as fields: "__value_string__" as valueString, the
  // dashboard, panel and organisation within the URLs.
  notification.Add({{"alertname", "High CPU"}, {"team", "a"}, {"__alert_rule_uid__", "r1"}, {"_a_", "1"}},
                   {{"summary", "Hot"},
                    {"__value_string__", "[ B=3 ]"},
                    {"__dashboardUid__", "abc"},
                    {"__panelId__", "4"},
                    {"__orgId__", "1"}});
  EXPECT_EQ(
      MUST(json::Marshal(notification.Text().Data)),
      R"({"receiver":"ops","status":"firing","alerts":[{"status":"firing","labels":{"_a_":"1","alertname":"High CPU",)"
      R"("team":"a"},"annotations":{"summary":"Hot"},"startsAt":"2024-01-02T03:03:05Z","endsAt":"0001-01-01T00:00:00Z",)"
      R"("generatorURL":"http://host/rule?a=b\u0026orgId=1","fingerprint":"0956d4bf5f6e020b",)"
      R"("silenceURL":"http://host/console/alerting/silence/new?alertmanager=zephrin\u0026matcher=_a_%3D1)"
      R"(\u0026matcher=alertname%3DHigh+CPU\u0026matcher=team%3Da",)"
      R"("dashboardURL":"http://host/console/d/abc?orgId=1",)"
      R"("panelURL":"http://host/console/d/abc?orgId=1\u0026viewPanel=4","valueString":"[ B=3 ]"}],)"
      R"("groupLabels":{"__private__":"kept","alertname":"High CPU"},)"
      R"("commonLabels":{"_a_":"1","alertname":"High CPU","team":"a"},"commonAnnotations":{"summary":"Hot"},)"
      R"("externalURL":"http://host/console/"})");
}

// The organisation only gets into the links of alerts with a dashboard: "__orgId__" alone changes
// nothing, but together with "__dashboardUid__" it is appended to the generator's URL too, where
// "?a=b" becomes "?a=b&orgId=7".
TEST(TemplateData, LinksDashboardAndPanelIfTheRuleHasThem) {
  const struct {
    LabelSet Annotations;
    std::string_view Dashboard, Panel, Generator;
  } cases[] = {
      {{{"__orgId__", "7"}}, "", "", "http://host/rule?a=b"},
      {{{"__dashboardUid__", "d"}}, "http://host/console/d/d", "", "http://host/rule?a=b"},
      {{{"__dashboardUid__", "d"}, {"__panelId__", "2"}},
       "http://host/console/d/d",
       "http://host/console/d/d?viewPanel=2",
       "http://host/rule?a=b"},
      {{{"__dashboardUid__", "d"}, {"__orgId__", "7"}},
       "http://host/console/d/d?orgId=7",
       "http://host/console/d/d?orgId=7",
       "http://host/rule?a=b&orgId=7"},
  };
  for (const auto& [annotations, dashboard, panel, generator] : cases) {
    Notification notification;
    notification.Add({{"alertname", "A"}}, annotations);
    // A copy, because the TmplText is a temporary and its list of alerts is gone after this
    // statement.
    const ExtendedAlert alert = *notification.Text().Data.Alerts.at(0);
    EXPECT_EQ(alert.DashboardURL, dashboard);
    EXPECT_EQ(alert.PanelURL, panel);
    EXPECT_EQ(alert.GeneratorURL, generator);
  }
}

// Goes through the fallbacks one by one: the text itself, then "default.title" as the organisation
// defined it, then the built-in title.
TEST(TmplText, RendersNoEmptyTextWhereAServiceRequiresOne) {
  Notification notification(R"({{ define "default.title" }}{{ .CommonLabels.host }}{{ end }})");
  notification.Add({{"alertname", "High CPU"}, {"host", "a"}}, {});
  TmplText render = notification.Text();
  EXPECT_EQ(RenderRequired(render, "Hot"), "Hot");
  // A blank and a label that does not exist count as empty, so the organisation's title steps in
  // and gives the host "a".
  EXPECT_EQ(RenderRequired(render, " {{ .CommonLabels.rack }}"), "a");
  // With hosts "a" and "b" there is no common host any more. The organisation's title is empty
  // too, and only the built-in one is left.
  notification.Add({{"alertname", "High CPU"}, {"host", "b"}}, {});
  TmplText renderBoth = notification.Text();
  EXPECT_THAT(RenderRequired(renderBoth, ""), testing::StartsWith("[FIRING:2] High CPU"));
}

// A text that breaks off may hide alerts, so the default title with their number has to follow it,
// unless the reader sees that number anyway.
TEST(TmplText, CountsTheAlertsBehindATextThatFails) {
  Notification notification;
  notification.Add({{"alertname", "High CPU"}, {"host", "a"}}, {{"room", "12"}});
  notification.Add({{"alertname", "High CPU"}, {"host", "b"}}, {});
  notification.Add({{"alertname", "High CPU"}, {"host", "c"}}, {{"room", "14"}});
  TmplText render = notification.Text();
  // Breaks off at the second alert: "a 12 " and "b " are written, then `slice` fails because there
  // is no room to take two characters from. Host "c" is never reached.
  constexpr std::string_view Rooms =
      "{{ range .Alerts }}{{ .Labels.host }} {{ slice .Annotations.room 0 2 }} {{ end }}";
  EXPECT_THAT(RenderRequired(render, Rooms), testing::StartsWith("a 12 b ... [FIRING:3] High CPU"));
  ASSERT_TRUE(render.Failure);
  const std::string failure(render.Failure->Text());

  // A failure of another text is none of this one, and stays the one that is reported.
  EXPECT_EQ(RenderWithCount(render, "{{ .CommonLabels.alertname }}"), "High CPU");
  // A text that is empty without failing stays empty, unlike with RenderRequired.
  EXPECT_EQ(RenderWithCount(render, ""), "");
  // Nothing was written before this failure, so the title stands alone, without the "... " that
  // marks a text as cut off.
  EXPECT_THAT(RenderWithCount(render, "{{ template `deleted` . }}"), testing::StartsWith("[FIRING:3] High CPU"));
  EXPECT_EQ(render.Failure->Text(), failure);

  // Title, text and expected result. The number is left out only where the title above already
  // shows it, and the blank at the end of the rendered title makes no difference to that. The last
  // text is empty but did not fail, so nothing is added.
  const std::string_view below[][3] = {
      {"Disk", Rooms, "a 12 b ... [FIRING:3] High CPU kept "},
      {"Disk", "{{ template `deleted` . }}", "[FIRING:3] High CPU kept "},
      {" ", "{{ template `deleted` . }}", "[FIRING:3] High CPU kept "},
      {"[FIRING:3] High CPU kept", Rooms, "a 12 b "},
      {"Disk", "{{ range .Alerts.Resolved }}{{ end }}", ""},
  };
  for (const auto& [title, text, expected] : below) {
    EXPECT_EQ(RenderWithCount(render, text, title), expected) << title;
  }
}

// The organisation's title "Disk" says nothing about the number of alerts, so what is added has to
// come from the built-in title.
TEST(TmplText, CountsTheAlertsBelowATitleThatWasDefinedAnew) {
  Notification notification(R"({{ define "default.title" }}Disk{{ end }})");
  notification.Add({{"alertname", "High CPU"}}, {});
  TmplText render = notification.Text();
  EXPECT_EQ(RenderWithCount(render, "{{ template `deleted` . }}", "Disk"), "[FIRING:1] High CPU kept ");
}

// Each text is rendered whatever happened to those before it, while Failure keeps naming the first
// one.
TEST(TmplText, KeepsTheFirstFailureAndGoesOn) {
  Notification notification;
  notification.Add({{"alertname", "A"}}, {});
  TmplText render = notification.Text();
  EXPECT_EQ(render("a{{ .Status }}{{ template \"missing\" . }}"), "afiring");
  // This one cannot even be parsed, so there is no beginning to return, and its error does not
  // replace that of "missing".
  EXPECT_EQ(render("text{{"), "");
  EXPECT_THAT(render.Failure->Text(), testing::HasSubstr("missing"));
  // `slice` counts bytes. "ë" has two, so the third byte is half a character, which is replaced to
  // keep the result valid UTF-8.
  EXPECT_EQ(render("{{ slice `Zoë` 0 3 }}"), "Zo\uFFFD");
  // Firing() returns another list, but with the same alerts, so the image is visible through it.
  // The unknown field after it fails without taking away what was written.
  render.Data.Alerts[0]->ImageURL = "http://image";
  EXPECT_EQ(render("{{ range .Alerts.Firing }}{{ .ImageURL }}{{ end }}{{ .Nothing }}"), "http://image");
}

// The second alert ended a second ago, has no annotations and no value, and so covers the other
// branch of each template.
TEST(DefaultTemplates, ListFiringAndResolvedAlerts) {
  Notification notification;
  notification.Add({{"alertname", "High CPU"}, {"team", "a"}}, {{"summary", "Hot"}, {"__value_string__", "[ B=3 ]"}});
  notification.Add({{"alertname", "High CPU"}, {"team", "a"}, {"zone", "b"}}, {}, -1s);
  TmplText render = notification.Text();
  EXPECT_EQ(render(R"({{ template "default.title" . }})"), "[FIRING:1, RESOLVED:1] High CPU kept ");
  EXPECT_EQ(render(R"({{ template "default.message" . }})"), R"(**Firing**

Value: [ B=3 ]
Labels:
 - alertname = High CPU
 - team = a
Annotations:
 - summary = Hot
Source: http://host/rule?a=b
Silence: http://host/console/alerting/silence/new?alertmanager=zephrin&matcher=alertname%3DHigh+CPU&matcher=team%3Da


**Resolved**

Value: [no value]
Labels:
 - alertname = High CPU
 - team = a
 - zone = b
Annotations:
Source: http://host/rule?a=b
Silence: http://host/console/alerting/silence/new?alertmanager=zephrin&matcher=alertname%3DHigh+CPU&matcher=team%3Da&matcher=zone%3Db
)");
  // Without the firing alert its whole section has to disappear, and without a silence URL its
  // line.
  render.Data.Alerts.erase(render.Data.Alerts.begin());
  render.Data.Alerts[0]->SilenceURL.clear();
  EXPECT_EQ(render(R"({{ template "teams.default.message" . }})"), R"(**Resolved**

Value: [no value]
Labels:
 - alertname = High CPU
 - team = a
 - zone = b

Annotations:

Source: [http://host/rule?a=b](http://host/rule?a=b)


)");
  // One check is enough for all three texts, since a failure stays until it is reset. It matters
  // because a failed text still returns its beginning.
  EXPECT_FALSE(render.Failure);
}

}  // namespace
}  // namespace lumeris::ngalert::channels
