/*
 * Feeds arbitrary bytes to ParseAlertingFile as text and ignores the outcome, so only crashes
 * count.
 */
#include "pkg/services/provisioning/alerting/config.h"
#include "pkg/setting/notification_services.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::provisioning::alerting::ParseAlertingFile("x.yaml", {reinterpret_cast<const char*>(data), size}, {})
      .Ignore();
  return 0;
}
