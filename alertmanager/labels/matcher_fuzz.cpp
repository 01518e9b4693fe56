/*
 * Checks that a list which ParseMatchers accepts is read back equal from the text that it prints.
 */
#include <cstdint>
#include <cstdlib>

#include "alertmanager/labels/matcher.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using lumeris::alertmanager::labels::ParseMatchers;
  const auto matchers = ParseMatchers({reinterpret_cast<const char*>(data), size});
  if (matchers.Ok() && *ParseMatchers(matchers->String()) != *matchers) {
    std::abort();
  }
  return 0;
}
