#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/tmpl/html_scanner.h"
#include "base/tmpl/value.h"

namespace lumeris::tmpl {

/// The text that stands for the value at the scanner's place and cannot leave that place. What
/// cannot be made safe there (a "javascript:" link, code for a style) becomes the word "unsafe".
Result<std::string> EscapeForPlace(const HtmlScanner& page, const Value& value, Budget& budget);

/// Whether `EscapeForPlace` writes the value as JSON, as it does in a script's code.
bool IsWrittenAsJSON(const HtmlScanner& page, const Value& value);

/// Escaping can turn one byte into ten, so it is charged beforehand: a unit for each that is no letter or digit.
Result<> ChargeEscaping(Budget& budget, std::string_view text);

/// The text as the content of a script's string literal, whatever its quotes.
std::string EscapeScriptString(std::string_view text);

/// What `EscapeScriptString` has returned, and a string literal therefore takes as it is.
struct ScriptString {
  std::string Text;
};
RECORD(ScriptString);

}  // namespace lumeris::tmpl
