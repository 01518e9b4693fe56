/*
 * Feeds arbitrary bytes to `ParseConfigs` as text and ignores its result.
 */
#include "pkg/services/provisioning/dashboards/config.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::provisioning::dashboards::ParseConfigs({reinterpret_cast<const char*>(data), size}).Ignore();
  return 0;
}
