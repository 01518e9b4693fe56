// Compares two versions of a dashboard in which every panel has changed, over HTTP. For 2,000 panels of 1 KB each view
// takes at most 150 times as long as for 20, and adds at most 200 MiB to the process.

#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdio>

#include "base/http/transport.h"
#include "base/os/memory.h"
#include "bench/lib/process.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"

namespace lumeris {
namespace {

std::string MakeDashboard(int panels, std::string_view unit) {
  constexpr size_t panelSize = 1000;
  std::string list;
  for (int id = 0; id < panels; ++id) {
    std::string panel = text::Format(
        R"x({"id":%d,"type":"timeseries","title":"Pool %d usage","gridPos":{"h":8,"w":12,"x":%d,"y":%d},)x"
        R"x("fieldConfig":{"defaults":{"unit":"%s","min":0,"custom":{"lineWidth":1,"fillOpacity":10}}},"targets":[)x",
        id, id, id % 2 * 12, id / 2 * 8, unit);
    for (char query = 'A'; panel.size() < panelSize; ++query) {
      panel += text::Format(
          R"x({"expr":"sum(rate(pool_bytes_total{pool=\"%d\"}[5m])) by (instance)","refId":"%s","step":%d},)x", id,
          std::string(1, query), 10 + id % 50);
    }
    panel.pop_back();
    list += panel + "]},";
  }
  list.pop_back();
  return text::Format(R"({"dashboard":{"uid":"d%d","title":"With %d panels","panels":[%s]},"overwrite":true})", panels,
                      panels, list);
}

testkit::Answer Expect(testkit::Answer answer) {
  if (answer.Status != http::StatusOK) {
    errors::Fail("%d: %s", answer.Status, answer.Body);
  }
  return answer;
}

/// The body of a request that compares the two versions of a new dashboard.
std::string NewComparison(testkit::Caller& editor, int panels, std::string_view view) {
  Expect(editor.Post("/api/dashboards/db", MakeDashboard(panels, "bytes")));
  const json::Value saved = Expect(editor.Post("/api/dashboards/db", MakeDashboard(panels, "bits"))).Json();
  const int64_t id = saved["id"].AsInt64().value();
  const int64_t version = saved["version"].AsInt64().value();
  return text::Format(
      R"({"base":{"dashboardId":%d,"version":%d},"new":{"dashboardId":%d,"version":%d},"diffType":"%s"})", id,
      version - 1, id, version, view);
}

/// Keeps nothing of the answer, so that only the server's work and memory count.
void Compare(const testkit::Caller& editor, const std::string& url, const std::string& comparison) {
  static const http::Client client{.Transport = http::NewTransport({})};
  http::Request request = MUST(http::NewRequest({}, "POST", url, comparison));
  request.Header.Set("Content-Type", "application/json");
  for (const auto& [name, value] : editor.Cookies) {
    http::AddCookie(request.Header, name, value);
  }
  const http::Response response = MUST(client.Do(std::move(request)));
  if (response.StatusCode != http::StatusOK) {
    errors::Fail("the comparison was answered with %d", response.StatusCode);
  }
  std::array<char, 65536> part;
  while (MUST(response.Body->Read(part)) > 0) {
  }
}

void Measure(std::string_view view) {
  testkit::Console console({.RealTime = true});
  log::SetOutputs({});
  testkit::Caller editor = console.As(console.NewUser("edna", "Editor"));
  const std::string few = NewComparison(editor, 20, view);
  const std::string many = NewComparison(editor, 2000, view);
  const std::string url = text::Format("http://%s/api/dashboards/calculate-diff", console.Address());
  const double withFew = BestMilliseconds(50, [&] { Compare(editor, url, few); });
  PeakOfMemory();
  const double before = PeakOfMemory();
  const double withMany = BestMilliseconds(10, [&] { Compare(editor, url, many); });
  std::printf(
      "View %s: 2,000 panels %.0f ms, 20 panels %.2f ms, ratio %.0f (at most 150); %.0f MiB more (at most 200)\n",
      std::string(view).c_str(), withMany, withFew, withMany / withFew, PeakOfMemory() - before);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  for (const char* view : {"delta", "json", "basic"}) {
    // In a process of its own, since what one view has freed the next would take without a trace.
    const pid_t child = fork();
    if (child == 0) {
      lumeris::Measure(view);
      return 0;
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (status != 0) {
      return 1;
    }
  }
}
