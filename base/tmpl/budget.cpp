#include "base/tmpl/budget.h"

#include "base/text/strings.h"

namespace lumeris::tmpl {

Result<> Budget::CheckContext() {
  constexpr size_t UnitsBetweenChecks = 10'000;
  nextCheck = left > UnitsBetweenChecks ? left - UnitsBetweenChecks : 0;
  return ctx.Check();
}

Result<regex::Regex> Budget::Compile(std::string_view pattern) {
  constexpr size_t UnitsPerPattern = 1000;
  constexpr size_t UnitsPerUnicodeClass = 1200;  // Hundreds of ranges are read, even if the program needs few.
  constexpr size_t UnitsPerInstruction = 4;
  if (const auto known = patterns.find(pattern); known != patterns.end()) {
    return known->second;
  }
  const size_t unicodeClasses = text::Count(pattern, "\\p") + text::Count(pattern, "\\P");
  TRY(Charge(UnitsPerPattern + unicodeClasses * UnitsPerUnicodeClass));
  regex::Regex compiled =
      TRY_OR(regex::Regex::Compile(pattern),
             error.Is(regex::ErrTooLarge) ? errors::Format("%w: %s", ErrTooMuchWork, error.Text()) : error);
  TRY(Charge(compiled.Size() * UnitsPerInstruction));
  patterns.emplace(pattern, compiled);
  return compiled;
}

}  // namespace lumeris::tmpl
