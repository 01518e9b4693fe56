/*
 * Reads small YAML texts into a record with one field of each type and compares expanded values
 * and written texts. The fixture sets up the environment variables and a file that the texts refer
 * to. The tests cover expansion, the conversion to each type with its zero, and the wording of
 * failures.
 */
#include "pkg/services/provisioning/values/values.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/yaml/yaml.h"

namespace lumeris::provisioning::values {
namespace {

using lumeris::testkit::ScopedEnv;
using lumeris::testkit::TempFolder;
using testing::HasSubstr;
using testing::Not;

struct Fields {
  IntValue Int;
  Int64Value Int64;
  StringValue String;
  BoolValue Bool;
  JSONValue JSON;
  StringMapValue StringMap;
  JSONSliceValue JSONSlice;
};
DESCRIBE(Fields, FIELD(Int), FIELD(Int64), FIELD(String), FIELD(Bool), FIELD(JSON), FIELD(StringMap), FIELD(JSONSlice));

class ValuesTest : public ::testing::Test {
 protected:
  static Result<Fields> Read(const std::string& text) {
    Fields fields;
    TRY(yaml::Unmarshal(text, fields));
    return fields;
  }

  const TempFolder folder;
  // `SECRET` is no number, so that parsing it fails, and `MONEY` holds references that must come
  // out untouched.
  const ScopedEnv variables[5] = {
      {"WHO", "ann"}, {"NUMBER", "7"}, {"UNSET", std::nullopt}, {"MONEY", "$WHO ${WHO} $$"}, {"SECRET", "open sesame"}};
  // Needs `folder`, which is declared first and so built first. The white space at both ends of
  // the content is to vanish, the references in it are to stay.
  const std::string password = "$__file{" + folder.Write("password", " pa$WHO${WHO}$$ \n") + "}";
};

TEST_F(ValuesTest, ExpandTextsOnce) {
  // In `$$WHO $$$WHO $$$$`, splitting at `$$` leaves one reference, in the third piece; hence
  // `$WHO $ann $$`.
  const std::pair<std::string, std::string> cases[] = {
      {"$WHO/${WHO}/$__env{WHO}", "ann/ann/ann"},
      {"a$$b", "a$b"},
      {"$$WHO $$$WHO $$$$", "$WHO $ann $$"},
      {"<$UNSET${UNSET}>", "<>"},
      {"costs 5$ or $5", "costs 5$ or $5"},
      {"0x10", "0x10"},
      // An expanded text may look like a reference, also together with the text around it.
      {password, "pa$WHO${WHO}$$"},
      {"${MONEY}", "$WHO ${WHO} $$"},
      {"$WHO${WHO}", "annann"},
  };
  for (const auto& [written, value] : cases) {
    const Fields fields = MUST(Read("string: " + written));
    EXPECT_EQ(fields.String.Value(), value);
    EXPECT_EQ(fields.String.Raw, written);
  }
}

TEST_F(ValuesTest, ReadTheTypesOfTheirFields) {
  const Fields fields = MUST(Read(R"(
int: -12
int64: $NUMBER
bool: 'True'
json: {a: $WHO, n: 1.50, yes: {1: x, k: "${WHO}", list: [$WHO, [~]]}}
stringmap: {a: $WHO, b: 1.50, c: ~}
jsonslice: [{a: $WHO}, {}]
)"));
  EXPECT_EQ(fields.Int.Value(), -12);
  EXPECT_EQ(fields.Int64.Value(), 7);
  EXPECT_EQ(fields.Int64.Raw, "$NUMBER");
  EXPECT_TRUE(fields.Bool.Value());
  // The key 1 lies in a nested object and is left out; 1.50 is a number here, but a text in
  // `stringmap`, which keeps its last zero.
  EXPECT_EQ(MUST(json::Marshal(fields.JSON.Value())), R"({"a":"ann","n":1.5,"yes":{"k":"ann","list":["ann",[null]]}})");
  EXPECT_EQ(MUST(json::Marshal(fields.JSON.Raw)),
            R"({"a":"$WHO","n":1.5,"yes":{"k":"${WHO}","list":["$WHO",[null]]}})");
  EXPECT_EQ(MUST(json::Marshal(fields.StringMap.Value())), R"({"a":"ann","b":"1.50","c":""})");
  EXPECT_EQ(fields.StringMap.Raw.at("a"), "$WHO");
  EXPECT_EQ(MUST(json::Marshal(fields.JSONSlice.Value())), R"([{"a":"ann"},{}])");
  EXPECT_EQ(MUST(json::Marshal(fields.JSONSlice.Raw)), R"([{"a":"$WHO"},{}])");

  // Two ways to a zero: the integers are read and found empty, while the nulls must not reach
  // their readers, as `ReadJSON` would refuse one.
  const Fields zero = MUST(Read("int: ''\nint64: $UNSET\nbool: ~\njson:\nstring: null"));
  EXPECT_EQ(zero.Int.Value() + zero.Int64.Value(), 0);
  EXPECT_EQ(zero.Int64.Raw + zero.String.Raw, "");
  EXPECT_FALSE(zero.Bool.Value());
  EXPECT_TRUE(zero.JSON.Value().IsNull());
}

TEST_F(ValuesTest, FailuresTellThePlaceAndNoSecret) {
  // 9223372036854775808 is one more than the largest int64, and `yes` is no word of `ParseBool`.
  const std::pair<std::string, std::string> cases[] = {
      {"int: 2.0", R"(line 2: cannot convert value int: parsing "2.0": invalid syntax)"},
      {"int64: $SECRET", R"(line 2: parsing "$SECRET": invalid syntax)"},
      {"int64: 9223372036854775808", R"(line 2: parsing "9223372036854775808": value out of range)"},
      {"bool: yes", R"(line 2: parsing "yes": invalid syntax)"},
      {"bool: ''", R"(line 2: parsing "": invalid syntax)"},
      {"string: [a]", "yaml: line 2: cannot read this sequence into"},
      {"string: a$__file{/nowhere}", "line 2: failed to interpolate value 'a$__file{/nowhere}': "},
      {"json: {a: {b: ['$__file{/nowhere}']}}", "failed to interpolate value '$__file{/nowhere}': "},
      {"json: text", "line 2: an object is needed here, not this string"},
      {"stringmap: {a: [b]}", "yaml: line 2: cannot read this sequence into"},
      {"jsonslice: {a: b}", "line 2: a list is needed here, not this mapping"},
      {"jsonslice: [{a: b}, ~]", "line 2: an object is needed here, not this null"},
      {"jsonslice: [{1: b}]", "line 2: a key must be a text"},
  };
  for (const auto& [text, failure] : cases) {
    EXPECT_FAILS(Read("\n" + text), testing::AllOf(HasSubstr(failure), Not(HasSubstr("sesame")))) << text;
  }
}

}  // namespace
}  // namespace lumeris::provisioning::values
