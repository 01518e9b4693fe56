/*
 * Checks the context at intervals and compiles patterns at a price, keeping them for reuse within
 * the same budget.
 */
#include "base/tmpl/budget.h"

namespace lumeris::tmpl {

Result<> Budget::CheckContext() {
  constexpr size_t UnitsBetweenChecks = 10'000;
  // With 25,000 units left, the next check comes at 15,000 or below.
  nextCheck = left > UnitsBetweenChecks ? left - UnitsBetweenChecks : 0;
  return ctx.Check();
}

Result<regex::Regex> Budget::Compile(std::string_view pattern) {
  constexpr size_t UnitsPerPattern = 1000;
  constexpr size_t UnitsPerInstruction = 4;
  if (const auto known = patterns.find(pattern); known != patterns.end()) {
    return known->second;
  }
  // Paid before compiling, so that a pattern beyond the budget is never compiled.
  TRY(Charge(UnitsPerPattern + regex::CostOfReading(pattern) * UnitsPerInstruction));
  regex::Regex compiled =
      TRY_OR(regex::Regex::Compile(pattern),
             error.Is(regex::ErrTooLarge) ? errors::Format("%w: %s", ErrTooMuchWork, error.Text()) : error);
  TRY(Charge(compiled.Size() * UnitsPerInstruction));
  patterns.emplace(pattern, compiled);
  return compiled;
}

}  // namespace lumeris::tmpl
