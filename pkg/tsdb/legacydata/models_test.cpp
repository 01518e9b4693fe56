/*
 * Writes a query result to JSON and reads it back, then feeds the reader broken documents and
 * compares the error texts. The round trip isn't symmetric: the error text and the series are
 * written but passed over on reading, so the test takes them out of the original before comparing
 * the two.
 */
#include "pkg/tsdb/legacydata/models.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::legacydata {
namespace {

TEST(DataQueryResult, IsReadBackFromItsJSON) {
  DataQueryResult result;
  result.ErrorString = "no data";
  result.RefID = "A";
  result.Meta = MUST(simplejson::NewJson(R"({"rows":1})"));
  // Infinity and an unset value both become null in JSON, and the second point leaves out its
  // time, so it reads [null,null].
  result.Series = {{.Name = "cpu", .Points = {{null::Float{}, null::FloatFrom(1e21)}, {null::FloatFrom(1.0 / 0.0)}}}};
  result.Tables = {{.Columns = {{"n"}}, .Rows = {{1, nullptr}, {}}}};
  result.Dataframes = DataFrames({data::testkit::FrameOfEveryType()});
  const std::string text = MUST(json::Marshal(result));
  EXPECT_TRUE(text.starts_with(R"({"error":"no data","refId":"A","meta":{"rows":1},)"
                               R"("series":[{"name":"cpu","points":[[null,1000000000000000000000],[null,null]]}],)"
                               R"("tables":[{"columns":[{"text":"n"}],"rows":[[1,null],[]]}],"dataframes":["QVJST1cx)"))
      << text.substr(0, 300);

  // Only the frames are compared as text of their own; the other fields are compared through their
  // JSON below.
  const auto read = MUST(json::Unmarshal<DataQueryResult>(text));
  EXPECT_EQ(data::testkit::FrameText(*read.Dataframes->Decoded().at(0)),
            data::testkit::FrameText(*data::testkit::FrameOfEveryType()));
  EXPECT_TRUE(read.Series.empty() && read.ErrorString.empty());
  result.Series.clear();
  result.ErrorString.clear();
  EXPECT_EQ(MUST(json::Marshal(read)), MUST(json::Marshal(result)));
}

// A missing `refId` gives the same error as one of the wrong type, and a fault deep inside a table
// is reported for the whole `tables` field.
TEST(DataQueryResult, SaysWhichFieldIsNotAsItShouldBe) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"series":[]})", "can't decode field refId - not a string"},
      {R"({"refId":1})", "can't decode field refId - not a string"},
      {R"({"refId":"A","meta":[]})", "can't decode field meta - not a JSON object"},
      {R"({"refId":"A","tables":{}})", "can't decode field tables - not an array of Tables"},
      {R"({"refId":"A","tables":[{"columns":[{}],"rows":[]}]})", "can't decode field tables - not an array of Tables"},
      {R"({"refId":"A","tables":[{"columns":[],"rows":[1]}]})", "can't decode field tables - not an array of Tables"},
      {R"({"refId":"A","dataframes":[1]})", "can't decode field dataframes - not an array of byte arrays"},
      {R"({"refId":"A","dataframes":["*"]})", "can't decode field dataframes - not an array of arrow frames"},
  };
  for (const auto& [text, error] : cases) {
    EXPECT_FAILS(json::Unmarshal<DataQueryResult>(text), std::string(error)) << text;
  }
  // This is valid base64 but no Arrow file; only the failure is checked here, not its words.
  EXPECT_FALSE(json::Unmarshal<DataQueryResult>(R"({"refId":"A","dataframes":["AAAA"]})").Ok());
  // Null is accepted for each optional field.
  EXPECT_OK(json::Unmarshal<DataQueryResult>(R"({"refId":"A","meta":null,"tables":null,"dataframes":null})"));
}

}  // namespace
}  // namespace lumeris::legacydata
