// Reads and writes a dashboard of 1 MiB with our document and with RapidJSON's. Ours also checks UTF-8, sorts keys and
// keeps the texts of numbers, and should take at most 1.2 times as long.

#include <cstdio>

#include "base/json/json.h"
#include "base/os/memory.h"
#include "bench/lib/rapidjson.h"
#include "bench/lib/timing.h"

namespace lumeris {
namespace {

// Generates one dashboard and sends it through parsing and writing with both libraries in turn. A
// first pass through each, outside the timing, checks that the output is as long as the input. The
// documents live only within the two Through functions, so each timed round includes freeing them.
constexpr size_t DashboardSize = size_t{1} << 20;
constexpr int Rounds = 100;

// Takes eight numbers, in the order in which MakeDashboard passes them. The line with the targets
// needs the delimiter x, because its text contains a closing bracket followed by a quote, which
// would end a plain raw string.
constexpr std::string_view PanelFormat =
    R"({"id":%d,"type":"timeseries","title":"Pool %d usage \"now\"","gridPos":{"h":8,"w":12,"x":%d,"y":%d},)"
    R"("datasource":{"type":"metrics","uid":"P%08x"},"fieldConfig":{"defaults":{"color":{"mode":"palette-classic"},)"
    R"("custom":{"axisLabel":"","barAlignment":0,"drawStyle":"line","fillOpacity":10,"lineWidth":1,"spanNulls":false},)"
    R"("mappings":[],"thresholds":{"mode":"absolute","steps":[{"color":"green","value":null},)"
    R"({"color":"red","value":%d.5}]},"unit":"bytes"},"overrides":[]},"options":{"legend":{"calcs":["mean","max"],)"
    R"("displayMode":"table","placement":"bottom"},"tooltip":{"mode":"multi","sort":"none"}},)"
    R"x("targets":[{"expr":"sum(rate(pool_bytes_total{pool=\"p%d\"}[5m])) by (instance)","interval":"",)x"
    R"("legendFormat":"{{instance}}","refId":"A","step":%d}]},)";

std::string MakeDashboard() {
  std::string dashboard = R"({"title":"Storage overview","uid":"abc","tags":["a","b"],"panels":[)";
  for (int id = 0; dashboard.size() < DashboardSize; ++id) {
    // Panels stand in two columns: id 3 gets x = 12 and y = 8.
    dashboard += text::Format(PanelFormat, id, id, id % 2 * 12, id / 2 * 8, id * 7919, id % 100, id, 10 + id % 50);
  }
  // Every panel ends in a comma, and the last one must go before the array closes.
  dashboard.pop_back();
  return dashboard + R"(],"time":{"from":"now-6h","to":"now"},"version":12})";
}

size_t ThroughOurs(const std::string& dashboard) {
  return MUST(json::Marshal(MUST(json::Parse(dashboard)))).size();
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  os::KeepFreedMemory();  // As the server does.
  const std::string dashboard = MakeDashboard();

  // Sizes can be compared because the text has no spaces between tokens, and sorting keys moves
  // them without changing the length.
  if (ThroughOurs(dashboard) != dashboard.size() || ThroughRapidJson(dashboard) != dashboard.size()) {
    errors::Fail("the dashboard has changed its size");
  }
  Timing ours, theirs;
  for (int round = 0; round < Rounds; ++round) {
    ours.Run([&] { ThroughOurs(dashboard); });
    theirs.Run([&] { ThroughRapidJson(dashboard); });
  }
  std::printf(
      "JSON, 1 MiB dashboard read, written and freed: ours %.2f ms, RapidJSON %.2f ms, ratio %.2f (at most 1.2)\n",
      ours.Best, theirs.Best, ours.Best / theirs.Best);
}
