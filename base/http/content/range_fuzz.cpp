/*
 * Feeds arbitrary range lists to ParseRange and aborts if a returned range is empty or leaves the
 * content.
 */
#include <cstdint>
#include <cstdlib>

#include "base/http/content/range.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string field = "bytes=" + std::string(data, data + size);
  for (const int64_t contentSize : {int64_t{1}, int64_t{1000}, INT64_MAX}) {
    for (const lumeris::http::ByteRange& range : lumeris::http::ParseRange(field, contentSize).Or({})) {
      // Subtracting avoids the overflow that Start + Length could cause.
      if (range.Start < 0 || range.Length <= 0 || range.Length > contentSize - range.Start) {
        std::abort();
      }
    }
  }
  return 0;
}
