/*
 * Pins down how time intervals are read, written and matched. Most cases go in as YAML through
 * `Read` and `Contains`, and refusals are tried as JSON too, by converting the same document. One
 * test compares the matching with a Python script that works out the calendar by itself, and
 * another lets a time zone appear while the process runs. The machine needs `/usr/bin/python3`
 * with its time zones, and the zone file of Berlin.
 */
#include "alertmanager/timeinterval/timeinterval.h"

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/path.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::timeinterval {
namespace {

// For valid documents only, since `MUST` doesn't let a failed read pass. Refusals call
// `yaml::Unmarshal` directly.
TimeInterval Read(std::string_view yaml) {
  TimeInterval interval;
  MUST(yaml::Unmarshal(yaml, interval));
  return interval;
}

// Without a location in the document, the interval is held against the clock that `time` is
// written in, offset included.
bool Contains(std::string_view yaml, std::string_view time) {
  return Read(yaml).ContainsTime(MUST(Time::Parse(layouts::RFC3339, time)));
}

TEST(TimeInterval, ContainsWhatEachOfItsListsContains) {
  EXPECT_TRUE(Contains("{}", "2024-03-05T07:08:09Z"));
  EXPECT_FALSE(Contains("times: []", "2024-03-05T07:08:09Z"));
  // A key without a value is null and counts as absent, unlike the empty list above.
  EXPECT_TRUE(Contains("times: ", "2024-03-05T07:08:09Z"));

  const std::string_view office = "{times: [{start_time: 09:00, end_time: 17:00}], weekdays: ['monday:friday']}";
  EXPECT_TRUE(Contains(office, "2024-03-06T09:00:00Z"));
  // The last second before the end still belongs to the range, and 17:00:00 no longer does.
  EXPECT_TRUE(Contains(office, "2024-03-06T16:59:59+05:00"));
  EXPECT_FALSE(Contains(office, "2024-03-06T17:00:00Z"));
  // A Sunday. Noon passes the list of times, but the weekdays have to pass as well.
  EXPECT_FALSE(Contains(office, "2024-03-10T12:00:00Z"));

  // Only an end of 24:00 takes in the last minute of the day; 23:59 would leave it out.
  EXPECT_TRUE(Contains("times: [{start_time: 00:00, end_time: 24:00}]", "2024-03-05T23:59:59Z"));
  // April has no 31st, so a lone 31 isn't moved to the 30th, while a range that reaches past the
  // end of the month still covers it.
  EXPECT_FALSE(Contains("days_of_month: ['31']", "2024-04-30T12:00:00Z"));
  EXPECT_TRUE(Contains("days_of_month: ['29:31']", "2024-04-30T12:00:00Z"));
  // 13 can be read, but it wraps around to no other month.
  EXPECT_FALSE(Contains("months: ['13']", "2024-12-31T12:00:00Z"));
}

// Computes days, months and clocks by other means, and with another database of time zones.
constexpr std::string_view Witness = R"(
import calendar, datetime, json, sys, zoneinfo

def covers(ranges, value, read=int):
    ends = [[read(end) for end in text.split(":")] for text in ranges]
    return any(value in range(begin_end[0], begin_end[-1] + 1) for begin_end in ends)

def contains(interval, seconds):
    now = datetime.datetime.fromtimestamp(seconds, zoneinfo.ZoneInfo(interval["location"]))
    days = [None, *range(1, calendar.monthrange(now.year, now.month)[1] + 1)]
    weekdays = ["sunday", "monday", "tuesday", "wednesday", "thursday", "friday", "saturday"]
    day = lambda text: int(text) if int(text) > 0 else days[int(text)]
    return (
        any(time["start_time"] <= now.strftime("%H:%M") < time["end_time"] for time in interval["times"])
        and covers(interval["days_of_month"], now.day, day)
        and covers(interval["months"], now.month)
        and covers(interval["weekdays"], now.isoweekday() % 7, weekdays.index)
        and covers(interval["years"], now.year)
    )

question = json.load(sys.stdin)
for interval in question["intervals"]:
    print("".join(str(int(contains(interval, seconds))) for seconds in question["seconds"]))
)";

// Tries 3 rules in 8 zones, so 24 intervals. Each gives one line of 0 and 1, with one digit for
// each instant. Both sides must go through intervals and instants in the same order, because the
// answers are compared as one text.
TEST(TimeInterval, AgreesWithAnotherCalendarInEveryZone) {
  // Each rule fills in all the lists, because the script looks up every key without a default.
  // Times need two digits for the hour, as the script compares them as text, where "24:00" comes
  // after "23:59". The day -28 is the 1st in February 2025 and the 4th in a month of 31 days.
  const std::vector<std::string_view> rules{
      R"("times":[{"start_time":"00:00","end_time":"24:00"}],"days_of_month":["1:-1"],"weekdays":["sunday"],)"
      R"("months":["1:12"],"years":["2023:2025"])",
      R"("times":[{"start_time":"00:00","end_time":"03:30"},{"start_time":"22:15","end_time":"24:00"}],)"
      R"("days_of_month":["-7:-1","1"],"weekdays":["sunday:saturday"],"months":["2:4","10:11"],"years":["2024"])",
      R"("times":[{"start_time":"01:00","end_time":"23:00"}],"days_of_month":["25:-2","-28"],)"
      R"("weekdays":["monday:wednesday","saturday"],"months":["1:12"],"years":["2024:2025"])"};
  std::vector<json::Value> intervals;
  // Whole hours alone wouldn't reveal mistakes in the minutes: St_Johns is half an hour off them,
  // and Lord_Howe shifts its clocks by 30 minutes.
  for (const std::string_view zone : {"UTC", "Europe/Berlin", "America/St_Johns", "Australia/Lord_Howe", "Asia/Dhaka",
                                      "Pacific/Apia", "America/Sao_Paulo", "Africa/Casablanca"}) {
    for (const std::string_view rule : rules) {
      // A rule is just the inside of an object, so that the location can be added after it.
      intervals.push_back(MUST(json::Parse(text::Format(R"({%s,"location":"%s"})", rule, zone))));
    }
  }
  std::vector<int64_t> seconds;
  // The step is 7:07:53 and has no common factor with the length of a day, so the samples drift
  // through the clock instead of repeating a few times of day.
  for (int64_t at = 1672531200; at < 1767225600; at += 25673) {  // From 2023 to 2025, at all times of the day.
    seconds.push_back(at);
  }

  std::string answers;
  for (const json::Value& written : intervals) {
    TimeInterval interval;
    ASSERT_OK(json::FromValue(written, interval));
    for (const int64_t at : seconds) {
      answers += interval.ContainsTime(Time::FromUnix(at)) ? '1' : '0';
    }
    // Matches the line break that `print` adds after each interval.
    answers += '\n';
  }
  const std::string question = MUST(json::Marshal(
      json::Value::Object({{"intervals", MUST(json::ToValue(intervals))}, {"seconds", MUST(json::ToValue(seconds))}})));
  const testkit::Outcome outcome =
      testkit::Run({.Arguments = {"/usr/bin/python3", "-c", std::string(Witness)}, .Input = question});
  // Compared inside `EXPECT_TRUE`, so that a failure shows the start of the script's output and
  // not two very long texts.
  EXPECT_TRUE(outcome.Output == answers) << outcome.Output.substr(0, 1000);
}

TEST(TimeInterval, RefusesWhatCannotBeMeant) {
  // Messages quote ranges in lower case because the text is lowered before it is parsed. Spaces
  // aren't trimmed, which is why `Monday :friday` fails.
  const std::vector<std::pair<std::string_view, std::string_view>> cases{
      {"weekdays: [funday]", "funday is not a valid weekday"},
      {"weekdays: ['1']", "1 is not a valid weekday"},
      {"weekdays: ['Monday :friday']", "monday  is not a valid weekday"},
      {"weekdays: ['saturday:SUNDAY']", "start day cannot be before end day"},
      {"weekdays: ['Monday:friday:sunday']", "couldn't parse range monday:friday:sunday, invalid format"},
      {"days_of_month: ['0']", "0 is not a valid day of the month: out of range"},
      {"days_of_month: ['1:32']", "32 is not a valid day of the month: out of range"},
      {"days_of_month: ['-5:5']", "end day must be negative if start day is negative"},
      {"days_of_month: ['-1:-3']", "end day -3 is always before start day -1"},
      {"days_of_month: ['28:-1']", "end day -1 is always before start day 28"},
      {"days_of_month: [x]", R"(parsing "x": invalid syntax)"},
      {"months: [smarch]", "smarch is not a valid month"},
      {"months: ['December:january']", "end month january is before start month december"},
      {"months: ['13:1']", "end month january is before start month "},
      {"years: ['2022:2020']", "end year 2020 is before start year 2022"},
      {"times: [{start_time: 09:00}]", "both start and end times must be provided"},
      {"times: [{start_time: 9:00, end_time: 10:00}]", "couldn't parse timestamp 9:00, invalid format"},
      {"times: [{start_time: 09:00, end_time: 24:01}]", "couldn't parse timestamp 24:01, invalid format"},
      {"times: [{start_time: 09:60, end_time: 10:00}]", "couldn't parse timestamp 09:60, invalid format"},
      {"times: [{start_time: 22:00, end_time: 02:00}]", "start time cannot be equal or greater than end time"},
      {"times: [{start_time: 22:00, end_time: 22:00}]", "start time cannot be equal or greater than end time"},
  };
  for (const auto& [document, message] : cases) {
    TimeInterval interval;
    EXPECT_FAILS(yaml::Unmarshal(document, interval), std::string(message)) << document;
    // The same document as JSON must fail with the same message, so a check that only one format
    // makes would show up here.
    const std::string asJson = MUST(json::Marshal(MUST(yaml::Parse(document)).ToJson()));
    EXPECT_FAILS(json::Unmarshal(asJson, interval), std::string(message)) << asJson;
  }
}

// Reading and writing work without the zone; only matching needs it. The same interval must match
// once the file is there, so a failed lookup may not be remembered.
TEST(TimeInterval, ContainsNothingUntilItsZoneIsInstalled) {
  const testkit::TempFolder folder;
  const testkit::ScopedEnv variable("TZDIR", folder.Path());
  // A new name each time, because the process remembers the zones that it has found.
  const std::string zone(path::Base(folder.Path()));
  const std::string json = text::Format(R"({"location":%q})", zone);
  const auto interval = MUST(json::Unmarshal<TimeInterval>(json));
  EXPECT_EQ(MUST(json::Marshal(interval)), json);
  EXPECT_FALSE(interval.ContainsTime(Time::FromUnix(0)));
  // The data of Berlin under the new name. With no lists in the interval, any instant matches as
  // soon as the zone loads.
  folder.Write(zone, MUST(os::ReadFile("/usr/share/zoneinfo/Europe/Berlin")));
  EXPECT_TRUE(interval.ContainsTime(Time::FromUnix(0)));
}

TEST(TimeInterval, HasNoEmptyItems) {
  for (const std::string_view list : {"times", "weekdays", "days_of_month", "months", "years"}) {
    TimeInterval interval;
    // The dash has nothing after it, which makes the item null. `CheckItems` refuses it before the
    // type of the list gets to read it.
    EXPECT_FAILS(yaml::Unmarshal(text::Format("%s:\n- ", list), interval),
                 text::Format("yaml: line 1: %s has an empty item", list));
    // In JSON the types refuse null themselves, each in its own words, so only the failure is
    // checked.
    EXPECT_FALSE(json::Unmarshal(text::Format(R"({%q:[null]})", list), interval).Ok()) << list;
  }
}

TEST(TimeInterval, IsWrittenAsItIsRead) {
  // Already in the form that the writer gives, so it must come back unchanged. The empty list of
  // years must not vanish as an absent one would.
  const std::string yaml = R"(times:
- start_time: '09:00'
  end_time: '24:00'
weekdays: ['monday:friday', sunday]
days_of_month: ['1:15', '-1']
months: ['6:8']
years: []
location: Europe/Berlin
)";
  const std::string_view json =
      R"({"times":[{"start_time":"09:00","end_time":"24:00"}],"weekdays":["monday:friday","sunday"],)"
      R"("days_of_month":["1:15","-1"],"months":["6:8"],"years":[],"location":"Europe/Berlin"})";

  EXPECT_EQ(MUST(yaml::Marshal(Read(yaml))), yaml);
  EXPECT_EQ(MUST(json::Marshal(Read(yaml))), json);
  EXPECT_EQ(MUST(yaml::Marshal(MUST(json::Unmarshal<TimeInterval>(json)))), yaml);
  // Other spellings settle into one: weekdays in lower case, months as numbers, and no key for a
  // null list.
  EXPECT_EQ(MUST(json::Marshal(Read("{weekdays: ['Monday:FRIDAY'], months: ['June:august'], times: null}"))),
            R"({"weekdays":["monday:friday"],"months":["6:8"]})");

  // JSON may give days and years as plain numbers, but they are written as strings.
  EXPECT_EQ(MUST(json::Marshal(MUST(json::Unmarshal<TimeInterval>(R"({"days_of_month":[-1],"years":[2024]})")))),
            R"({"days_of_month":["-1"],"years":["2024"]})");

  TimeInterval interval;
  // The new range starts as 0:0, so only its end is no weekday. Reading can't produce such a
  // range, but code can.
  interval.Weekdays.emplace().emplace_back().End = 7;
  EXPECT_FAILS(yaml::Marshal(interval), std::string("unable to convert 7 into weekday string"));
}

}  // namespace
}  // namespace lumeris::alertmanager::timeinterval
