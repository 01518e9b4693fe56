/*
 * Compiles the first 40 bytes of the pattern, searches the first 200 of the text, and aborts when
 * replacing each match by itself changes the text or when Matches and Find disagree.
 */
#include <cstdint>
#include <cstdlib>

#include "base/regex/regex.h"
#include "base/text/strings.h"

// The input is a pattern, a line feed and a text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto input = lumeris::text::Cut({reinterpret_cast<const char*>(data), size}, "\n");
  const auto expression = lumeris::regex::Regex::Compile(input.Before.substr(0, 40));
  if (!expression) {
    return 0;
  }
  const std::string_view text = input.After.substr(0, 200);
  expression->ReplaceAll(text, text);
  if (expression->ReplaceAll(text, "$0") != text) {
    std::abort();
  }
  if (expression->Matches(text) != expression->Find(text).has_value()) {
    std::abort();
  }
  return 0;
}
