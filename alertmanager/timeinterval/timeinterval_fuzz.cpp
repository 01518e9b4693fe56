/*
 * Feeds arbitrary bytes to the YAML reader of time intervals and aborts if an accepted one changes
 * on its way through YAML and JSON.
 */
#include <cstdlib>

#include "alertmanager/timeinterval/timeinterval.h"
#include "base/json/json.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::timeinterval {
namespace {

/// Whatever was read is written so that it reads back as the same.
void Exercise(std::string_view text) {
  TimeInterval interval;
  if (!yaml::Unmarshal(text, interval)) {
    return;
  }
  // Whatever was read must also be writable, hence `MUST` here, while input that can't be read is
  // just skipped.
  const std::string written = MUST(yaml::Marshal(interval));
  TimeInterval again;
  MUST(yaml::Unmarshal(written, again));
  const std::string json = MUST(json::Marshal(again));
  if (MUST(yaml::Marshal(again)) != written || json != MUST(json::Marshal(MUST(json::Unmarshal<TimeInterval>(json))))) {
    std::abort();
  }
  // Both intervals must also answer alike, which checks their meaning and not just their text.
  for (const int64_t seconds : {-62135596800L, 0L, 1709251199L, 253402300799L}) {
    const Time time = Time::FromUnix(seconds).UTC();
    if (interval.ContainsTime(time) != again.ContainsTime(time)) {
      std::abort();
    }
  }
}

}  // namespace
}  // namespace lumeris::alertmanager::timeinterval

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::alertmanager::timeinterval::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
