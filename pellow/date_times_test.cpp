/*
 * Compares the encoders' bytes, as hex, with fixed strings, and reads hand-made datetime bytes
 * back. The cases sit at the edges of the forms: years outside 1 to 9999, the last day of
 * smalldatetime, fractions that must be cut and offsets that move the date.
 */
#include "pellow/date_times.h"

#include "base/crypto/encoding.h"
#include "base/testkit/expect.h"
#include "base/text/byte_order.h"

namespace lumeris::pellow {
namespace {

/// What an encoder writes.
template <class... Args>
std::string Encoded(auto encode, const Args&... args) {
  std::string out;
  encode(out, args...);
  return crypto::HexEncode(out);
}

Time At(std::string_view text) {
  return MUST(Time::ParseDatabaseText(text, Zone::UTC()));
}

// In the first row, 01:00 is 3600 * 300 = 1080000 ticks, or c07a1000. Its offset form holds 23:00
// of the day before, since that one is in UTC, and ends in 7800 for 120 minutes.
TEST(DateTimesTest, WritesTheWallClockCutToWhatTheFormHolds) {
  const Time yearZero = Time::FromCivil({.Year = 0, .Month = 12, .Day = 31}, Zone::UTC());
  const Time tooLate = Time::FromCivil({.Year = 10000}, Zone::UTC());
  const struct {
    lumeris::Time Time;
    std::string DateTime;
    std::string DateTime2;       ///< To seven places.
    std::string DateTimeOffset;  ///< To four places.
  } cases[] = {
      {At("2020-01-01 01:00:00+02:00"), "35ab0000c07a1000", "0068c4610890400b", "00475a318f400b7800"},
      {At("1955-11-05 12:34:56.999999999-05:00"), "ac4f00006b5acf00", "7fae1d776907e50a", "0f5bba2507e50ad4fe"},
      {At("9999-12-31 23:59:59.9999999"), "7f242d00ff818b01", "ffbf692ac9dab937", "ff977f33dab9370000"},
      {At("1700-06-01 12:00:00"), "462effff00000000", "00e03495649a7809", "00ccbf199a78090000"},
      {yearZero, "462effff00000000", "0000000000000000", "000000000000000000"},
      {tooLate, "7f242d00ff818b01", "ffbf692ac9dab937", "ff977f33dab9370000"},
  };
  for (const auto& [time, dateTime, dateTime2, dateTimeOffset] : cases) {
    EXPECT_EQ(Encoded(EncodeDateTime, time), dateTime) << time.String();
    EXPECT_EQ(Encoded(EncodeDateTime2, time, 7), dateTime2) << time.String();
    // Five clock bytes, ten hex digits, come before the date at seven places, so the rest is what
    // EncodeDate must write.
    EXPECT_EQ(Encoded(EncodeDate, time), dateTime2.substr(10)) << time.String();
    EXPECT_EQ(Encoded(EncodeDateTimeOffset, time, 4), dateTimeOffset) << time.String();
  }
}

// Scale 0 gives 45296 seconds, or f0b000. The nines must not round up to second 57, and the length
// grows at scales 3 and 5.
TEST(DateTimesTest, CutsClockTimesToTheScale) {
  const Civil clock{.Hour = 12, .Minute = 34, .Second = 56, .Nanosecond = 999'999'999};
  const std::string expected[] = {"f0b000",   "69e906",     "231e45",     "672db302",
                                  "0fc6ff1a", "9fbcfd0d01", "3f5ee98b0a", "7fae1d7769"};
  for (int scale = 0; scale <= MaxTimeScale; ++scale) {
    EXPECT_EQ(Encoded(EncodeTime, clock, scale), expected[scale]) << scale;
  }
}

TEST(DateTimesTest, SmallDateTimesEndIn2079) {
  const auto encoded = [](std::string_view text) {
    std::string out;
    MUST(EncodeDateTim4(out, At(text)));
    return crypto::HexEncode(out);
  };
  EXPECT_EQ(encoded("1955-11-05 12:34:56.999"), "ac4ff202");
  EXPECT_EQ(encoded("2020-01-01 01:00:00+02:00"), "35ab3c00");
  EXPECT_EQ(encoded("1899-12-31 23:59:59"), "00000000");
  // The largest day, 65535, and minute 1439.
  EXPECT_EQ(encoded("2079-06-06 23:59:59"), "ffff9f05");

  std::string out;
  EXPECT_FAILS(EncodeDateTim4(out, At("2079-06-07")), "mssql: the time is out of range for smalldatetime");
  // A refused time must leave no partial value behind.
  EXPECT_EQ(out, "");
}

TEST(DateTimesTest, ReadsThirdsOfAHundredthAsServersShowThem) {
  const std::pair<uint32_t, std::string> cases[] = {{0, ".000"}, {1, ".003"}, {2, ".007"}, {299, ".997"}};
  for (const auto& [ticks, fraction] : cases) {
    // Four zero bytes are the day count of 1900-01-01; the ticks complete the eight bytes.
    std::string bytes(4, '\0');
    text::AppendLittleEndian(bytes, ticks);
    EXPECT_EQ(MUST(DecodeDateTime(bytes)).Format("%3F"), fraction);
  }
}

}  // namespace
}  // namespace lumeris::pellow
