/*
 * Checks how the settings of a data source are read: the values taken over, the defaults, the
 * numbers accepted as versions, and the exact errors. Every case goes through NewDatasourceInfo
 * with JSON written in place, so no server or shared state is needed.
 */
#include "pkg/tsdb/elasticsearch/settings.h"

#include "base/testkit/expect.h"

namespace lumeris::elasticsearch {
namespace {

// Supplies the two required members, so that a test names only what it is about. The comma is
// added only if more members follow, as JSON allows none before the closing brace.
std::string Object(std::string_view members) {
  return text::Format(R"({"esVersion": "8.1.2", "timeField": "@t"%s%s})", members.empty() ? "" : ", ", members);
}

TEST(DatasourceInfo, IsReadFromTheSettings) {
  const backend::DataSourceInstanceSettings settings{
      .ID = 7,
      .URL = "http://es:9200",
      .Database = "[logs-]YYYY",
      .JSONData = Object(R"("interval": "yearly", "timeInterval": "10s", "includeFrozen": true, "xpack": true,
                            "sigV4Auth": true, "sigV4Region": "eu-west-1")")};
  const auto info = MUST(NewDatasourceInfo({}, settings));
  EXPECT_EQ(info->ID, 7);
  EXPECT_EQ(info->URL, "http://es:9200");
  EXPECT_EQ(info->Database, "[logs-]YYYY");
  EXPECT_EQ(info->ESVersion.String(), "8.1.2");
  EXPECT_EQ(info->TimeField, "@t");
  EXPECT_EQ(info->Interval, "yearly");
  EXPECT_EQ(info->TimeInterval, "10s");
  EXPECT_TRUE(info->IncludeFrozen && info->XPack);
  // The settings above give only the region; the service is filled in while reading.
  EXPECT_EQ(info->HTTPClientOpts.SigV4->Service, "es");
  EXPECT_EQ(info->HTTPClientOpts.SigV4->Region, "eu-west-1");

  // The text "true" is no flag and the number 5 no interval. Both count as absent instead of
  // failing.
  const auto defaults = MUST(NewDatasourceInfo({}, {.JSONData = Object(R"("includeFrozen": "true", "interval": 5)")}));
  EXPECT_EQ(defaults->Interval + defaults->TimeInterval, "");
  EXPECT_FALSE(defaults->IncludeFrozen || defaults->XPack || defaults->HTTPClientOpts.SigV4);
}

// Fractions are cut off, whether the number is written as such or as a text. Zero stays zero, and
// what isn't a number gives 256.
TEST(DatasourceInfo, CountsConcurrentRequestsLeniently) {
  const std::pair<std::string_view, int64_t> cases[] = {{R"("12.7")", 12}, {"300.9", 300}, {R"("abc")", 256},
                                                        {"true", 256},     {"0", 0},       {"1e300", INT64_MAX}};
  for (const auto& [value, count] : cases) {
    const std::string jsonData = Object(text::Format(R"("maxConcurrentShardRequests": %s)", value));
    // The value is added to the message, because a bare count wouldn't tell which case failed.
    EXPECT_EQ(MUST(NewDatasourceInfo({}, {.JSONData = jsonData}))->MaxConcurrentShardRequests, count) << value;
  }
  EXPECT_EQ(MUST(NewDatasourceInfo({}, {.JSONData = Object("")}))->MaxConcurrentShardRequests, 256);
}

// Fractions are cut before the lookup, so 5.9 is read as 5 and 56.9 as 56.
TEST(DatasourceInfo, NumbersStoodForVersionsOnce) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"2", "2.0.0"}, {"5.9", "5.0.0"}, {"56.9", "5.6.0"}, {"60", "6.0.0"}, {"70", "7.0.0"}};
  for (const auto& [number, version] : cases) {
    // Written out in full, because Object would already set a version.
    const std::string jsonData = text::Format(R"({"esVersion": %s, "timeField": "@t"})", number);
    EXPECT_EQ(MUST(NewDatasourceInfo({}, {.JSONData = jsonData}))->ESVersion.String(), version);
  }
}

// The version is checked before the time field, which is why the first four cases report the
// version although their time field is missing too. In the last three "8" passes as a version, so
// the time field is what fails.
TEST(DatasourceInfo, NeedsAVersionAndATimeField) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"{}", "elasticsearch version is required, err=elasticsearch version <nil>, cannot be cast to int"},
      {R"({"esVersion": true})",
       "elasticsearch version is required, err=elasticsearch version true, cannot be cast to int"},
      {R"({"esVersion": 7.5})", "elasticsearch version is required, err=elasticsearch version=7 is not supported"},
      {R"({"esVersion": "new"})", R"(elasticsearch version is required, err=invalid semantic version "new")"},
      {R"({"esVersion": "8", "timeField": 5})", "timeField cannot be cast to string"},
      {R"({"esVersion": "8"})", "timeField cannot be cast to string"},
      {R"({"esVersion": "8", "timeField": ""})", "elasticsearch time field name is required"},
  };
  for (const auto& [jsonData, error] : cases) {
    EXPECT_FAILS(NewDatasourceInfo({}, {.JSONData = std::string(jsonData)}), std::string(error));
  }
  // Only the beginning is compared, as the rest of the message comes from the JSON parser.
  for (const std::string jsonData : {"", "[]", "{"}) {
    EXPECT_FAILS(NewDatasourceInfo({}, {.JSONData = jsonData}), testing::StartsWith("error reading settings: "));
  }
}

}  // namespace
}  // namespace lumeris::elasticsearch
