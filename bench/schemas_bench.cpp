// Holds dashboards against their schema. One of 1 MiB with 200 panels should take at most 5 times as long as parsing it
// as JSON, and 100 times as many panels at most 120 times as long.
//
// Making the core models is a part of every start. It should take at most 3 ms, and leave at most 1 MiB behind.

#include <malloc.h>

#include <cstdio>

#include "base/json/json.h"
#include "base/os/memory.h"
#include "bench/lib/timing.h"
#include "corvane/library.h"
#include "pkg/coremodel/dashboard_validator.h"
#include "pkg/coremodel/registry.h"

namespace lumeris {
namespace {

// Measures three things in turn: the memory and time that making the core models takes, the time
// to validate a large dashboard against the time to parse its text, and how validation grows with
// the number of panels. The dashboards are generated as JSON text and parsed into a model before
// validation is timed. The limits are only printed beside the results, not enforced.
constexpr int Panels = 200;
constexpr int Few = 20;
constexpr int Many = 100 * Few;
constexpr int Rounds = 50;

constexpr std::string_view PanelFormat =
    R"({"id":%d,"type":"timeseries","title":"Pool %d usage","gridPos":{"h":8,"w":12,"x":%d,"y":%d},)"
    R"("datasource":{"type":"metrics","uid":"P%08x"},"fieldConfig":{"defaults":{"color":{"mode":"palette-classic"},)"
    R"("custom":{"axisLabel":"","barAlignment":0,"drawStyle":"line","fillOpacity":10,"lineWidth":1,"spanNulls":false},)"
    R"("mappings":[],"thresholds":{"mode":"absolute","steps":[{"color":"green","value":null},)"
    R"({"color":"red","value":%d.5}]},"unit":"bytes"},"overrides":[]},"options":{"legend":{"calcs":["mean","max"],)"
    R"("displayMode":"table","placement":"bottom"},"tooltip":{"mode":"multi","sort":"none"}},"targets":[)";
constexpr std::string_view TargetFormat =
    R"x({"expr":"sum(rate(pool_bytes_total{pool=\"p%d\"}[5m])) by (instance)","interval":"",)x"
    R"x("legendFormat":"{{instance}}","refId":"A","step":%d},)x";

// Both counts must be at least 1: the formats end in a comma that pop_back removes, and with no
// targets or no panels it would remove the opening bracket of the array instead.
std::string MakeDashboard(int panels, int targets) {
  std::string dashboard = R"({"title":"Storage overview","uid":"abc","tags":["a","b"],"panels":[)";
  for (int id = 0; id < panels; ++id) {
    // Two panels share a row. Panel 5 gets x 12, y 16, the data source P00009aab and the threshold
    // 5.5.
    dashboard += text::Format(PanelFormat, id, id, id % 2 * 12, id / 2 * 8, id * 7919, id % 100);
    for (int target = 0; target < targets; ++target) {
      dashboard += text::Format(TargetFormat, id, target);
    }
    dashboard.pop_back();
    dashboard += "]},";
  }
  dashboard.pop_back();
  return dashboard + R"(],"time":{"from":"now-6h","to":"now"},"version":12})";
}

/// What a server makes once.
struct Start {
  // The order of the members matters: the library is built from the context and the models from
  // the library.
  const cue::Context Context;
  const corvane::Library Library{Context};
  const coremodel::Base Models{Library};
};

size_t Allocated() {
  // The C library counts blocks that it maps separately, as it does for large ones, only in
  // hblkhd, so both are needed.
  const struct mallinfo2 info = mallinfo2();
  return info.uordblks + info.hblkhd;
}

void Run() {
  // This comes before the other measurements, whose allocations would blur the difference. The
  // result of the call is dropped at once, so only what outlives it is counted.
  const size_t before = Allocated();
  coremodel::NewBase();
  const size_t kept = Allocated() - before;
  const double start = BestMilliseconds(Rounds, [] { return std::make_unique<Start>(); });
  std::printf("Core models: made in %.2f ms (at most 3), %zu KiB stay (at most 1024)\n", start, kept / 1024);

  const coremodel::DashboardValidator validator(coremodel::NewBase());
  // 200 panels with 34 targets each, 6,800 in all, bring the text to about 1 MiB.
  const std::string text = MakeDashboard(Panels, 34);
  // Parsed once outside the loop, so that the time for checking holds no parsing.
  const simplejson::Json model = MUST(simplejson::NewJson(text));
  Timing parsing, checking;
  for (int round = 0; round < Rounds; ++round) {
    parsing.Run([&] { return MUST(json::Parse(text)); });
    checking.Run([&] { MUST(validator.Validate(model)); });
  }
  std::printf("Schemas, a dashboard of %.2f MiB: parsed in %.2f ms, checked in %.2f ms, ratio %.1f (at most 5)\n",
              static_cast<double>(text.size()) / (1 << 20), parsing.Best, checking.Best, checking.Best / parsing.Best);

  // One target each keeps the panels alike, so only their number differs, 20 against 2,000. Linear
  // growth gives a ratio near 100, quadratic growth one near 10,000.
  const simplejson::Json few = MUST(simplejson::NewJson(MakeDashboard(Few, 1)));
  const simplejson::Json many = MUST(simplejson::NewJson(MakeDashboard(Many, 1)));
  const double brief = BestMilliseconds(Rounds, [&] { MUST(validator.Validate(few)); });
  const double lengthy = BestMilliseconds(Rounds, [&] { MUST(validator.Validate(many)); });
  std::printf("Schemas, %d panels checked in %.3f ms, %d in %.2f ms, ratio %.0f (at most 120)\n", Few, brief, Many,
              lengthy, lengthy / brief);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::Run();
}
