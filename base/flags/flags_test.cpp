/*
 * Parses short command lines and compares the outcome with expected text. In the table test each
 * line gets fresh variables and a fresh set, since Parse changes both, and the result becomes one
 * string: the three values and the remaining arguments, or the error.
 */
#include "base/flags/flags.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::flags {
namespace {

TEST(FlagSet, ReadsEveryNotationAndSaysWhatIsWrong) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "false a.ini 6060 []"},
      {"-v --config=x=y -port 0x1f90 cfg:a=b -v=false", "true x=y 8080 [cfg:a=b -v=false]"},
      {"--config -v -v=0 -- -port", "false -v 6060 [-port]"},
      {"-v false", "true a.ini 6060 [false]"},
      {"-config= -", "false  6060 [-]"},
      {"-config", "flag needs an argument: -config"},
      {"-other", "flag provided but not defined: -other"},
      {"---v", "bad flag syntax: ---v"},
      {"--help", "flag: help requested"},
      {"-port=-1", R"(invalid value "-1" for flag -port: parsing "-1": invalid syntax)"},
  };
  for (const auto& [line, expected] : cases) {
    bool verbose = false;
    std::string config = "a.ini";
    uint64_t port = 6060;
    FlagSet set("server");
    set.Add("v", &verbose, "");
    set.Add("config", &config, "");
    set.Add("port", &port, "");

    // The empty line gives no arguments, so the defaults must come through unchanged.
    const Result<std::vector<std::string>> rest = set.Parse(text::Fields(line));
    EXPECT_EQ(rest ? text::Format("%v %s %d %v", verbose, config, port, *rest) : testkit::ErrorText(rest), expected)
        << line;
  }
}

TEST(FlagSet, KnowsWhatWasGiven) {
  bool verbose = false;
  std::string config = "a.ini";
  FlagSet set("server");
  set.Add("v", &verbose, "");
  set.Add("config", &config, "");
  EXPECT_OK(set.Parse(text::Fields("-config a.ini x -v")));
  EXPECT_TRUE(set.IsGiven("config"));
  // Reading stops at "x", so the "-v" after it is left over and doesn't count as given.
  EXPECT_FALSE(set.IsGiven("v"));
}

TEST(FlagSet, MayOfferNoHelp) {
  FlagSet set("server", Help::UnknownFlag);
  EXPECT_FAILS(set.Parse(text::Fields("-h")), "flag provided but not defined: -h");
  // The message names the flag with one dash, however many were written.
  EXPECT_FAILS(set.Parse(text::Fields("--help")), "flag provided but not defined: -help");
}

}  // namespace
}  // namespace lumeris::flags
