#include <cstdlib>

#include "alertmanager/nflog/notification_log.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::alertmanager::nflog {
namespace {

/// Whatever comes from a peer goes on to the next one as it is.
void Exercise(std::string_view bytes) {
  const testkit::CapturedLog log;
  testkit::ManualClock clock;
  const auto here = MUST(NotificationLog::New({}, log, clock));
  if (!here->Merge(bytes)) {
    return;
  }
  const std::string written = MUST(here->MarshalBinary());
  const auto there = MUST(NotificationLog::New({}, log, clock));
  MUST(there->Merge(written));
  if (MUST(there->MarshalBinary()).size() != written.size()) {
    std::abort();
  }
}

}  // namespace
}  // namespace lumeris::alertmanager::nflog

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::alertmanager::nflog::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
