/*
 * Parses two objects from the input, asks for their difference in each of the three forms, and
 * aborts on any error except that the documents are equal.
 */
#include <cstdint>
#include <cstdlib>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/components/dashdiffs/dashdiffs.h"
#include "pkg/components/simplejson/simplejson.h"

// The input is two documents with a line feed between them.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const text::Halves input = text::Cut({reinterpret_cast<const char*>(data), size}, "\n");
  const Result<json::Value> base = json::Parse(input.Before);
  const Result<json::Value> changed = json::Parse(input.After);
  // Input that is not two objects ends here; `CalculateDiff` would refuse it with an error that
  // the check below aborts on.
  if (!base || !changed || !base->IsObject() || !changed->IsObject()) {
    return 0;
  }
  for (const auto type : {dashdiffs::DiffType::JSON, dashdiffs::DiffType::Basic, dashdiffs::DiffType::Delta}) {
    const Result<std::string> view =
        dashdiffs::CalculateDiff(type, simplejson::Json(*base), simplejson::Json(*changed));
    if (!view && !view.Is(dashdiffs::ErrNoDifference)) {
      std::abort();
    }
  }
  return 0;
}
