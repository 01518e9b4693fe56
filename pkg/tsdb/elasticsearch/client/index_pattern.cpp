/*
 * Turns a pattern and a time range into index names. `GetIndices` looks up the interval,
 * `ParsePattern` splits the pattern into pieces that are either fixed text or a renderer,
 * `Periods` lists the starts of the periods, and `FormatDate` joins the pieces once for each
 * start. The pattern is thus parsed a single time, however many periods there are. Tables drive
 * the work: `Tokens` and `Abbreviations` give date letters their meaning, `Intervals` the period
 * arithmetic.
 */
#include "pkg/tsdb/elasticsearch/client/index_pattern.h"

#include <algorithm>
#include <array>

#include "base/regex/regex.h"
#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/calendar.h"

namespace lumeris::es {
namespace {

// Bounds the memory and time that a wide range with a short interval can take; `Periods` gives up
// when one more would be added.
constexpr size_t MaxIndices = 1'000'000;

// Indexed by month minus one, as months count from 1. The short forms are the first three letters.
constexpr std::array<std::string_view, 12> MonthNames = {"January",   "February", "March",    "April",
                                                         "May",       "June",     "July",     "August",
                                                         "September", "October",  "November", "December"};
// Starts with Sunday because `Weekday` is 0 on Sundays.
constexpr std::array<std::string_view, 7> WeekdayNames = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                                          "Thursday", "Friday", "Saturday"};

/// The start of a period, in all the terms that tokens use.
struct Date : Civil {
  // `lumeris::` is needed before `YearDay`, since the member of that name hides the function
  // inside this class.
  explicit Date(const Time& time)
      : Civil(time.ToCivil()),
        Seconds(time.Unix()),
        YearDay(lumeris::YearDay(time)),
        Weekday(time.Weekday()),
        Week(time) {}

  // Maps 0 to 12, 12 to 12 and 13 to 1: for 13, (13 + 11) % 12 + 1 = 1.
  int Hour12() const { return (Hour + 11) % 12 + 1; }
  std::string_view MonthName() const { return MonthNames.at(static_cast<size_t>(Month) - 1); }
  std::string_view WeekdayName() const { return WeekdayNames.at(static_cast<size_t>(Weekday)); }

