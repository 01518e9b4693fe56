#include "base/toml/toml.h"

#include <map>
#include <vector>

#include "base/testkit/expect.h"

namespace lumeris::toml {
namespace {

struct Part {
  std::string Name;
  std::optional<bool> Spare;
};
DESCRIBE(Part, FIELD(Name), FIELD(Spare));

struct Machine {
  std::string SerialNumber = "none";
  uint8_t Wheels = 4;
  uint64_t Hours = 0;
  double Weight = 0;
  std::vector<Part> Parts{{"old"}};
  std::map<std::string, int64_t> Limits{{"kept", 1}};
};
DESCRIBE(Machine, FIELD(SerialNumber, .yaml = "serial_number"), FIELD(Wheels), FIELD(Hours), FIELD(Weight),
         FIELD(Parts), FIELD(Limits));

TEST(TOML, ReadsIntoRecords) {
  Machine machine;
  ASSERT_OK(Unmarshal(R"(
    serial_number = '''a\"b'''
    Wheels = 9  # Keys match exactly.
    weight = 1_000
    unknown = [2024-02-29, {a = 1}]
    limits.speed = -0
    [[parts]]
    name = "T\u00fcr"
    [[parts]]
    spare = false
  )",
                      machine));
  EXPECT_EQ(MUST(json::Marshal(machine)),
            R"({"SerialNumber":"a\\\"b","Wheels":4,"Hours":0,"Weight":1000,)"
            R"("Parts":[{"Name":"Tür","Spare":null},{"Name":"","Spare":false}],"Limits":{"kept":1,"speed":0}})");
}

TEST(TOML, SaysWhereItFailsButNotWhatStandsThere) {
  const struct {
    const char* text;
    const char* error;
  } cases[] = {
      {"\nwheels = '4'", "toml: line 2: cannot read this string into uint8"},
      {"wheels = 256", "toml: line 1: cannot read this integer into uint8"},
      {"hours = -1", "toml: line 1: cannot read this integer into uint64"},
      {"wheels = 4.0", "toml: line 1: cannot read this floating-point into uint8"},
      {"serial_number = 1234", "toml: line 1: cannot read this integer into string"},
      {"[parts]", "toml: line 1: cannot read this table into []Part"},
      {"[[parts]]\nspare = 1", "toml: line 2: cannot read this integer into bool"},
      {"serial_number = 1234567890123456789012345", "toml: line 1, column "},
      {"wheels = 1\nwheels = 2", "toml: line 2, column "},
      {"[[[parts]]]", "toml: line 1, column "},
      {"serial_number = ü", "toml: line 1, column "},
      {"[=", "toml: line 1, column "},
      {"a = '\xff'", "toml: line 1, column "},
  };
  for (const auto& [text, error] : cases) {
    Machine machine;
    EXPECT_FAILS(Unmarshal(text, machine),
                 testing::AllOf(testing::StartsWith(error), testing::Not(testing::HasSubstr("1234"))))
        << text;
  }
}

}  // namespace
}  // namespace lumeris::toml
