#include "launch-service/winini/winini.h"

#include "base/os/environment.h"
#include "base/os/error.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::winini {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testkit::ScopedEnv;
using testkit::TempFolder;

TEST(Parse, ReadsALine) {
  const struct {
    std::string_view Line;
    std::string_view Want;
  } cases[] = {
      {"K=x#y", "x"},
      {"K='x#y'", "x#y"},
      {"K=\"a#b#c\" # 'comment'", "a#b#c"},
      {"K=a # it's open", "a # it's open"},
      {"K = two words \r", "two words"},
      {"export K=1", "1"},
      {"K: a=b", "a=b"},
      {"K=a:b", "a:b"},
      {"[main] K=1", "1"},
      {"[a][b]K=1", "1"},
      {"K=\"", "\""},
      {"K=\"\"", ""},
      {"K='a", "'a"},
      {R"(K="a\nb\r\"\c\\n")", "a\nb\r\"c\\n"},
      {R"(K=a\nb)", R"(a\nb)"},
      {"K=$X-${X}b-$NO-${X-$x-$", "seven-sevenb--${X-$x-$"},
      {R"(K="\$X $X")", "$X seven"},
      {R"(K=\$X)", "$X"},
      {"K='$X'", "$X"},
      {"K=$", "$"},
      {"K=1\nK=2", "2"},
      {"K=1\nK=$K$K", "11"},
  };
  for (const auto& [line, want] : cases) {
    const Values values = MUST(Parse(text::Concat("X=seven\n", line)));
    EXPECT_THAT(values, ElementsAre(Pair("K", want), Pair("X", "seven"))) << line;
  }
}

TEST(Parse, IgnoresWhatIsNoPair) {
  EXPECT_THAT(MUST(Parse("[main]\n\n \t\r\n \t# K=1\n#\n[other] \n")), IsEmpty());
}

TEST(Parse, ReadsTheFirstLineBehindAByteOrderMark) {
  EXPECT_THAT(MUST(Parse("\xEF\xBB\xBFK=1\nL=$K")), ElementsAre(Pair("K", "1"), Pair("L", "1")));
  EXPECT_THAT(MUST(Parse("\xEF\xBB\xBF[main]\nK=1")), ElementsAre(Pair("K", "1")));
}

TEST(Parse, FailsForDamagedFiles) {
  const std::string longest(65'533, 'x');
  EXPECT_THAT(MUST(Parse("K=" + longest + "\n")), ElementsAre(Pair("K", longest)));
  EXPECT_FAILS(Parse("A=1\nK=" + longest + "x\n"), "line 2 is longer than 65535 bytes");
  EXPECT_FAILS(Parse(std::string_view("K\0=\0", 4)), testing::HasSubstr("holds a NUL"));
  for (const std::string_view line : {"word", "[main", "[main]word", "a # b=c"}) {
    EXPECT_FAILS(Parse(line), "Can't separate key from value");
  }
}

TEST(LoadToEnvIgnoreSection, SetsOnlyWhatIsNotSet) {
  const ScopedEnv unset("LAUNCHER_A", std::nullopt);
  const ScopedEnv empty("LAUNCHER_B", "");
  const ScopedEnv other("LAUNCHER_C", std::nullopt);
  const TempFolder folder;
  EXPECT_OK(LoadToEnvIgnoreSection(folder.Write("a", "[main]\nLAUNCHER_A=1\nLAUNCHER_B=$LAUNCHER_A\n=nameless")));
  EXPECT_OK(LoadToEnvIgnoreSection(folder.Write("b", "LAUNCHER_A=2\nLAUNCHER_C=b$LAUNCHER_A")));
  EXPECT_EQ(os::GetEnv("LAUNCHER_A"), "1");
  EXPECT_EQ(os::GetEnv("LAUNCHER_B"), "");
  EXPECT_EQ(os::GetEnv("LAUNCHER_C"), "b2");

  const ScopedEnv again("LAUNCHER_C", std::nullopt);
  EXPECT_FAILS(LoadToEnvIgnoreSection(folder.Write("c", "LAUNCHER_C=1\nword")), "Can't separate key from value");
  EXPECT_EQ(os::LookupEnv("LAUNCHER_C"), std::nullopt);
  EXPECT_FAILS(LoadToEnvIgnoreSection(folder / "missing"), os::ErrNotExist);
}

}  // namespace
}  // namespace lumeris::winini
