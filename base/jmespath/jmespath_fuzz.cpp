#include <cstdint>

#include "base/jmespath/jmespath.h"
#include "base/json/reader.h"
#include "base/text/strings.h"

// The input is an expression, a line feed and a document.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const text::Halves input = text::Cut({reinterpret_cast<const char*>(data), size}, "\n");
  const Result<jmespath::Expression> expression = jmespath::Expression::Compile(input.Before);
  // Each comma can double the result, which is no fault of the evaluator.
  if (expression && text::Count(input.Before, ",") <= 8 && text::Count(input.Before, "to_string") <= 8) {
    expression->Search(json::Parse(input.After).Or(nullptr)).Ignore();
  }
  return 0;
}
