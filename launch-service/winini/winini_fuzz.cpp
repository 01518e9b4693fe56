#include <cstdint>

#include "base/text/strings.h"
#include "launch-service/winini/winini.h"

// Whatever stands before it, a quoted value at the end of a file is read as it is written.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view content(reinterpret_cast<const char*>(data), size);
  const Result<winini::Values> values = winini::Parse(text::Concat(content, "\nLAST='$A#\\n'"));
  if (values && values->at("LAST") != "$A#\\n") {
    __builtin_trap();
  }
  return 0;
}
