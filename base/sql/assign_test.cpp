/*
 * Checks `ConvertAssign` from the outside, comparing the variable's printed value or the error's
 * full text. One test goes through the kinds of source and destination, the other follows one
 * optional through success, failure and NULL.
 */
#include "base/sql/assign.h"

#include "base/testkit/expect.h"
#include "base/text/numbers.h"

namespace lumeris::sql {
namespace {

using records::Ref;

/// What a variable holds after the value has been stored, or the error.
template <class T>
std::string Stored(const Value& value, T variable = {}) {
  // The error's text stands in for the value, so one comparison covers both outcomes.
  const Result<> stored = ConvertAssign(Ref::To(variable), value);
  return stored.Ok() ? text::Format("%v", variable) : std::string(stored.Err().Text());
}

TEST(AssignTest, ConvertsByWayOfTheText) {
  const Value time = MUST(Value::ParseTime("2024-03-05 07:08:09.5+02:00"));

  EXPECT_EQ(Stored<std::string>(42), "42");
  EXPECT_EQ(Stored<std::string>(0.1), "0.1");
  EXPECT_EQ(Stored<std::string>(1e6), "1e+06");
  EXPECT_EQ(Stored<std::string>(true), "true");
  EXPECT_EQ(Stored<std::string>(time), "2024-03-05T07:08:09.5+02:00");
  EXPECT_EQ(Stored<std::string>(Value::FromBytes("a")), "a");
  EXPECT_EQ(Stored<std::string>(nullptr), "unsupported Scan, storing a value of type NULL into type string");

  EXPECT_EQ(Stored<int16_t>("-12"), "-12");
  EXPECT_EQ(Stored<int16_t>("70000"), "converting a value of type string (\"70000\") to int16: value out of range");
  EXPECT_EQ(Stored<int16_t>("abc"), "converting a value of type string (\"abc\") to int16: invalid syntax");
  // "-1" parses well as a signed number; it is the store into eight unsigned bits that fails,
  // hence a range error and not a syntax error.
  EXPECT_EQ(Stored<uint8_t>(-1), "converting a value of type int64 (\"-1\") to uint8: value out of range");
  EXPECT_EQ(Stored<int64_t>(nullptr), "converting a value of type NULL (\"<nil>\") to int64: invalid syntax");
  EXPECT_EQ(Stored<double>(Value::FromBytes("12.50")), "12.5");

  EXPECT_EQ(Stored<bool>(1), "true");
  EXPECT_EQ(Stored<bool>("true"), "true");
  EXPECT_EQ(Stored<bool>(2), "sql: cannot convert 2 to a boolean");
  EXPECT_EQ(Stored<Time>("2024-03-05"), "unsupported Scan, storing a value of type string into type Time");

  // Starts with content, to show that NULL overwrites it.
  Bytes bytes = ToBytes("old");
  EXPECT_OK(ConvertAssign(Ref::To(bytes), nullptr));
  EXPECT_EQ(AsText(bytes), "");
  // A `Value` takes the source whole, still a time, rather than its text.
  Value any;
  EXPECT_OK(ConvertAssign(Ref::To(any), time));
  EXPECT_EQ(any, time);
}

TEST(AssignTest, AnOptionalIsEmptyForNullAndKeptOnFailure) {
  std::optional<int16_t> number;
  EXPECT_OK(ConvertAssign(Ref::To(number), "12"));
  // 70000 is beyond the 32767 of an int16_t. The conversion fills a fresh value first, so the 12
  // stays.
  EXPECT_FAILS(ConvertAssign(Ref::To(number), 70000), text::ErrRange);
  EXPECT_EQ(number, 12);
  EXPECT_OK(ConvertAssign(Ref::To(number), nullptr));
  EXPECT_FALSE(number);
}

}  // namespace
}  // namespace lumeris::sql
