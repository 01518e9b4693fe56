#include "pkg/services/provisioning/datasources/config.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::provisioning::datasources::ParseDatasourceConfig({reinterpret_cast<const char*>(data), size}).Ignore();
  return 0;
}
