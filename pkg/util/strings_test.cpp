#include "pkg/util/strings.h"

#include <limits>

#include "base/testkit/expect.h"
#include "base/time/time.h"
#include "pkg/util/maputil/maputil.h"
#include "pkg/util/shortid.h"

namespace lumeris::util {
namespace {

TEST(Strings, Fallbacks) {
  EXPECT_EQ(StringsFallback3("a", "b", "c"), "a");
  EXPECT_EQ(StringsFallback3("", "b", "c"), "b");
  EXPECT_EQ(StringsFallback3("", "", "c"), "c");
}

TEST(Strings, SplitString) {
  EXPECT_THAT(SplitString(""), testing::IsEmpty());
  EXPECT_THAT(SplitString(",a, b\tc,,d "), testing::ElementsAre("a", "b", "c", "d"));
  EXPECT_THAT(SplitAtCommas(" a b,, c\t"), testing::ElementsAre("a b", "c"));
}

TEST(Strings, ToCamelCase) {
  EXPECT_EQ(ToCamelCase("secure_json-data"), "secureJsonData");
  EXPECT_EQ(ToCamelCase("Org__éID_"), "OrgÉID");
}

TEST(Strings, GetAgeStringNamesTheLargestWholeUnit) {
  const Time now = Time::FromUnix(1'700'000'000);
  const std::pair<Duration, std::string_view> cases[] = {
      {-2h, "< 1 minute"},      {59s, "< 1 minute"},   {90s, "1 minute"},        {59min, "59 minutes"},
      {2h, "2 hours"},          {24h, "1 day"},        {43799min, "30 days"},    {45 * 24h, "1 month"},
      {364 * 24h, "11 months"}, {365 * 24h, "1 year"}, {3653 * 24h, "10 years"},
  };
  for (const auto& [age, text] : cases) {
    EXPECT_EQ(GetAgeString(now - age, now), text);
  }
  EXPECT_EQ(GetAgeString(Time()), "?");
}

TEST(Strings, ByteCountSI) {
  const std::pair<int64_t, std::string_view> cases[] = {
      {-5000, "-5000 B"},     {999, "999 B"},        {1000, "1.0 kB"},
      {999'999, "1000.0 kB"}, {1'500'000, "1.5 MB"}, {std::numeric_limits<int64_t>::max(), "9.2 EB"},
  };
  for (const auto& [count, text] : cases) {
    EXPECT_EQ(ByteCountSI(count), text);
  }
}

TEST(ShortUID, Validity) {
  const std::string generated = GenerateShortUID();
  EXPECT_TRUE(IsValidShortUID(generated) && !IsShortUIDTooLong(generated)) << generated;
  EXPECT_TRUE(IsValidShortUID(""));
  for (const std::string_view bad : {"a b", "a/b", "ä", "a\n"}) {
    EXPECT_FALSE(IsValidShortUID(bad)) << bad;
  }
  EXPECT_FALSE(IsShortUIDTooLong(std::string(40, 'a')));
  EXPECT_TRUE(IsShortUIDTooLong(std::string(41, 'a')));
}

TEST(Maputil, GetStringOptional) {
  const auto object = json::Value::Object({{"text", "a"}, {"nothing", nullptr}});
  EXPECT_EQ(MUST(maputil::GetStringOptional(object, "text")), "a");
  EXPECT_EQ(MUST(maputil::GetStringOptional(object, "absent")), "");
  EXPECT_FAILS(maputil::GetStringOptional(object, "nothing"), "the field 'nothing' should be a string");
}

}  // namespace
}  // namespace lumeris::util
