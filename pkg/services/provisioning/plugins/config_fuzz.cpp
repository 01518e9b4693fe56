#include "pkg/services/provisioning/plugins/config.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::provisioning::plugins::ParsePluginConfig({reinterpret_cast<const char*>(data), size}).Ignore();
  return 0;
}
