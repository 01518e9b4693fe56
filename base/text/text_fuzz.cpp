/*
 * Feeds arbitrary bytes to the text functions and aborts when a property fails that must hold for
 * every input. The entry point passes the same bytes to three checks: numbers survive printing and
 * reading, normalising functions change nothing the second time, and globs compile and match
 * without crashing.
 */
#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "base/text/format.h"
#include "base/text/glob.h"
#include "base/text/loose_key.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/text/quote.h"
#include "base/text/slug.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf8.h"

namespace lumeris::text {
namespace {

// Aborts by itself rather than through assert, so it also works in builds that define NDEBUG. The
// fuzzer reports the abort as a crash.
void Require(bool holds) {
  if (!holds) {
    std::abort();
  }
}

// What was read must read the same after it was printed.
void CheckNumbers(std::string_view input) {
  if (const auto integer = ParseInt(input, BaseFromPrefix)) {
    Require(MUST(ParseInt(FormatInt(*integer))) == *integer);
  }
  // NaN is left out because it is unequal even to itself.
  if (const auto real = ParseFloat(input); real && !std::isnan(*real)) {
    for (const auto layout : {FloatLayout::General, FloatLayout::Plain, FloatLayout::Exponent, FloatLayout::Json}) {
      Require(MUST(ParseFloat(FormatFloat(*real, layout))) == *real);
    }
  }
}

void CheckText(std::string_view input) {
  Unquote(input).Ignore();
  Require(MUST(Unquote(Quote(input))) == input);
  Require(IsValidUtf8(input) == (ToValidUtf8(input) == input));
  Require(EqualFold(input, Fold(input)));
  Require(Slugify(Slugify(input)) == Slugify(input));
  const std::string key = LooseKey(input, SIZE_MAX);
  Require(LooseKey(key, SIZE_MAX) == key);
  Require(path::Clean(path::Clean(input)) == path::Clean(input));
  // The added "/" lets the search also catch a path that ends in "/..".
  Require(!(path::Join("/", input) + "/").contains("/../"));
  Format(input, -1, 2.5, "text", true);
}

void CheckGlob(std::string_view input) {
  // Without a line break the whole input is the pattern and the candidate is empty.
  const auto [pattern, candidate, found] = Cut(input, "\n");
  if (const auto glob = Glob::Compile(pattern.substr(0, 200), "/")) {
    glob->Matches(candidate);
  }
}

}  // namespace
}  // namespace lumeris::text

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  lumeris::text::CheckNumbers(input);
  lumeris::text::CheckText(input);
  lumeris::text::CheckGlob(input);
  return 0;
}
