#include "base/http/content/date.h"

#include "base/text/strings.h"

namespace lumeris::http {

std::string FormatDate(const Time& time) {
  return time.UTC().Format(layouts::HTTPDate);
}

std::optional<Time> ParseDate(std::string_view text) {
  // The forms differ in how they spell the weekday, which adds nothing to the date.
  const std::string_view afterWeekday = text::Cut(text, " ").After;
  for (const std::string_view layout : {"%d %b %Y %H:%M:%S GMT", "%d-%b-%y %H:%M:%S GMT", "%b %e %H:%M:%S %Y"}) {
    if (const auto time = Time::Parse(layout, afterWeekday)) {
      return *time;
    }
  }
  return std::nullopt;
}

}  // namespace lumeris::http
