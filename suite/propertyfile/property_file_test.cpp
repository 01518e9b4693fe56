#include "suite/propertyfile/property_file.h"

#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::propertyfile {
namespace {

using testing::ElementsAre;
using testing::Pair;
using testkit::TempFolder;

std::string Read(const std::string& path) {
  return MUST(os::ReadFile(path));
}

TEST(PropertyFile, ReadsPairsAndNothingElse) {
  const TempFolder folder;
  Properties data{{"kept", "1"}, {"K", "old"}};
  EXPECT_OK(LoadPropertyFile(folder.Write("a",
                                          "  name =  two words   \r\n"
                                          "\t# comment = no\n"
                                          "A B=c\n"
                                          "[section]\n"
                                          "\n"
                                          "=empty\n"
                                          "K=1\n"
                                          "K=a=\"b\""),
                             data));
  EXPECT_OK(LoadPropertyFile(folder / "missing", data));
  EXPECT_THAT(data, ElementsAre(Pair("", "empty"), Pair("K", "a=\"b\""), Pair("kept", "1"), Pair("name", "two words")));
}

TEST(PropertyFile, BoundsItsLines) {
  const TempFolder folder;
  Properties data;
  const std::string longest = "K=" + std::string(65'534, 'x');
  EXPECT_OK(LoadPropertyFile(folder.Write("a", longest + "\r\n"), data));
  data.clear();
  const std::string path = folder.Write("b", "A=1\n" + longest + "x\n");
  EXPECT_FAILS(LoadPropertyFile(path, data), testing::HasSubstr("line 2 is longer than 65536 bytes"));
  EXPECT_THAT(data, testing::IsEmpty());
  EXPECT_FAILS(UpdatePropertyFile(path, {{"A", "2"}}), testing::_);
  EXPECT_TRUE(Read(path).starts_with("A=1"));
}

TEST(PropertyFile, AnUpdateChangesOnlyTheLinesOfItsKeys) {
  const TempFolder folder;
  const std::string path = folder.Write("a", "# head\r\n\nK=1\n#K=old\nKX=1\n \tK = 2\nlast");
  EXPECT_OK(UpdatePropertyFile(path, {{"K", "new = \"1\""}, {"Z", ""}, {"B", "#"}}));
  EXPECT_EQ(Read(path), "# head\n\nK=new = \"1\"\n#K=old\nKX=1\nK=new = \"1\"\nlast\nB=#\nZ=\n");
  EXPECT_EQ(MUST(os::Stat(path)).Permissions, 0600U);

  EXPECT_OK(DeletePropertyLine(path, "K", {.Permissions = 0644}));
  EXPECT_EQ(Read(path), "# head\n\n#K=old\nKX=1\nlast\nB=#\nZ=\n");
  EXPECT_EQ(MUST(os::Stat(path)).Permissions, 0644U);

  EXPECT_OK(UpdatePropertyFile(folder / "new", {{"K", "1"}}));
  EXPECT_EQ(Read(folder / "new"), "K=1\n");
}

TEST(PropertyFile, AFailedChangeLeavesTheOldFile) {
  const TempFolder folder;
  const std::string path = folder.Write("a", "K=1\n");
  const std::string cases[] = {"2\nLD_PRELOAD=x", "2\rx", {"2\0", 2}, std::string(65'536, 'x')};
  for (const std::string& evil : cases) {
    EXPECT_FAILS(UpdatePropertyFile(path, {{"A", "1"}, {"K", evil}}),
                 testing::HasSubstr("the value of \"K\" can't stand"));
    EXPECT_FAILS(CheckProperties({{evil, ""}}), testing::_);
  }
  EXPECT_FAILS(UpdatePropertyFile(path, {{"K", "2"}}, {.User = "nobody-here", .Group = "daemon"}),
               "unknown user nobody-here");
  EXPECT_EQ(Read(path), "K=1\n");
  EXPECT_THAT(MUST(os::ReadNames(folder.Path())), ElementsAre("a"));

  // A path that can't be followed is not a missing file.
  EXPECT_FAILS(UpdatePropertyFile(path + "/b", {{"K", "2"}}), testing::HasSubstr("not a directory"));
}

TEST(PropertyFile, ReplacesALinkLeftInItsWay) {
  const TempFolder folder;
  const std::string path = folder.Write("a", "K=1\n");
  const std::string precious = folder.Write("precious", "x");
  ASSERT_EQ(symlink(precious.c_str(), (path + ".tmp").c_str()), 0);
  EXPECT_OK(UpdatePropertyFile(path, {{"K", "2"}}));
  EXPECT_EQ(Read(path), "K=2\n");
  EXPECT_EQ(Read(precious), "x");
}

TEST(PropertyFile, CopiesNothingFromBehindALink) {
  const TempFolder folder;
  const std::string secret = folder.Write("secret", "root:hash\n");
  const std::string path = folder / "a";
  ASSERT_EQ(symlink(secret.c_str(), path.c_str()), 0);
  EXPECT_FAILS(UpdatePropertyFile(path, {{"K", "1"}}, {.Permissions = 0644}),
               testing::HasSubstr("too many levels of symbolic links"));
  EXPECT_FAILS(DeletePropertyLine(path, "K", {.Permissions = 0644}), testing::_);
  EXPECT_EQ(MUST(os::StatLink(path)).Kind, os::FileInfo::Type::Link);

  const std::string linked = folder / "linked";
  ASSERT_EQ(symlink(folder.Path().c_str(), linked.c_str()), 0);
  EXPECT_OK(UpdatePropertyFile(linked + "/secret", {{"K", "1"}}));
  EXPECT_EQ(Read(secret), "root:hash\nK=1\n");
}

TEST(PropertyFile, SetsTheVariablesThatAreAskedFor) {
  const TempFolder folder;
  const testkit::ScopedEnv first("SUITE_A", "old");
  const testkit::ScopedEnv second("SUITE_B", "old");
  const testkit::ScopedEnv third("SUITE_C", "old");
  const std::string_view keys[] = {"SUITE_A", "SUITE_C"};
  EXPECT_OK(LoadEnvFile(folder / "missing", keys));
  EXPECT_OK(LoadEnvFile(folder.Write("a", "SUITE_A=1\nSUITE_B=2\n"), keys));
  EXPECT_EQ(os::GetEnv("SUITE_A") + os::GetEnv("SUITE_B") + os::GetEnv("SUITE_C"), "1oldold");
  EXPECT_FAILS(LoadEnvFile(folder.Path(), keys),
               "TZRM61051-E The environment config file is the wrong format: " + folder.Path());
}

}  // namespace
}  // namespace lumeris::propertyfile
