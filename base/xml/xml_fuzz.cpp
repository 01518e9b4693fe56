/*
 * Feeds arbitrary bytes through the XML reader into a dynamic value; errors are expected and
 * dropped.
 */
#include <cstdint>

#include "base/json/json.h"
#include "base/xml/records.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::json::Value value;
  lumeris::xml::Unmarshal({reinterpret_cast<const char*>(data), size}, lumeris::records::Ref::To(value)).Ignore();
  return 0;
}
