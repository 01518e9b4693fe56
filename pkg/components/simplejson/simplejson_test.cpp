/*
 * Pins down how JSON documents behave at their edges: look-ups that miss, readers given the wrong
 * kind, edits made through shared handles, and the round trips to a database column, YAML, a
 * template and a stream. Each test parses short literals with Read and then compares values, error
 * texts or encoded output, so the exact wording and number text count as behaviour.
 */
#include "pkg/components/simplejson/simplejson.h"

#include <gtest/gtest.h>

#include "base/io/io.h"
#include "base/sql/value.h"
#include "base/text/numbers.h"
#include "base/tmpl/template.h"
#include "base/yaml/yaml.h"

namespace lumeris::simplejson {
namespace {

using Texts = std::vector<std::string>;

// For literals that have to parse; MUST unwraps the result, so a test can chain look-ups on it
// directly.
Json Read(std::string_view text) {
  return MUST(NewJson(text));
}

TEST(SimpleJson, LookUpsNeverFail) {
  const Json document = Read(R"({"a":1,"list":["x",null],"none":null})");
  // The step to "a" finds the number 1, which has no members, so "b" gives an empty document and
  // the fallback is returned.
  EXPECT_EQ(document.GetPath({"a", "b"}).MustString("x"), "x");
  EXPECT_EQ(document.GetPath({}), document);
  EXPECT_TRUE(document.Get("list").Get("a").IsZero());
  // A stored null counts as found, whereas a key that was never there does not.
  EXPECT_TRUE(document.CheckGet("none"));
  EXPECT_FALSE(document.CheckGet("other"));
  EXPECT_TRUE(document.Get("list").CheckGetIndex(1));
  // The list has two elements, so index 1 is the last and 2 is just past the end.
  EXPECT_FALSE(document.Get("list").CheckGetIndex(2));
  EXPECT_TRUE(document.Get("list").GetIndex(-1).IsZero());
}

TEST(SimpleJson, ReadersTakeOnlyTheirOwnKind) {
  EXPECT_EQ(Read("5").String().Err().Text(), "type assertion to string failed");
  EXPECT_EQ(Read("5").Map().Err().Text(), "type assertion to map[string]interface{} failed");
  EXPECT_EQ(Read("5").StringArray().Err().Text(), "type assertion to []interface{} failed");
  EXPECT_EQ(Read(R"("5")").Int().Err().Text(), "invalid value type");
  // 1e3 is a valid JSON number, but integers are read from the kept text, which has an exponent.
  EXPECT_TRUE(Read("1e3").Int64().Is(text::ErrSyntax));
  EXPECT_EQ(Read("2.5").MustInt(7), 7);
  EXPECT_EQ(Read("2.5").MustFloat64(), 2.5);
  // This 2.5 is a stored double without number text, so it is truncated instead of refused.
  EXPECT_EQ(MUST(NewFromAny(2.5).Int()), 2);
  // 2^63 is one above the largest int64_t and still fits uint64_t.
  EXPECT_EQ(MUST(NewFromAny(0x1p63).Uint64()), uint64_t{1} << 63);
  EXPECT_TRUE(NewFromAny(-1).Uint64().Is(text::ErrRange));
  EXPECT_EQ(Read(R"(["a",null])").MustStringArray(), (Texts{"a", ""}));
  // The fallback stays unused, because a list with a non-text element counts as success with an
  // empty result.
  EXPECT_EQ(Read(R"(["a",1])").MustStringArray({"fallback"}), Texts{});
}

TEST(SimpleJson, EditsThroughGettersReachTheParent) {
  Json document = Read(R"({"a":"text","big":12345678901234567890,"panels":[{"id":1},2]})");
  // "a" holds a text, which has to give way to an object before "b" can be set.
  document.SetPath({"a", "b"}, 1);
  // The vector is a temporary, yet its elements share their objects with the document, so the
  // deletion lasts.
  document.Get("panels").MustArray()[0].Del("id");
  document.Get("panels").SetIndex(1, Texts{"<"});
  document.Get("panels").SetIndex(2, true);
  document.Get("panels").Set("ignored", true);
  document.Set("other", New());
  // The big number exceeds int64_t and has more digits than a double can hold, so it survives only
  // as text.
  EXPECT_EQ(MUST(document.Encode()), R"({"a":{"b":1},"big":12345678901234567890,"other":{},"panels":[{},["\u003c"]]})");

  Json list = Read("[1]");
  list.SetPath({"a"}, 1);
  EXPECT_EQ(MUST(list.EncodePretty()), "{\n  \"a\": 1\n}");
}

TEST(SimpleJson, DatabaseForm) {
  EXPECT_EQ(MUST(New().ToDB()), "{}");
  EXPECT_EQ(MUST(Json().ToDB()), std::nullopt);

  Json document = Read("[1]");
  MUST(document.Scan(""));
  EXPECT_EQ(document.Scan(nullptr).Err().Text(), "unsupported type: <nil>");
  EXPECT_EQ(document, Read("[1]"));
  // The text breaks off after the comma; the failure discards the earlier list and leaves an empty
  // object.
  EXPECT_FALSE(document.FromDB(R"({"a":1,)"));
  EXPECT_EQ(document, New());

  sql::Value stored;
  MUST(document.Scan(sql::Value::FromBytes("[1.0]")));
  MUST(document.ToValue(stored));
  EXPECT_EQ(stored.Text(), "[1.0]");
}

struct Source {
  Json Settings;
};
DESCRIBE(Source, FIELD(Settings, .json = "settings,omitempty"));

TEST(SimpleJson, ServesAsAFieldForEveryReader) {
  Source source;
  EXPECT_EQ(MUST(json::Marshal(source)), "{}");
  MUST(yaml::Unmarshal("settings: {port: 80}", source));
  EXPECT_EQ(MUST(yaml::Marshal(source)), "settings:\n  port: 80\n");
  EXPECT_EQ(MUST(json::Marshal(source)), R"({"settings":{"port":80}})");

  tmpl::Set templates;
  MUST(templates.Parse("", "{{.Settings.port}}"));
  EXPECT_EQ(MUST(templates.Render("", tmpl::Value::Of(source))), "80");

  // Only the first value is read, so the text behind it causes no error.
  io::StringReader stream(R"({"port":80} trailing)");
  EXPECT_EQ(MUST(NewFromReader(stream)), source.Settings);
}

}  // namespace
}  // namespace lumeris::simplejson
