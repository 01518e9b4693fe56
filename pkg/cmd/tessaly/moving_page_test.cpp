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
using testkit::Answered;

class MovingPageTest : public testing::Test, public testkit::Installation {};

TEST_F(MovingPageTest, RulesFireAsInPrometheus) {
  const testkit::TempFolder theirs;
  const std::string settings = theirs.Write("prometheus.yml", R"(
global:
  evaluation_interval: 15s
  external_labels: {site: lisbon, monitor: north}
rule_files: [rules/*.yml, rules/disks.yml]
)");
  theirs.Write("rules/empty.yml", "# Later\n");
  theirs.Write("rules/disks.yml", R"(
groups:
- name: disks
  rules:
  - record: disks:sum
    expr: sum(disks)
  - alert: $HOME is "full"
    expr: label_replace(vector(95.5), "site", "porto", "", "") > 80
    labels: &common {team: 010, severity: '{{ if gt $value 90.0 }}high{{ end }}', owner: '{{ $labels.owner }}'}
    annotations: {summary: '{{ $labels.site }} has {{ $value }}, or {{ humanize .Value }}, of $HOME'}
  - alert: $HOME is "full"
    expr: vector(0)
    for: 1h30m
    labels: {<<: *common, team: yes}
    annotations:
- name: weekly
  interval: 1w
  rules:
  - alert: Never
    expr: vector(1) > 2
    for: 0
    labels:
)");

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
  ExpectAnswers(testkit::StepsOf(MUST(os::ReadFile("docs/moving.md"))), places);

  EXPECT_THAT(admin.Get("/api/ruler/zephrin/api/v1/rules"), Answered(200, R"({
      "disks": [{"name": "disks", "interval": "10s",
                 "rules": [{"for": "0s", "zephrin_alert": {"title": "$HOME is \"full\""}}]},
                {"name": "weekly", "interval": "1w", "rules": [{"for": "0s", "zephrin_alert": {"title": "Never"}}]}],
      "disks more": [{"name": "disks", "interval": "10s",
                      "rules": [{"for": "1h30m", "labels": {"team": "yes"}}]}]})"));
  EXPECT_SOON(admin.Get("/api/alertmanager/zephrin/api/v2/alerts?filter=owner=%22%22"), Answered(200, R"([{
      "labels": {"alertname": "$HOME is \"full\"", "team": "010", "severity": "high", "site": "porto", "monitor": "north"},
      "annotations": {"summary": "porto has 95.5, or 95.5, of $HOME"}}])"));
  Stop(*server);
}

TEST(MovingPage, TheCommandSaysWhatIsLeftOut) {
  const testkit::TempFolder theirs;
  theirs.Write("disks.yml", R"(
groups:
- name: g
  limit: 1
  rules:
  - {alert: A, expr: up, keep_firing_for: 5m, annotations: {summary: "{{ stripPort $labels.instance }}"}}
)");
  const auto convert = [&](std::string_view files) {
    const std::string settings = theirs.Write("prometheus.yml", text::Format("rule_files: [%s]", files));
    return testkit::Run({{"/usr/bin/python3", "docs/moving/convert.py", settings, "metrics"}});
  };
  const testkit::Outcome partly = convert("disks.yml");
  EXPECT_EQ(partly.Status, 0);
  EXPECT_THAT(partly.Output, AllOf(HasSubstr("disks.yml: g: limit is left out\n"),
                                   HasSubstr("disks.yml: A: keep_firing_for is left out\n"),
                                   HasSubstr("disks.yml: A: stripPort doesn't work in summary\n")));
  const testkit::Outcome nothing = convert("rules/*.yml");
  EXPECT_EQ(nothing.Status, 1);
  EXPECT_THAT(nothing.Output, HasSubstr("rules/*.yml finds no file\n"));
}

}  // namespace
}  // namespace lumeris::tessaly
