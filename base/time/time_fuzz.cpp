/*
 * Feeds arbitrary bytes to the parsers, formatters and arithmetic of times and durations. What
 * parses must come back unchanged after being printed and parsed again; text that does not parse
 * is simply passed over. Each input goes through all three checks, as text for the first two and
 * as raw numbers for the last. A broken rule aborts the process, which the fuzzer records as a
 * crash.
 */
#include <cstdlib>
#include <cstring>

#include "base/time/duration_text.h"
#include "base/time/time.h"

namespace lumeris {
namespace {

void Require(bool holds) {
  if (!holds) {
    std::abort();
  }
}

void CheckDurations(std::string_view text) {
  if (const Result<Duration> duration = ParseExtendedDuration(text)) {
    Require(MUST(ParsePlainDuration(FormatDuration(*duration))) == *duration);
  }
  if (const Result<Duration> duration = ParseMetricsDuration(text)) {
    Require(MUST(ParseMetricsDuration(FormatMetricsDuration(*duration))) == *duration);
  }
}

void CheckTimes(std::string_view text, const Zone& zone) {
  if (const Result<Time> time = Time::Parse(layouts::RFC3339, text)) {
    // The times are compared and not the texts, since one instant can be written in several ways.
    Require(MUST(Time::Parse(layouts::RFC3339, time->Format(layouts::RFC3339Nano))) == *time);
    Require(MUST(Time::ParseDatabaseText(text, zone)) == *time);
  }
  Time::ParseDatabaseText(text, zone).Ignore();
  Time::Parse("%a %b %e %y %H:%M:%S %z %Z", text, zone).Ignore();
}

// Numbers from outside, however large, must not overflow anywhere.
void CheckArithmetic(std::string_view bytes, const Zone& zone) {
  int64_t numbers[3] = {};
  // Three numbers need exactly 24 bytes; an input of another length skips the arithmetic.
  if (bytes.size() == sizeof numbers) {
    std::memcpy(numbers, bytes.data(), sizeof numbers);
    const Duration span(numbers[2]);
    const auto count = static_cast<int>(numbers[2]);
    const Time time = Time::FromUnix(numbers[0], numbers[1]).In(zone);
    Require(!(time + span).Truncate(span).AddDate(count, count, count).String().empty());
    const Time same = time;
    Require(same - time == 0s);
  }
}

}  // namespace
}  // namespace lumeris

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const lumeris::Zone* const zone = MUST(lumeris::Zone::Load("America/St_Johns"));
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  lumeris::CheckDurations(text);
  lumeris::CheckTimes(text, *zone);
  lumeris::CheckArithmetic(text, *zone);
  return 0;
}
