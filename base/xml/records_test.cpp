/*
 * Checks the conversion between records and XML in three parts: a round trip with the exact
 * document in between, lenient reading of a document that fits only in part, and refusals in both
 * directions. Results are compared as JSON text, which spares the test types an equality operator.
 */
#include "base/xml/records.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"

namespace lumeris::xml {
namespace {

struct Address {
  std::string City;
  int32_t Number = 0;
};

DESCRIBE(Address, FIELD(City, .json = "city"), FIELD(Number, .json = "number,omitempty"));

// Covers the shapes that the conversion treats differently: plain scalars, an optional record,
// lists of records and of texts, a map, and a dynamic value.
struct Person {
  std::string Name;
  bool Known = false;
  double Height = 0;
  std::optional<Address> Home;
  std::vector<Address> Others;
  std::vector<std::string> Tags;
  std::map<std::string, std::string> Attributes;
  json::Value Extra;
};

DESCRIBE(Person, FIELD(Name, .json = "name"), FIELD(Known, .json = "known,omitempty"),
         FIELD(Height, .json = "height,omitempty"), FIELD(Home, .json = "home"),
         FIELD(Others, .json = "others,omitempty"), FIELD(Tags, .json = "tags"),
         FIELD(Attributes, .json = "attributes,omitempty"), FIELD(Extra, .json = "extra"));

// Starts from a fresh record, so the output shows which fields the document has set.
Result<std::string> ReadAsJSON(std::string_view document) {
  Person person;
  TRY(Unmarshal(document, records::Ref::To(person)));
  return json::Marshal(person, {.Escape = json::Escaping::Plain});
}

TEST(XMLRecords, AreWrittenAndReadAgain) {
  // The name holds markup, both kinds of line ending byte and quotes. The first of the other
  // addresses has number 0, which omitempty leaves out, and the unset extra value is null and gets
  // no element.
  Person person{.Name = "<a> & \"b\"\r\n",
                .Known = true,
                .Height = 1.5,
                .Home = Address{"x", 7},
                .Others = {{"y", 0}, {"z", 1}},
                .Tags = {"one"},
                .Attributes = {{"k", "v"}}};
  const std::string document = MUST(Marshal(records::ConstRef::To(person)));
  EXPECT_EQ(
      document,
      "<root><name>&lt;a&gt; &amp; &#34;b&#34;&#13;\n</name><known>true</known><height>1.5</height>"
      "<home><city>x</city><number>7</number></home><others><city>y</city></others>"
      "<others><city>z</city><number>1</number></others><tags>one</tags><attributes><k>v</k></attributes></root>");
  EXPECT_EQ(MUST(ReadAsJSON(document)), MUST(json::Marshal(person, {.Escape = json::Escaping::Plain})));

  // A list at the top has no key to name its items, so they are called item.
  const std::vector<Address> list = {{"a", 1}, {"b", 2}};
  const std::string items = MUST(Marshal(records::ConstRef::To(list)));
  EXPECT_EQ(items,
            "<root><item><city>a</city><number>1</number></item><item><city>b</city><number>2</number></item></root>");
  std::vector<Address> read;
  EXPECT_OK(Unmarshal(items, records::Ref::To(read)));
  EXPECT_EQ(MUST(json::Marshal(read)), MUST(json::Marshal(list)));
}

TEST(XMLRecords, ReadWhatTheyKnow) {
  // The name inside the unknown element must not reach the record's own name. The empty height
  // becomes null and leaves the 0, which is then omitted. In the dynamic part, the repeated a
  // turns into an array of strings and the single b into an object.
  EXPECT_EQ(MUST(ReadAsJSON("<any><other><name>no</name></other><known> true </known><height/>"
                            "<extra><a>1</a><a>2</a><b><c/></b></extra></any>")),
            R"({"name":"","known":true,"home":null,"tags":[],"extra":{"a":["1","2"],"b":{"c":""}}})");
}

TEST(XMLRecords, RefuseWhatDoesNotFit) {
  // Text pasted into the JSON as it stands must not be able to add a member of its own.
  EXPECT_FAILS(ReadAsJSON("<a><height>1,\"name\":\"x\"</height></a>"), testing::_);
  EXPECT_FAILS(ReadAsJSON("<a><home><number>12x</number></home></a>"), testing::_);
  EXPECT_FAILS(ReadAsJSON("{}"), testing::HasSubstr("xml:"));
  // In turn: no name, a space inside, a digit in front, and a key that would close its tag and
  // open another.
  for (const std::string key : {"", "a b", "1", "a><b"}) {
    const std::map<std::string, std::string> map{{key, ""}};
    EXPECT_FAILS(Marshal(records::ConstRef::To(map)), testing::HasSubstr("name of an element")) << key;
  }
  const std::map<std::string, std::string> bell{{"a", "\a"}};
  EXPECT_FAILS(Marshal(records::ConstRef::To(bell)), testing::HasSubstr("control character"));
}

}  // namespace
}  // namespace lumeris::xml
