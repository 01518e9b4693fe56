/*
 * Runs the sample program "shop" on whole command lines and compares everything printed, with the
 * status or error behind it, as one string. Outcome splits the line into words and captures
 * standard output around the run. The action Show prints what its Invocation gives it, so a test
 * sees which command was reached and which value each flag has there.
 */
#include "base/flags/command.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::flags {
namespace {

class CommandTest : public testing::Test {
 protected:
  /// Returns what was printed, and then the status or the error.
  std::string Outcome(std::string_view line) const {
    testing::internal::CaptureStdout();
    const Result<int> status = flags::Run(program, text::Fields(line));
    const std::string printed = testing::internal::GetCapturedStdout();
    // The status follows directly on the output: "shop -v" gives the version line and then 0.
    return printed + (status ? std::to_string(*status) : testkit::ErrorText(status));
  }

  static Result<int> Show(const Invocation& line) {
    std::printf("%s", text::Format("%s folder=%s quiet=%v %v ", line.Path(), line.String("folder"), line.Bool("quiet"),
                                   line.Arguments())
                          .c_str());
    // Differs from the 0 of help and version and the 1 of an unknown command, so a 3 shows that
    // the action ran.
    return 3;
  }

  // The option "folder" is declared by the program and again by "list", to test that the nearer
  // one wins.
  const Command program{
      .Name = "shop",
      .Usage = "sells things",
      .Version = "1.2",
      .Options = {{.Name = "folder", .Usage = "where", .Default = "here", .Variable = "SHOP_FOLDER"},
                  {.Name = "quiet", .Usage = "no noise", .IsSwitch = true}},
      .Commands = {{.Name = "stock",
                    .Usage = "what there is",
                    .Commands = {{.Name = "list",
                                  .Usage = "all of it",
                                  .Aliases = {"ls"},
                                  .Options = {{.Name = "folder", .Usage = "another"}},
                                  .Action = Show},
                                 {.Name = "add", .Usage = "more of it", .Action = Show}}},
                   {.Name = "raw", .Usage = "takes all", .Action = Show, .ReadsItsOwnFlags = true}},
  };
};

TEST_F(CommandTest, FindsTheCommandAndTheFlagsOfThoseAboveIt) {
  // Without this, a variable set outside the test would replace the default "here".
  const testkit::ScopedEnv noFolder("SHOP_FOLDER", std::nullopt);
  // In the first case --quiet stands behind the plain word "a", so it stays an argument. "stock
  // -v" fails because only the program has a version, and "raw" receives even -h as an argument.
  const std::pair<const char*, const char*> cases[] = {
      {"./shop stock add a --quiet", "shop stock add folder=here quiet=false [a --quiet] 3"},
      {"./shop --quiet --folder there stock add", "shop stock add folder=there quiet=true [] 3"},
      {"./shop --folder there stock ls --folder nearer", "shop stock list folder=nearer quiet=false [] 3"},
      {"./shop raw --folder -h", "shop raw folder=here quiet=false [--folder -h] 3"},
      {"./shop -v stock none", "shop version 1.2\n0"},
      {"./shop stock -v", "flag provided but not defined: -v"},
      {"./shop -q stock add", "flag provided but not defined: -q"},
      {"./shop --folder", "flag needs an argument: -folder"},
      {"./shop sell", "shop: 'sell' is not a shop command. See './shop --help'.\n1"},
      {"./shop stock sell", "shop stock: 'sell' is not a shop stock command. See './shop stock --help'.\n1"},
  };
  for (const auto& [line, expected] : cases) {
    EXPECT_EQ(Outcome(line), expected) << line;
  }
  const testkit::ScopedEnv folder("SHOP_FOLDER", "set");
  EXPECT_EQ(Outcome("shop stock add"), "shop stock add folder=set quiet=false [] 3");
  // A flag that was given beats the variable, which is still set here.
  EXPECT_EQ(Outcome("shop --folder given stock add"), "shop stock add folder=given quiet=false [] 3");
}

TEST_F(CommandTest, ExplainsItself) {
  EXPECT_EQ(Outcome("shop"), R"(NAME:
   shop - sells things

USAGE:
   shop [options] command [command options] [arguments...]

VERSION:
   1.2

COMMANDS:
   stock    what there is
   raw      takes all
   help, h  Shows a list of commands or help for one command

OPTIONS:
   --folder value  where (default: "here") [$SHOP_FOLDER]
   --quiet         no noise
   --version, -v   print the version
   --help, -h      show help
0)");
  // Four ways to the same page: no words left, the flag, help before the name, and help after it.
  for (const char* line : {"shop stock", "shop stock -h", "shop h stock", "shop stock help"}) {
    EXPECT_THAT(Outcome(line), testing::HasSubstr("\n   list, ls  all of it\n")) << line;
  }
  // With "help" in front, the name looked up is the second word.
  EXPECT_THAT(Outcome("shop help none"), testing::StartsWith("shop: 'none' is not a shop command."));
}

}  // namespace
}  // namespace lumeris::flags
