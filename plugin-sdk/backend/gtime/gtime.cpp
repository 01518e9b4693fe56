#include "plugin-sdk/backend/gtime/gtime.h"

#include "base/text/numbers.h"
#include "base/time/duration_text.h"

namespace lumeris::backend::gtime {

Result<Duration> ParseInterval(std::string_view text, Time now) {
  // This checks the range too: months or years fit on the calendar exactly when they fit as a fixed span.
  const Duration fixed = TRY(ParseExtendedDuration(text));
  const char unit = text.back();
  if (unit != 'M' && unit != 'y') {
    return fixed;
  }
  const auto count = static_cast<int>(TRY(text::ParseInt(text.substr(0, text.size() - 1))));
  return now.UTC().AddDate(0, unit == 'y' ? 12 * count : count, 0) - now;
}

}  // namespace lumeris::backend::gtime
