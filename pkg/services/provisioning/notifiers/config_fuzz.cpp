#include "pkg/services/provisioning/notifiers/config.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::provisioning::notifiers::ParseNotificationConfig({reinterpret_cast<const char*>(data), size}).Ignore();
  return 0;
}
