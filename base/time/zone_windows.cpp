/*
 * Makes zones of two kinds and converts between instants and wall-clock readings. A zone without
 * rules has one constant offset, and the conversions only add or subtract it. A zone with rules is
 * the machine's own, for which they go through SYSTEMTIME and ask the system. Zones are never
 * freed, so references to them stay valid.
 */
#include <windows.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "base/time/zone.h"

namespace lumeris {

/// The rules of the machine's own zone, which the system applies. It knows no other ones by name.
struct Zone::Rules {};

namespace {

constexpr int SecondsPerDay = 86400;
constexpr int64_t TicksPerSecond = 10'000'000;
constexpr int64_t From1601To1970 = 11'644'473'600;

SYSTEMTIME ToSystemTime(int64_t seconds) {
  const auto ticks = static_cast<ULONGLONG>((seconds + From1601To1970) * TicksPerSecond);
  // FILETIME holds its 64-bit count as two halves of 32 bits.
  const FILETIME time{.dwLowDateTime = static_cast<DWORD>(ticks), .dwHighDateTime = static_cast<DWORD>(ticks >> 32)};
  SYSTEMTIME fields{};
  FileTimeToSystemTime(&time, &fields);
  return fields;
}

int64_t ToSeconds(const SYSTEMTIME& fields) {
  FILETIME time{};
  SystemTimeToFileTime(&fields, &time);
  const uint64_t ticks = uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime;
  return static_cast<int64_t>(ticks) / TicksPerSecond - From1601To1970;
}

}  // namespace

Zone::Zone(std::string name, Period constant, const Rules* rules)
    : name(std::move(name)), constant(constant), rules(rules) {}

const Zone& Zone::UTC() {
  static const Zone* utc = new Zone("UTC", {0, "UTC"}, nullptr);
  return *utc;
}

const Zone& Zone::Local() {
  // Rules has no content here; that the pointer is not null is what sends At and InstantOf to the
  // system.
  static const Zone* local = new Zone("Local", {}, new Rules);
  return *local;
}

const Zone& Zone::Fixed(int offset) {
  static std::mutex mutex;
  static auto* const known = new std::map<int, const Zone*>;
  offset = std::clamp(offset, -SecondsPerDay, SecondsPerDay);
  const std::lock_guard lock(mutex);
  // A new offset gets a null entry, and the reference lets the assignment below fill it in the
  // map.
  const Zone*& zone = (*known)[offset];
  if (zone == nullptr) {
    zone = offset == 0 ? &UTC() : new Zone("", {offset, ""}, nullptr);
  }
  return *zone;
}

Zone::Period Zone::At(int64_t unixSeconds) const {
  if (rules == nullptr) {
    return constant;
  }
  const SYSTEMTIME instant = ToSystemTime(unixSeconds);
  SYSTEMTIME wall{};
  SystemTimeToTzSpecificLocalTime(nullptr, &instant, &wall);
  // Both readings are counted as if they were UTC, so their difference is the offset: 01:00 on the
  // wall at instant 0 gives 3600.
  return {static_cast<int>(ToSeconds(wall) - unixSeconds), ""};
}

int64_t Zone::InstantOf(int64_t wallSeconds) const {
  if (rules == nullptr) {
    return wallSeconds - constant.Offset;
  }
  const SYSTEMTIME wall = ToSystemTime(wallSeconds);
  SYSTEMTIME instant{};
  TzSpecificLocalTimeToSystemTime(nullptr, &wall, &instant);
  return ToSeconds(instant);
}

}  // namespace lumeris
