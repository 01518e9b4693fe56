#include <cstdint>

#include "base/xml/xml.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::xml::Parse({reinterpret_cast<const char*>(data), size}).Ignore();
  return 0;
}
