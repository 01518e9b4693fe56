// Runs the commands of docs/moving.md as a reader would, and has the console evaluate the rules that they bring.

#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/text/format.h"
#include "pkg/server/testkit/caller.h"
#include "pkg/server/testkit/installation.h"
#include "pkg/server/testkit/page.h"
#include "pkg/tsdb/prometheus/testkit/prometheus_server.h"

namespace lumeris::tessaly {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testkit::Answered;

class MovingPageTest : public testing::Test, public testkit::Installation {};

TEST_F(MovingPageTest, RulesFireAsInPrometheus) {
  const testkit::TempFolder theirs;
  const std::string settings = theirs.Write("prometheus.yml", text::Format(R"(
global:
  evaluation_interval: 15s
  external_labels: {site: lisbon, monitor: north}
rule_files: ['rules/[^_]*.yml', %s/rules/disks.yml]
)",
                                                                           theirs.Path()));
  theirs.Write("rules/empty.yml", "# Later\n");
  theirs.Write("rules/_off.yml", "{{ Not for Prometheus }}");
  // The console takes "disks-more" and "disks more" for one folder.
  theirs.Write("rules/disks-more.yml",
               R"({groups: [{name: a, rules: [{alert: $HOME is "Full", expr: vector(1) > 2, for: }]}]})");
  constexpr std::string_view Disks = R"(
groups:
- name: disks
  rules:
  - record: disks:sum
    expr: sum(disks)
  - alert: $HOME is "full"
    expr: label_replace(label_replace(vector(95.5), "site", "porto", "", ""), "__name__", "used", "", "") > 80
    labels: &common {team: 010, severity: '{{ if gt $value 90.0 }}high{{ end }}', owner: '{{ $labels.owner }}'}
    annotations:
      summary: '{{ with .Labels.site }}{{ $.Labels.site }} has {{ $.Value }}{{ end }}, or {{ humanize .Value }},
        of $labels.site'
  - alert: $HOME is "full"
    expr: vector(0)
    for: 1h30m
    labels: {<<: *common, team: yes}
    annotations: null
- name: weekly
  interval: 1w
  rules:
  - alert: Never
    expr: vector(1) > 2
    for: 0
    labels:
)";
  theirs.Write("rules/disks.yml", Disks);

  const auto server = Start(Server());
  testkit::Caller admin = testkit::Caller("http://" + address).WithBasicAuth("admin", "admin");
  const prometheus::testkit::PrometheusServer prometheus({});
  EXPECT_THAT(admin.Post("/api/datasources", text::Format(R"({"uid":"metrics","name":"Metrics","type":"prometheus",
                                                              "access":"proxy","url":"%s"})",
                                                          prometheus.URL())),
              Answered(200));
  testkit::Places places;
  places.Add("docs/moving/convert.py", MUST(os::AbsolutePath("docs/moving/convert.py")));
  places.Add("/etc/prometheus/prometheus.yml", settings);
  places.Add("conf/provisioning", home / "conf/provisioning");
  places.Add("localhost:3000", address);
  places.Add("admin:PASSWORD", "admin:admin");
  MUST(os::MakeDirectories(home / "conf/provisioning/alerting"));
  const std::vector<testkit::Step> steps = testkit::StepsOf(MUST(os::ReadFile("docs/moving.md")));
  ExpectAnswers(steps, places);

  EXPECT_THAT(admin.Get("/api/ruler/zephrin/api/v1/rules"), Answered(200, R"({
      "disks": [{"name": "disks", "interval": "10s",
                 "rules": [{"for": "0s", "zephrin_alert": {"title": "$HOME is \"full\""}}]},
                {"name": "weekly", "interval": "1w", "rules": [{"for": "0s", "zephrin_alert": {"title": "Never"}}]}],
      "disks-more": [{"name": "a", "rules": [{"zephrin_alert": {"title": "$HOME is \"Full\""}}]}],
      "disks more more": [{"name": "disks", "interval": "10s",
                           "rules": [{"for": "1h30m", "labels": {"team": "yes"}}]}]})"));
  EXPECT_SOON(admin.Get("/api/alertmanager/zephrin/api/v2/alerts?filter=owner=%22%22&filter=__name__=%22%22"),
              Answered(200, R"([{
      "labels": {"alertname": "$HOME is \"full\"", "team": "010", "severity": "high", "site": "porto", "monitor": "north"},
      "annotations": {"summary": "porto has 95.5, or 95.5, of $labels.site"}}])"));

  // The console finds the rules again though their file has moved.
  theirs.Write("prometheus.yml", "rule_files: [moved/*.yml]");
  theirs.Write("moved/disks.yml", Disks);
  ExpectAnswers(steps, places);
  Stop(*server);
}

TEST(MovingPage, TheCommandSaysWhatIsLeftOut) {
  const testkit::TempFolder theirs;
  theirs.Write("disks.yml", R"(
groups:
- name: g
  limit: 1
  rules:
  - {alert: A, expr: up, keep_firing_for: 5m, annotations: {summary: "{{ stripPort $labels.query }}"}}
)");
  const auto convert = [&](std::string_view files) {
    const std::string settings = theirs.Write("prometheus.yml", text::Format("rule_files: [%s]", files));
    return testkit::Run({{"/usr/bin/python3", "docs/moving/convert.py", settings, "metrics"}});
  };
  const testkit::Outcome partly = convert("disks.yml");
  EXPECT_EQ(partly.Status, 0);
  EXPECT_THAT(
      partly.Output,
      AllOf(HasSubstr("disks.yml: g: limit is left out\n"), HasSubstr("disks.yml: A: keep_firing_for is left out\n"),
            HasSubstr("disks.yml: A: stripPort doesn't work in summary\n"), Not(HasSubstr("query doesn't"))));
  const testkit::Outcome nothing = convert("rules/*.yml");
  EXPECT_EQ(nothing.Status, 1);
  EXPECT_THAT(nothing.Output, HasSubstr("rules/*.yml finds no file\n"));
}

}  // namespace
}  // namespace lumeris::tessaly
