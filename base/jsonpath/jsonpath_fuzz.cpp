#include <cstdint>

#include "base/json/reader.h"
#include "base/jsonpath/jsonpath.h"
#include "base/text/strings.h"

// The input is a path, a line feed and a document.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const text::Halves input = text::Cut({reinterpret_cast<const char*>(data), size}, "\n");
  if (const Result<jsonpath::Path> path = jsonpath::Path::Parse(input.Before)) {
    path->Select(json::Parse(input.After).Or(nullptr), 2).Ignore();
  }
  return 0;
}
