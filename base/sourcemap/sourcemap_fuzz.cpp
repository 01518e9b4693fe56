/*
 * Parses arbitrary bytes as a source map and, if that succeeds, looks up ordinary and extreme
 * positions, aborting on an answer outside the promised ranges.
 */
#include <cstdlib>

#include "base/sourcemap/sourcemap.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const Result<sourcemap::Map> map = sourcemap::Map::Parse({reinterpret_cast<const char*>(data), size});
  if (!map) {
    return 0;
  }
  size_t named = 0;
  // INT64_MIN would overflow in `line - 1` if `Find` did not turn it away first.
  for (const int64_t line : {INT64_MIN, int64_t{0}, int64_t{1}, int64_t{2}, int64_t{3}, INT64_MAX}) {
    for (const int64_t column : {INT64_MIN, int64_t{0}, int64_t{7}, INT64_MAX}) {
      if (const auto original = map->Find(line, column)) {
        if (original->Line < 1 || original->Column < 0) {
          std::abort();
        }
        named += original->Source.size() + original->Name.size();
      }
    }
  }
  return named == SIZE_MAX ? 1 : 0;
}
