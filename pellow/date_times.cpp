/*
 * Turns times into little-endian counts of days and clock units, and back. A full time is first
 * split by WallClock into days since 0001-01-01 and a clock within that day; days that a form
 * can't hold are then clamped or refused before bytes are appended. Decoders read the counts back
 * and end in At, which checks their range and builds the time.
 */
#include "pellow/date_times.h"

#include <cstdlib>

#include "base/text/byte_order.h"
#include "pellow/errors.h"

namespace lumeris::pellow {
namespace {

constexpr int64_t SecondsPerDay = 86400;
constexpr int64_t NanosecondsPerSecond = 1'000'000'000;
constexpr int64_t TicksPerSecond = 300;

// Days are counted from 0001-01-01.
constexpr int64_t DaysTo1753 = 639905;
constexpr int64_t DaysTo1900 = 693595;
constexpr int64_t DaysTo1970 = 719162;
constexpr int64_t LastDay = 3652058;  // 9999-12-31

constexpr int MaxOffsetMinutes = 14 * 60;

// Indexed by 9 - scale, which gives the nanoseconds in one unit: 100 at scale 7, a whole second at
// scale 0.
constexpr int64_t PowersOfTen[] = {1,       10,        100,        1000,        10'000,
                                   100'000, 1'000'000, 10'000'000, 100'000'000, 1'000'000'000};

struct DayAndClock {
  int64_t Days = 0;
  int64_t Seconds = 0;
  int64_t Nanoseconds = 0;
};

// Rounds down to the day even before year 1, so Seconds stays within 0 to 86399: -1 wall seconds
// become day -1 and second 86399, where plain division would give day 0.
DayAndClock WallClock(const Time& time) {
  const int64_t wallSeconds = time.Unix() + time.Offset() + DaysTo1970 * SecondsPerDay;
  const int64_t days = wallSeconds / SecondsPerDay - (wallSeconds % SecondsPerDay < 0 ? 1 : 0);
  return {days, wallSeconds - days * SecondsPerDay, time.Nanosecond()};
}

/// The clock within the years 1 to 9999.
DayAndClock DateTime2(const Time& time) {
  const DayAndClock wall = WallClock(time);
  if (wall.Days < 0) {
    return {};
  }
  if (wall.Days > LastDay) {
    // The last step of 100 ns, the finest that scale 7 can hold.
    return {LastDay, SecondsPerDay - 1, NanosecondsPerSecond - 100};
  }
  return wall;
}

void AppendBytes(std::string& out, uint64_t value, size_t size) {
  for (size_t i = 0; i < size; ++i) {
    out += static_cast<char>(value >> (8 * i));
  }
}

uint64_t ReadBytes(std::string_view bytes) {
  uint64_t value = 0;
  for (size_t i = bytes.size(); i > 0; --i) {
    value = value << 8U | static_cast<unsigned char>(bytes[i - 1]);
  }
  return value;
}

// Cuts and never rounds, so 23:59:59.999999999 can't become a 24:00 that At would refuse. The
// largest count at scale 7, 863,999,999,999, fits into five bytes.
void AppendClock(std::string& out, int64_t seconds, int64_t nanoseconds, int scale) {
  AppendBytes(out, (seconds * NanosecondsPerSecond + nanoseconds) / PowersOfTen[9 - scale], TimeSize(scale));
}

int64_t ReadClock(std::string_view bytes, int scale) {
  return static_cast<int64_t>(ReadBytes(bytes)) * PowersOfTen[9 - scale];
}

// The clock is in nanoseconds since midnight. A full day or more is refused instead of spilling
// into the next date.
Result<Time> At(int64_t days, int64_t nanoseconds) {
  if (days < 0 || days > LastDay || nanoseconds >= SecondsPerDay * NanosecondsPerSecond) {
    return BrokenStream("Invalid date or time");
  }
  return Time::FromUnix((days - DaysTo1970) * SecondsPerDay, nanoseconds).UTC();
}

}  // namespace

void EncodeDateTime(std::string& out, const Time& time) {
  const DayAndClock wall = WallClock(time);
  int64_t days = wall.Days;
  int64_t ticks = wall.Seconds * TicksPerSecond + wall.Nanoseconds * TicksPerSecond / NanosecondsPerSecond;
  if (days < DaysTo1753) {
    days = DaysTo1753;
    ticks = 0;
  } else if (days > LastDay) {
    days = LastDay;
    ticks = SecondsPerDay * TicksPerSecond - 1;
  }
  // Days before 1900 are negative and wrap to two's complement, which DecodeDateTime reads back as
  // int32: 1753-01-01 is -53690.
  text::AppendLittleEndian(out, static_cast<uint32_t>(days - DaysTo1900));
  text::AppendLittleEndian(out, static_cast<uint32_t>(ticks));
}

// Adding 3 before dividing by 6 rounds to the nearest millisecond: tick 1 gives 23 / 6 = 3, tick 2
// gives 43 / 6 = 7.
Result<Time> DecodeDateTime(std::string_view bytes) {
  const int64_t days = text::ReadLittleEndian<int32_t>(bytes);
  const int64_t ticks = text::ReadLittleEndian<uint32_t>(bytes.substr(4));
  // Servers show thirds of a hundredth as .003 and .007.
  const int64_t milliseconds = (ticks % TicksPerSecond * 20 + 3) / 6;
  return At(DaysTo1900 + days, ticks / TicksPerSecond * NanosecondsPerSecond + milliseconds * 1'000'000);
}

Result<> EncodeDateTim4(std::string& out, const Time& time) {
  const DayAndClock wall = WallClock(time);
  const int64_t days = wall.Days - DaysTo1900;
  // Checked before anything is appended, so a failure leaves `out` as it was.
  if (days > UINT16_MAX) {
    return errors::New("mssql: the time is out of range for smalldatetime");
  }
  text::AppendLittleEndian(out, static_cast<uint16_t>(days < 0 ? 0 : days));
  // The clock is zeroed along with the day, so that an earlier time becomes the very start of
  // 1900.
  text::AppendLittleEndian(out, static_cast<uint16_t>(days < 0 ? 0 : wall.Seconds / 60));
  return {};
}

Result<Time> DecodeDateTim4(std::string_view bytes) {
  const int64_t minutes = text::ReadLittleEndian<uint16_t>(bytes.substr(2));
  return At(DaysTo1900 + text::ReadLittleEndian<uint16_t>(bytes), minutes * 60 * NanosecondsPerSecond);
}

void EncodeDate(std::string& out, const Time& time) {
  AppendBytes(out, DateTime2(time).Days, DateSize);
}

Result<Time> DecodeDate(std::string_view bytes) {
  return At(static_cast<int64_t>(ReadBytes(bytes)), 0);
}

void EncodeTime(std::string& out, const Civil& clock, int scale) {
  AppendClock(out, clock.Hour * 3600 + clock.Minute * 60 + clock.Second, clock.Nanosecond, scale);
}

Result<Time> DecodeTime(std::string_view bytes, int scale) {
  return At(0, ReadClock(bytes, scale));
}

void EncodeDateTime2(std::string& out, const Time& time, int scale) {
  const DayAndClock wall = DateTime2(time);
  AppendClock(out, wall.Seconds, wall.Nanoseconds, scale);
  AppendBytes(out, wall.Days, DateSize);
}

Result<Time> DecodeDateTime2(std::string_view bytes, int scale) {
  const size_t clock = TimeSize(scale);
  return At(static_cast<int64_t>(ReadBytes(bytes.substr(clock))), ReadClock(bytes.substr(0, clock), scale));
}

void EncodeDateTimeOffset(std::string& out, const Time& time, int scale) {
  // Clock and date are written in UTC here, and clamped there; the offset follows in minutes.
  EncodeDateTime2(out, time.UTC(), scale);
  text::AppendLittleEndian(out, static_cast<uint16_t>(time.Offset() / 60));
}

Result<Time> DecodeDateTimeOffset(std::string_view bytes, int scale) {
  const size_t offsetAt = bytes.size() - 2;
  const int offset = text::ReadLittleEndian<int16_t>(bytes.substr(offsetAt));
  if (std::abs(offset) > MaxOffsetMinutes) {
    return BrokenStream("Invalid offset of a time: %d", offset);
  }
  return TRY(DecodeDateTime2(bytes.substr(0, offsetAt), scale)).In(Zone::Fixed(offset * 60));
}

}  // namespace lumeris::pellow
