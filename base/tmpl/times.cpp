/*
 * Formats times by layouts written as an example date, and offers the methods that templates may
 * call on times and durations. Format walks the layout from left to right and turns it into a
 * second one with percent fields, which Time::Format then fills in. Parts that need a form of
 * their own are written out at once by the functions in Parts. MethodsOfTimes hands out one table
 * for Time and one for Duration; subtracting two times leads from the first to the second.
 */
#include "base/tmpl/times.h"

#include <algorithm>
#include <array>

#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::tmpl {
namespace {

constexpr std::array<std::string_view, 12> MonthNames{"January",   "February", "March",    "April",
                                                      "May",       "June",     "July",     "August",
                                                      "September", "October",  "November", "December"};
constexpr std::array<std::string_view, 7> WeekdayNames{"Sunday",   "Monday", "Tuesday", "Wednesday",
                                                       "Thursday", "Friday", "Saturday"};
constexpr int Noon = 12;

/// A part of a time, with the example that stands for it in layouts.
struct Part {
  std::string_view Example;
  std::string_view Field;  ///< The same part in a layout of base/time, unless `Show` writes it.
  std::string (*Show)(const Time& time, const Civil& civil) = nullptr;
  bool IsWord = false;  ///< The example doesn't count at the beginning of another word, such as "Month".
};

// Hours 0 and 12 both show as 12, and 13 shows as 1.
int HourOfTwelve(const Civil& civil) {
  return civil.Hour % Noon == 0 ? Noon : civil.Hour % Noon;
}

/// An example that begins with another one comes before it.
constexpr Part Parts[] = {
    {"2006", "%Y"},
    {"_2006", "_%Y"},
    {"January", "", [](const Time&, const Civil& civil) { return std::string(MonthNames[civil.Month - 1]); }},
    {"Jan", "%b", nullptr, true},
    {"Monday", "", [](const Time& time, const Civil&) { return std::string(WeekdayNames[time.Weekday()]); }},
    {"Mon", "%a", nullptr, true},
    {"MST", "%Z"},
    {"01", "%m"},
    {"02", "%d"},
    {"_2", "%e"},
    {"03", "", [](const Time&, const Civil& civil) { return text::Format("%02d", HourOfTwelve(civil)); }},
    {"04", "%M"},
    {"05", "%S"},
    {"06", "%y"},
    {"15", "%H"},
    {"1", "", [](const Time&, const Civil& civil) { return text::FormatInt(civil.Month); }},
    {"2", "", [](const Time&, const Civil& civil) { return text::FormatInt(civil.Day); }},
    {"3", "", [](const Time&, const Civil& civil) { return text::FormatInt(HourOfTwelve(civil)); }},
    {"4", "", [](const Time&, const Civil& civil) { return text::FormatInt(civil.Minute); }},
    {"5", "", [](const Time&, const Civil& civil) { return text::FormatInt(civil.Second); }},
    {"PM", "", [](const Time&, const Civil& civil) { return std::string(civil.Hour < Noon ? "AM" : "PM"); }},
    {"pm", "", [](const Time&, const Civil& civil) { return std::string(civil.Hour < Noon ? "am" : "pm"); }},
    {"-0700", "%z"},
    {"-07:00", "", [](const Time& time, const Civil&) { return time.Format("%z").insert(3, ":"); }},
    {"Z07:00", "%K"},
};

// A word's example is refused if a lower-case letter follows: "Jan" matches in "Jan 2" but not in
// "Janet". The full "January" is not lost by this, as it is tried first.
bool StartsWith(std::string_view layout, const Part& part) {
  // substr throws if it starts past the end, so the start is capped for layouts shorter than the
  // example.
  const std::string_view rest = layout.substr(std::min(part.Example.size(), layout.size()));
  return layout.starts_with(part.Example) && !(part.IsWord && !rest.empty() && text::IsAsciiLower(rest.front()));
}

/// The "000" or "999" of a fraction at the front of a layout. Other digits behind the dot are something else: "02.01.".
std::string_view FractionOf(std::string_view layout) {
  if (!layout.starts_with(".0") && !layout.starts_with(".9")) {
    return {};
  }
  layout.remove_prefix(1);
  // A run that reaches the end of the layout gives npos, which min turns into the length.
  const size_t end = std::min(layout.find_first_not_of(layout.front()), layout.size());
  // ".000" gives "000", but ".02" gives nothing, as the run of zeros stops at another digit.
  return end < layout.size() && text::IsAsciiDigit(layout[end]) ? "" : layout.substr(0, end);
}

/// The time in the form in which the layout has Monday, 2 January 2006, 15:04:05, in a zone called MST, seven hours
/// behind UTC.
Result<std::string> Format(const Time& time, std::string_view layout, Budget& budget) {
  constexpr size_t MaxDigits = 9;
  TRY(budget.Charge(layout.size()));  // At each byte, all parts are tried.
  const Civil civil = time.ToCivil();
  std::string fields;
  // Each round takes at least one byte off the front, so the loop ends. "Jan _2 15:04" becomes "%b
  // %e %H:%M".
  while (!layout.empty()) {
    const auto* part = std::ranges::find_if(Parts, [&](const Part& each) { return StartsWith(layout, each); });
    if (part != std::end(Parts)) {
      // What Show returns goes unescaped into the layout for Time::Format, so it must not contain
      // a percent sign.
      fields += part->Show != nullptr ? part->Show(time, civil) : part->Field;
      layout.remove_prefix(part->Example.size());
    } else if (const std::string_view digits = FractionOf(layout); !digits.empty()) {
      const size_t shown = std::min(digits.size(), MaxDigits);
      // Three zeros give "%3F". Twelve give "%9F" and three literal zeros, while nines past the
      // ninth are dropped.
      fields += text::Format("%%%d%s", shown, digits.front() == '0' ? "F" : "f");
      fields.append(digits.front() == '0' ? digits.size() - shown : 0, '0');
      // The 1 is for the dot, which is taken off with the digits and not copied.
      layout.remove_prefix(1 + digits.size());
    } else {
      // A percent sign is doubled, or Time::Format would take it for the start of a field.
      fields += layout.front() == '%' ? "%%" : layout.substr(0, 1);
      layout.remove_prefix(1);
    }
  }
  return time.Format(fields);
}

template <class Unit>
double In(Duration span) {
  // The count is a double, so fractions survive: 90 seconds are 1.5 minutes.
  return std::chrono::duration<double, typename Unit::period>(span).count();
}

}  // namespace

// Types are compared by the address of their descriptor. The tables are static, so the returned
// pointers stay valid after the call.
const Methods* MethodsOfTimes(const records::Type& type) {
  if (&type == &records::TypeOf<Time>()) {
    static const Methods methods{{
        {"Format", Format},
        {"UTC", &Time::UTC},
        {"Local", &Time::Local},
        {"Unix", &Time::Unix},
        {"Add", [](const Time& time, Duration span) { return time + span; }},
        {"Sub", [](const Time& time, const Time& earlier) { return time - earlier; }},
        {"Before", [](const Time& time, const Time& other) { return time < other; }},
        {"After", [](const Time& time, const Time& other) { return time > other; }},
        {"IsZero", &Time::IsZero},
    }};
    return &methods;
  }
  if (&type == &records::TypeOf<Duration>()) {
    static const Methods methods{{
        {"Seconds", In<std::chrono::seconds>},
        {"Minutes", In<std::chrono::minutes>},
        {"Hours", In<std::chrono::hours>},
    }};
    return &methods;
  }
  return nullptr;
}

}  // namespace lumeris::tmpl
