#include "base/json/json.h"

#include <gtest/gtest.h>

#include <map>
#include <unordered_map>

#include "base/io/io.h"
#include "base/time/time.h"

namespace lumeris::json {
namespace {

constexpr errors::Named ErrUnknownRole{"unknown role"};

struct Role {
  std::string Name;

  Result<> ReadJSON(Reader& reader) {
    TRY(ReadWithoutHook(reader, *this));
    return Name == "Admin" ? Result<>() : ErrUnknownRole;
  }
};
DESCRIBE_AS(Role, std::string);

struct Position {
  int32_t X = 0;
  float Y = 0;
};
DESCRIBE(Position, FIELD(X, .json = "x,omitempty"), FIELD(Y, .json = "y,omitempty"));

struct Identity {
  int64_t ID = 0;
  std::string Title;
};
DESCRIBE(Identity, FIELD(ID, .json = "id"), FIELD(Title, .json = "name"));

struct Panel : Identity {
  std::string Name;
  std::string Secret;
  uint64_t Flags = 0;
  Position Place;
  std::optional<bool> Hidden;
  std::vector<std::string> Tags;
  std::vector<Panel> Children;
  std::unordered_map<int, double> Weights;
  Bytes Icon;
  Time Created;
  Duration Every{};
  Raw Model;
  Value Options;
  Role Access;
};
DESCRIBE(Panel, EMBEDDED(Identity), FIELD(Name, .json = "name"), FIELD(Secret, .json = "-"), FIELD(Flags),
         FIELD(Place, .json = "place,omitempty"), FIELD(Hidden, .json = "hidden,omitempty"),
         FIELD(Tags, .json = "tags"), FIELD(Children, .json = "children", .emptyAsNull = true),
         FIELD(Weights, .json = "weights,omitempty"), FIELD(Icon, .json = "icon,omitempty"),
         FIELD(Created, .json = "created,omitempty"), FIELD(Every, .json = ",omitempty"),
         FIELD(Model, .json = "model,omitempty"), FIELD(Options, .json = "options,omitempty"),
         FIELD(Access, .json = "access,omitempty"));

struct Patch {
  std::optional<std::optional<std::string>> Label;
  std::shared_ptr<Position> Shared;
  std::optional<Identity> Owner;
  std::string Lower;
  std::string Upper;
};
DESCRIBE(Patch, FIELD(Label, .json = "label,omitempty"), FIELD(Shared, .json = "shared"),
         FIELD(Owner, .json = ",inline"), FIELD(Lower, .json = "key,omitempty"), FIELD(Upper, .json = "KEY,omitempty"));

struct Marked : Identity {
  Result<> WriteJSON(Writer& writer) const {
    TRY(WriteMembers(writer.BeginObject(), *this));
    return writer.Key("global").Bool(ID == 0).EndObject().Status();
  }
};
DESCRIBE(Marked, EMBEDDED(Identity));

TEST(JsonRecords, WritesEmptyFieldsByTheirRules) {
  EXPECT_EQ(MUST(Marshal(Panel{})),
            R"({"id":0,"name":"","Flags":0,"place":{},"tags":[],"children":null,"created":"0001-01-01T00:00:00Z"})");
  EXPECT_EQ(MUST(Marshal(Patch{})), R"({"shared":null})");
  EXPECT_EQ(MUST(Marshal(std::vector<Marked>(1))), R"([{"id":0,"name":"","global":true}])");
}

TEST(JsonRecords, EveryKindSurvivesARoundTrip) {
  const std::string text =
      R"({"id":-9007199254740993,"name":"a\u003cb","Flags":18446744073709551615,"place":{"x":1,"y":0.1},)"
      R"("hidden":false,"tags":["x"],"children":null,"weights":{"10":1e-7,"9":2.5},"icon":"AP8=",)"
      R"("created":"2024-03-05T07:08:09.5+01:00","Every":1500,"model":{"z":1.0,"a":2},"options":{"n":1.50},)"
      R"("access":"Admin"})";
  const auto panel = MUST(Unmarshal<Panel>(text));
  EXPECT_EQ(panel.Title, "");
  EXPECT_EQ(panel.Icon, (Bytes{0, 255}));
  EXPECT_EQ(MUST(Marshal(panel)), text);

  Panel copy;
  MUST(FromValue(MUST(ToValue(panel)), copy));
  EXPECT_EQ(copy.ID, panel.ID);
}

TEST(JsonRecords, ReadsOnTopOfWhatIsThere) {
  Panel panel;
  panel.ID = 3;
  panel.Name = "kept";
  panel.Hidden = true;
  panel.Tags = {"old"};
  panel.Weights = {{1, 1}};
  MUST(Unmarshal(R"({"name":null,"HIDDEN":null,"Tags":["new"],"weights":{"2":2},"Secret":"s","-":"s","x":[{}]})",
                 panel));
  EXPECT_EQ(panel.ID, 3);
  EXPECT_EQ(panel.Name, "kept");
  EXPECT_FALSE(panel.Hidden);
  EXPECT_EQ(panel.Tags, std::vector<std::string>{"new"});
  EXPECT_EQ(panel.Weights.size(), 2U);
  EXPECT_EQ(panel.Secret, "");
}

TEST(JsonRecords, OptionalsTellAbsentNullAndGiven) {
  const auto defaults = std::make_shared<Position>(Position{1, 2});
  Patch patch{.Shared = defaults};
  MUST(Unmarshal(R"({"label":null,"shared":{"x":5},"id":4,"KEY":"upper","Key":"lower"})", patch));
  EXPECT_EQ(MUST(Marshal(patch)),
            R"({"label":null,"shared":{"x":5,"y":2},"id":4,"name":"","key":"lower","KEY":"upper"})");
  EXPECT_EQ(defaults->X, 1);
}

TEST(JsonRecords, AWrongValueIsNamedAndTheRestStillRead) {
  const std::pair<std::string, std::string> cases[] = {
      {R"("name":[1])", R"(json: cannot read array into string at "name")"},
      {R"("place":{"x":2.0})", R"(json: cannot read this number into int32 at "place.x")"},
      {R"("place":{"x":2147483648})", R"(json: cannot read this number into int32 at "place.x")"},
      {R"("Flags":-1)", R"(json: cannot read this number into uint64 at "Flags")"},
      {R"("children":[{},{"tags":["a",1]}],"name":1)",
       R"(json: cannot read number into string at "children[1].tags[1]")"},
      {R"("weights":{"x":1})", R"(json: cannot read a key into int32 at "weights")"},
      {R"("icon":"?")", R"(json: cannot read a string that is not base64 into []uint8 at "icon")"},
      {R"("created":"2024-03-05")", R"(json: cannot read a string that is no RFC 3339 time into Time at "created")"},
  };
  for (const auto& [member, expected] : cases) {
    Panel panel;
    EXPECT_EQ(Unmarshal("{" + member + R"(,"id":7})", panel).Err().Text(), expected);
    EXPECT_EQ(panel.ID, 7);
  }
  EXPECT_TRUE(Unmarshal<Panel>(R"({"name":1,"access":"King"})").Is(ErrUnknownRole));
}

TEST(JsonRecords, OnlyStreamsMayGoOnAfterTheValue) {
  Identity identity;
  io::StringReader twoValues(R"({"id":1} {"id":2} ?)");
  io::StringReader blank(" ");
  MUST(UnmarshalFirst(twoValues, identity));
  EXPECT_EQ(identity.ID, 1);
  EXPECT_TRUE(UnmarshalFirst(blank, identity).Is(ErrEmpty));
  EXPECT_FALSE(Unmarshal("{} {}", identity));
}

}  // namespace
}  // namespace lumeris::json
