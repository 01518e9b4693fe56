/*
 * Feeds arbitrary bytes through ParseParams twice and traps unless the second pass finds no
 * parameters and leaves the text of the first unchanged.
 */
#include <cstddef>
#include <cstdint>

#include "pellow/query_text.h"

// What has been rewritten holds no placeholders any more.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris::pellow;
  const ParsedQuery parsed = ParseParams({reinterpret_cast<const char*>(data), size});
  const ParsedQuery again = ParseParams(parsed.Text);
  if (parsed.ParameterCount < 0 || again.ParameterCount != 0 || again.Text != parsed.Text) {
    __builtin_trap();
  }
  return 0;
}
