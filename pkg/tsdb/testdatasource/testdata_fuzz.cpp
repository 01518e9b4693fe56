#include <algorithm>
#include <cstdint>

#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/testdatasource/testdata.h"

// The input is a query: its type, interval, start and end in milliseconds and most points, then its model.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  static setting::Cfg cfg;
  static const testkit::Toggles features;
  static testdatasource::Service service(cfg, features, tasks::Clock::System());

  std::vector<std::string> parts = text::SplitN({reinterpret_cast<const char*>(data), size}, " ", 6);
  parts.resize(6);
  const auto number = [&](size_t part) { return text::ParseIntClamped(parts[part]); };
  const backend::DataQuery query{
      .RefID = "A",
      .QueryType = parts[0],
      .MaxDataPoints = std::min<int64_t>(number(4), 10'000),
      .Interval = Duration(number(1)),
      .TimeRange = {.From = Time::FromUnixMilli(number(2)), .To = Time::FromUnixMilli(number(3))},
      .JSON = parts[5]};

  // Under a context that has ended, a slow query doesn't sleep.
  const CancelScope ended = Context().WithCancel();
  ended.Cancel();
  try {
    if (const auto response = service.QueryData(ended, {.PluginContext = {}, .Headers = {}, .Queries = {query}})) {
      MUST(response->MarshalJSON());
    }
  } catch (const errors::HardFailure& failure) {
    if (failure.Cause().Text() != "Test Data Panic!") {
      throw;
    }
  }
  return 0;
}
