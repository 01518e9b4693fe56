/*
 * Feeds arbitrary bytes to ParseDateMath and aborts when a property does not hold, which the
 * fuzzer reports as a crash. Each input is read with the default options and with a set that
 * differs in zone, week and fiscal year.
 */
#include <cstdlib>

#include "base/time/date_math.h"

namespace lumeris {
namespace {

void Require(bool holds) {
  if (!holds) {
    std::abort();
  }
}

/// Times stay on the calendar, and a unit never ends before it begins.
void CheckDateMath(std::string_view expression, DateMathOptions options) {
  static const Time now = Time::FromUnix(1715768430, 5);
  const Result<Time> first = ParseDateMath(expression, now, options);
  options.RoundUp = true;
  const Result<Time> last = ParseDateMath(expression, now, options);
  // RoundUp may change the time, but not which expressions are accepted.
  Require(first.Ok() == last.Ok());
  if (first) {
    Require(*first == ClampToCalendar(*first) && *last == ClampToCalendar(*last));
    // Holds if the only slash is the last operator, as in "now-1d/d", or if there is no operator
    // at all.
    const bool roundsLast = expression.find_last_of("+-/") == expression.find('/');
    Require(!roundsLast || *first <= *last);
  }
}

}  // namespace
}  // namespace lumeris

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  static const Zone* const zone = MUST(Zone::Load("America/St_Johns"));
  const std::string_view expression(reinterpret_cast<const char*>(data), size);
  CheckDateMath(expression, {});
  CheckDateMath(expression, {.Location = *zone, .WeekStart = 6, .FiscalYearStart = 11});
  return 0;
}
