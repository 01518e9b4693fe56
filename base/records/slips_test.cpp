// Slips that would pass unseen at run time, and which the compiler must therefore refuse.

#include "base/testkit/expect.h"
#include "base/testkit/process.h"

namespace lumeris::records {
namespace {

// The compiler reads the code from its standard input and only checks it, writing no object file.
// "-I." finds the headers only when the test runs from the directory that holds base/. "-Werror"
// turns a dropped nodiscard result from a warning into the error that the test looks for.
testkit::Outcome Compile(const std::string& code) {
  return testkit::Run({.Arguments = {"g++", "-std=c++23", "-fsyntax-only", "-Werror", "-I.", "-xc++", "-"},
                       .Input = "#include \"base/records/records.h\"\nusing namespace lumeris;\n"
                                "struct Flags { int64_t ID; bool A; bool B; };\n" +
                                code});
}

TEST(Compiler, RefusesEachSlip) {
  // The control: it shows that the header and correct uses compile under the same flags.
  const testkit::Outcome sound = Compile(R"(
    DESCRIBE(Flags, FIELD(ID, .binding = "Required"), FIELD(A, .json = "a,omitempty"), FIELD(B, .yaml = "-"));
    Error Sound(std::optional<int> count) { return errors::Format("%-3d%% %q: %w", count, "a", errors::New("b")); })");
  EXPECT_EQ(sound.Status, 0) << sound.Output;

  // Flags without B still fills 16 bytes, padding included, so comparing sizes alone would not
  // reveal the missing member.
  const testkit::Outcome slipped = Compile(R"(
    void Dropped() { errors::Format("lost"); }
    auto tooFew = text::Format("%s %s", "a");
    auto tooMany = text::Format("%s", "a", "b");
    auto unfit = text::Format("%d", "a");
    DESCRIBE(Flags, FIELD(ID), FIELD(A));
    struct Bound { int ID; };
    DESCRIBE(Bound, FIELD(ID, .binding = "required"));
    struct Written { int ID; };
    DESCRIBE(Written, FIELD(ID, .json = "id,omitEmpty"));)");
  for (const char* complaint : {"nodiscard", "FormatHasMoreVerbsThanArguments", "FormatHasFewerVerbsThanArguments",
                                "FormatVerbDoesNotSuitItsArgument", "a member of Flags is missing",
                                "a tag of Bound is misspelt", "a tag of Written is misspelt"}) {
    // The pattern keeps "error:" and the complaint on one line.
    EXPECT_THAT(slipped.Output, testing::ContainsRegex(std::string("error: [^\n]*") + complaint));
  }
}

}  // namespace
}  // namespace lumeris::records
