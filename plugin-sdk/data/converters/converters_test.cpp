/*
 * Runs the ready-made converters over two tables, one of inputs they accept with the cell
 * expected, the other of inputs they refuse with the error message expected. Every value is built
 * from a C++ literal, so the literal's own type decides which case a row tests.
 */
#include "plugin-sdk/data/converters/converters.h"

#include <cmath>
#include <limits>

#include "base/testkit/expect.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::converters {
namespace {

using data::FieldConverter;
using data::Optional;
using data::Value;

// The rows for bytes tell an empty value, which stays a text, from nullptr, which becomes null.
// The last rows show "abc" and nullptr ending as null where the plain converters would fail.
TEST(Converters, GiveCellsOfTheirOutputType) {
  // Expected for 1e19 and NaN, which no int64 can hold. Smallest + 1 is also an input: a double
  // cannot hold it exactly and would round it to Smallest, so that row fails if an integer takes a
  // detour through double.
  constexpr int64_t Smallest = std::numeric_limits<int64_t>::min();
  const std::tuple<FieldConverter, Value, Value> cases[] = {
      {NullableStringFromAny, "x", Optional<std::string>("x")},
      {NullableStringFromAny, int64_t{42}, Optional<std::string>("42")},
      {NullableStringFromAny, true, Optional<std::string>("true")},
      {NullableStringFromAny, nullptr, Optional<std::string>()},
      {NullableStringFromBytes, ToBytes("hi"), Optional<std::string>("hi")},
      {NullableStringFromBytes, Bytes(), Optional<std::string>("")},
      {NullableStringFromBytes, nullptr, Optional<std::string>()},
      {NullableFloat64FromFloat64, 1.5, Optional<double>(1.5)},
      {NullableInt64FromInt64, int64_t{-1}, Optional<int64_t>(-1)},
      {NullableUint64FromUint64, uint64_t{1}, Optional<uint64_t>(1)},
      {NullableBoolFromBool, false, Optional<bool>(false)},
      {NullableBoolFromBool, nullptr, Optional<bool>()},
      {Float64FromNumberOrText, 0.5, 0.5},
      {Float64FromNumberOrText, int64_t{2}, 2.0},
      {Float64FromNumberOrText, "1e3", 1000.0},
      {Int64FromNumberOrText, Smallest + 1, Smallest + 1},
      {Int64FromNumberOrText, "0x1F", int64_t{31}},
      {Int64FromNumberOrText, -3.9, int64_t{-3}},
      {Int64FromNumberOrText, 1e19, Smallest},
      {Int64FromNumberOrText, std::nan(""), Smallest},
      {NullableFloat64FromNumberOrText, "2.5", Optional<double>(2.5)},
      {NullableFloat64FromNumberOrText, "abc", Optional<double>()},
      {NullableInt64FromNumberOrText, 3.9, Optional<int64_t>(3)},
      {NullableInt64FromNumberOrText, nullptr, Optional<int64_t>()},
  };
  for (const auto& [converter, input, cell] : cases) {
    EXPECT_EQ(MUST(converter.Converter(input)), cell);
    // Compares the declared type with that of the expected cell, which catches a constant that
    // names the plain type where its function yields the nullable one.
    EXPECT_EQ(converter.OutputFieldType, cell.Type());
  }
}

// Close types are refused too: 1.5F is a float32 and a bare 1 an int32. The nullable converters
// from number or text have no row here, because they answer such input with null.
TEST(Converters, RefuseOtherInput) {
  const std::tuple<FieldConverter, Value, std::string> cases[] = {
      {NullableStringFromBytes, "hi", R"(expected string input but got type string for value "hi")"},
      {NullableFloat64FromFloat64, 1.5F, R"(expected float64 input but got type float32 for value "1.5")"},
      {NullableInt64FromInt64, 1, R"(expected int64 input but got type int32 for value "1")"},
      {NullableUint64FromUint64, int64_t{1}, R"(expected uint64 input but got type int64 for value "1")"},
      {NullableBoolFromBool, "true", R"(expected bool input but got type string for value "true")"},
      {Float64FromNumberOrText, nullptr, R"(expected float64 input but got type <nil> for value "<nil>")"},
      {Float64FromNumberOrText, "abc", R"(parsing "abc": invalid syntax)"},
      {Int64FromNumberOrText, true, R"(expected float64 input but got type bool for value "true")"},
      {Int64FromNumberOrText, "1.5", R"(parsing "1.5": invalid syntax)"},
  };
  for (const auto& [converter, input, error] : cases) {
    EXPECT_FAILS(converter.Converter(input), error);
  }
}

}  // namespace
}  // namespace lumeris::converters