  // Since the start of 1970.
  int64_t Seconds;
  int YearDay;
  int Weekday;
  // Carries a year of its own, which can differ from `Year` around New Year: 2021-01-03 lies in
  // week 53 of 2020.
  ISOWeek Week;
};

using Renderer = std::string (*)(const Date&);

struct Token {
  std::string_view Name;
  Renderer Render;
};

std::string Plain(int number) {
  return text::FormatInt(number);
}

std::string TwoDigits(int number) {
  return text::Format("%02d", number);
}

// Names are matched whole and by letter case. A new token must also be an alternative in the regex
// of `AppendDatePart`, or it is never looked up, and the array size must grow with it. For "E",
// (Weekday + 6) % 7 + 1 turns Sunday's 0 into 7 and leaves Monday at 1. For "Q", (Month + 2) / 3
// gives 1 for March and 2 for April.
constexpr std::array<Token, 40> Tokens = {{
    {"M", [](const Date& date) { return Plain(date.Month); }},
    {"MM", [](const Date& date) { return TwoDigits(date.Month); }},
    {"MMM", [](const Date& date) { return std::string(date.MonthName().substr(0, 3)); }},
    {"MMMM", [](const Date& date) { return std::string(date.MonthName()); }},
    {"D", [](const Date& date) { return Plain(date.Day); }},
    {"DD", [](const Date& date) { return TwoDigits(date.Day); }},
    {"DDD", [](const Date& date) { return Plain(date.YearDay); }},
    {"DDDD", [](const Date& date) { return text::Format("%03d", date.YearDay); }},
    {"d", [](const Date& date) { return Plain(date.Weekday); }},
    {"dd", [](const Date& date) { return std::string(date.WeekdayName().substr(0, 3)); }},
    {"ddd", [](const Date& date) { return std::string(date.WeekdayName().substr(0, 3)); }},
    {"dddd", [](const Date& date) { return std::string(date.WeekdayName()); }},
    {"e", [](const Date& date) { return Plain(date.Weekday); }},
    {"E", [](const Date& date) { return Plain((date.Weekday + 6) % 7 + 1); }},
    {"w", [](const Date& date) { return TwoDigits(date.Week.Week); }},
    {"ww", [](const Date& date) { return TwoDigits(date.Week.Week); }},
    {"W", [](const Date& date) { return TwoDigits(date.Week.Week); }},
    {"WW", [](const Date& date) { return TwoDigits(date.Week.Week); }},
    {"YY", [](const Date& date) { return TwoDigits(date.Year % 100); }},
    {"YYYY", [](const Date& date) { return text::Format("%04d", date.Year); }},
    {"gg", [](const Date& date) { return TwoDigits(date.Week.Year % 100); }},
    {"GG", [](const Date& date) { return TwoDigits(date.Week.Year % 100); }},
    {"gggg", [](const Date& date) { return Plain(date.Week.Year); }},
    {"GGGG", [](const Date& date) { return Plain(date.Week.Year); }},
    {"Q", [](const Date& date) { return Plain((date.Month + 2) / 3); }},
    {"A", [](const Date& date) { return std::string(date.Hour < 12 ? "AM" : "PM"); }},
    {"a", [](const Date& date) { return std::string(date.Hour < 12 ? "am" : "pm"); }},
    {"H", [](const Date& date) { return Plain(date.Hour); }},
    {"HH", [](const Date& date) { return TwoDigits(date.Hour); }},
    {"h", [](const Date& date) { return Plain(date.Hour12()); }},
    {"hh", [](const Date& date) { return TwoDigits(date.Hour12()); }},
    {"m", [](const Date& date) { return Plain(date.Minute); }},
    {"mm", [](const Date& date) { return TwoDigits(date.Minute); }},
    {"s", [](const Date& date) { return Plain(date.Second); }},
    {"ss", [](const Date& date) { return TwoDigits(date.Second); }},
    {"z", [](const Date&) { return std::string("UTC"); }},
    {"zz", [](const Date&) { return std::string("UTC"); }},
    {"Z", [](const Date&) { return std::string("Z"); }},
    {"ZZ", [](const Date&) { return std::string("+0000"); }},
    {"X", [](const Date& date) { return text::FormatInt(date.Seconds); }},
}};

/// Tokens that stand for several others.
constexpr std::array<std::pair<std::string_view, std::string_view>, 6> Abbreviations = {
    {{"LT", "h:mm A"},
     {"L", "MM/DD/YYYY"},
     {"l", "M/D/YYYY"},
     {"ll", "MMM D YYYY"},
     {"lll", "MMM D YYYY h:mm A"},
     {"llll", "ddd, MMM D YYYY h:mm A"}}};

/// Text as it stands, unless there is a renderer.
struct Piece {
  // Used when `Render` is null. It may be empty and then adds nothing to the name.
  std::string Text;
  Renderer Render = nullptr;
};

// Appends the pieces of a stretch outside of brackets. Text between matches, such as the dots of
// "YYYY.MM", is kept as it is. "MMMMM" is read as "MMMM" and "M", giving "March3" for March.
void AppendDatePart(std::vector<Piece>& pieces, std::string_view part) {
  // The first alternative that matches is taken, not the longest. It also finds tokens that have no meaning here, which
  // keeps their letters from being read as others.
  static const auto token = regex::Regex::MustCompile(
      "LT|LL?L?L?|l{1,4}|Mo|MM?M?M?|Do|DDDo|DD?D?D?|ddd?d?|do?|w[o|w]?|W[o|W]?|YYYYY|YYYY|YY|gg(ggg?)?|GG(GGG?)?|e|E|a|"
      "A|hh?|HH?|mm?|ss?|SS?S?|X|zz?|ZZ?|Q");
  // Where the previous match ended, so that the gap up to the next one can be copied.
  size_t end = 0;
  for (const regex::Match& match : token.FindAll(part)) {
    pieces.push_back({.Text = std::string(part.substr(end, match.Begin() - end))});
    end = match.End();
    if (const auto* simple = std::ranges::find(Tokens, match[0], &Token::Name); simple != Tokens.end()) {
      pieces.push_back({.Render = simple->Render});
    } else if (const auto* several =
                   std::ranges::find(Abbreviations, match[0], [](const auto& pair) { return pair.first; });
               several != Abbreviations.end()) {
      // Goes one level deep, as no expansion in `Abbreviations` contains another abbreviation.
      AppendDatePart(pieces, several->second);
    } else {
      // Matched but in neither table, like "Mo" or "YYYYY": the letters go into the name
      // unchanged.
      pieces.push_back({.Text = std::string(match[0])});
    }
  }
  pieces.push_back({.Text = std::string(part.substr(end))});
}

Result<std::vector<Piece>> ParsePattern(std::string_view pattern) {
  std::vector<Piece> pieces;
  std::string_view rest = pattern;
  // `npos` is the largest value, so this also holds when there is a closing bracket and no opening
  // one, and is false when there is neither. A stray closing bracket after a bracketed part is not
  // refused but stays as text: "[a[b]YYYY]" gives "a[b2024]" for 2024.
  if (rest.find(']') < rest.find('[')) {
    return errors::Format("index pattern %q has a closing bracket without an opening one", pattern);
  }
  while (true) {
    const size_t open = rest.find('[');
    // Without a further opening bracket `open` is `npos`, and the whole rest is taken as a date
    // part.
    AppendDatePart(pieces, rest.substr(0, open));
    if (open == std::string_view::npos) {
      return pieces;
    }
    const size_t close = rest.find(']', open);
    if (close == std::string_view::npos) {
      return errors::Format("index pattern %q has an opening bracket without a closing one", pattern);
    }
    // Not searched for tokens, so "[YYYY]" names "YYYY". An opening bracket inside is plain text
    // too, since the first closing one ends the part.
    pieces.push_back({.Text = std::string(rest.substr(open + 1, close - open - 1))});
    rest.remove_prefix(close + 1);
  }
}

std::string FormatDate(const std::vector<Piece>& pieces, const Date& date) {
  std::string name;
  for (const Piece& piece : pieces) {
    name += piece.Render != nullptr ? piece.Render(date) : piece.Text;
  }
  return name;
}

struct Interval {
  std::string_view Name;
  /// Of the period that a time lies in.
  Time (*Start)(const Time& time);
  // Expects the start of a period, not just some time in it. From the first of a month, adding a
  // month cannot hit a day that the next month lacks.
  Time (*Next)(const Time& start);
};

// Expects a time in UTC, which `Periods` sees to.
Time Midnight(const Time& time) {
  return time.Truncate(24h);
}

// Names are in lower case, as `GetIndices` lowers its argument before the search. Weeks start on
// Monday: (Weekday + 6) % 7 is the number of days since then, 6 for a Sunday, so 2021-01-03 goes
// back to 2020-12-28. Months and years go back to their first day in the same way: day 31 moves by
// 1 - 31 = -30 days.
constexpr std::array<Interval, 5> Intervals = {{
    {"hourly", [](const Time& time) { return time.Truncate(1h); }, [](const Time& start) { return start + 1h; }},
    {"daily", Midnight, [](const Time& start) { return start + 24h; }},
    {"weekly", [](const Time& time) { return Midnight(time).AddDate(0, 0, -((time.Weekday() + 6) % 7)); },
     [](const Time& start) { return start.AddDate(0, 0, 7); }},
    {"monthly", [](const Time& time) { return Midnight(time).AddDate(0, 0, 1 - time.Day()); },
     [](const Time& start) { return start.AddDate(0, 1, 0); }},
    {"yearly", [](const Time& time) { return Midnight(time).AddDate(0, 0, 1 - YearDay(time)); },
     [](const Time& start) { return start.AddDate(1, 0, 0); }},
}};

/// Always the period of the range's start, and then those up to the period of its end.
Result<std::vector<Time>> Periods(const Interval& interval, const backend::TimeRange& range) {
  const Time last = interval.Start(range.To.UTC());
  std::vector<Time> starts = {interval.Start(range.From.UTC())};
  // With `<=`, a range that ends exactly on the start of a period includes that period. If the
  // range ends before it begins, the loop does not run and the first period stands alone.
  for (Time next = interval.Next(starts.back()); next <= last; next = interval.Next(next)) {
    // Tested before adding, so a full million still passes and the next one fails.
    if (starts.size() == MaxIndices) {
      return ErrTooManyIndices;
    }
    starts.push_back(next);
  }
  return starts;
}

}  // namespace

Result<std::vector<std::string>> GetIndices(std::string_view interval, std::string_view pattern,
                                            const backend::TimeRange& range) {
  if (interval.empty()) {
    // Returned unparsed, so brackets and wildcards stay in the name.
    return std::vector{std::string(pattern)};
  }
  const auto* const found = std::ranges::find(Intervals, text::AsciiLower(interval), &Interval::Name);
  if (found == Intervals.end()) {
    return errors::Format("unsupported interval '%s'", interval);
  }
  const std::vector<Piece> pieces = TRY(ParsePattern(pattern));
  std::vector<std::string> names;
  for (const Time& start : TRY(Periods(*found, range))) {
    // Names are not made unique: an hourly interval with the pattern "[logs-]DD" gives "logs-28"
    // once for each hour of that day.
    names.push_back(FormatDate(pieces, Date(start)));
  }
  return names;
}

}  // namespace lumeris::es
