#include <cstddef>
#include <cstdint>

#include "pellow/connect_params.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::pellow::ParseConnectParams({reinterpret_cast<const char*>(data), size}).Ignore();
  return 0;
}
