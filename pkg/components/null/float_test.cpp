#include "pkg/components/null/float.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/json/json.h"
#include "base/sql/value.h"

namespace lumeris::null {
namespace {

TEST(NullFloat, WrittenForms) {
  const std::vector<Float> numbers{{}, FloatFrom(std::nan("")), FloatFrom(-INFINITY), FloatFrom(1e21), FloatFrom(1e-7)};
  EXPECT_EQ(MUST(json::Marshal(numbers)), "[null,null,null,1000000000000000000000,0.0000001]");
  EXPECT_EQ(FloatFrom(1.5).String(), "1.500");
  EXPECT_EQ(FloatFrom(1.5).FullString(), "1.500000");
  EXPECT_EQ(Float().String(), "null");
  EXPECT_EQ(Float().MarshalText(), "");
}

TEST(NullFloat, ReadsJson) {
  const struct {
    std::string_view text;
    std::string_view number;
    bool fails;
  } cases[] = {
      {"2.5", "2.500", false},  {"null", "null", false}, {R"({"Float64":3,"Valid":false})", "3.000", false},
      {R"("2")", "null", true}, {"[2]", "null", true},   {R"({"Float64":"3"})", "null", true},
  };
  for (const auto& each : cases) {
    Float number = FloatFrom(9);
    EXPECT_EQ(!json::Unmarshal(each.text, number), each.fails) << each.text;
    EXPECT_EQ(number.String(), each.number) << each.text;
  }
}

TEST(NullFloat, ReadsTextsAndColumns) {
  Float number = FloatFrom(9);
  EXPECT_FALSE(number.UnmarshalText("x"));
  EXPECT_FALSE(number.Valid);
  MUST(number.UnmarshalText("1e2"));
  EXPECT_EQ(number, FloatFrom(100));
  MUST(number.UnmarshalText("null"));
  EXPECT_FALSE(number.Valid);

  MUST(number.Scan("0.5"));
  EXPECT_EQ(number, FloatFrom(0.5));
  MUST(number.Scan(nullptr));
  sql::Value stored = 1;
  MUST(number.ToValue(stored));
  EXPECT_TRUE(stored.IsNull());
}

}  // namespace
}  // namespace lumeris::null
