// The input is the body of a report, taken by both endpoints.

#include <algorithm>
#include <cstdlib>

#include "base/json/json.h"
#include "pkg/api/frontendlogging/event_log.h"
#include "pkg/api/frontendlogging/sentry_event.h"
#include "pkg/api/frontendlogging/source_maps.h"
#include "pkg/infra/log/formats.h"
#include "pkg/plugins/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::frontendlogging {
namespace {

/// Aborts unless a record is one line without control characters.
class StrictOutput final : public log::Output {
 public:
  Result<> Log(log::Record record) override {
    Require(MUST(log::FormatText(record)), '\n');
    Require(MUST(log::FormatConsole(record)), '\x1b');
    return {};
  }

 private:
  static void Require(const std::string& line, char allowed) {
    const auto breaksOut = [&](char byte) { return static_cast<unsigned char>(byte) < ' ' && byte != allowed; };
    if (line.size() > (64U << 20) || std::ranges::any_of(line.begin(), line.end() - 1, breaksOut) ||
        std::ranges::count(line, '\n') != 1) {
      std::abort();
    }
  }
};

class NoPlugins final : public plugins::StaticRouteResolver {
 public:
  std::vector<plugins::StaticRoute> Routes() const override { return {{"panel", "/nowhere"}}; }
};

template <class Event>
void Exercise(std::string_view body) {
  static const setting::Cfg cfg{.StaticRootPath = "/nowhere"};
  static const NoPlugins plugins;
  static SourceMapStore store(cfg, plugins);
  if (const Result<Event> event = json::Unmarshal<Event>(body)) {
    LogEvent({}, *event, store, log::New("frontend"));
    MUST(json::Marshal(*event));
  }
}

}  // namespace
}  // namespace lumeris::frontendlogging

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  static const auto replaced = log::SetOutputs(
      {{.Target = std::make_shared<frontendlogging::StrictOutput>(), .Threshold = logging::Level::Debug}});
  const std::string_view body(reinterpret_cast<const char*>(data), size);
  frontendlogging::Exercise<frontendlogging::FrontendSentryEvent>(body);
  frontendlogging::Exercise<frontendlogging::FrontendZephrinJavascriptAgentEvent>(body);
  return 0;
}
