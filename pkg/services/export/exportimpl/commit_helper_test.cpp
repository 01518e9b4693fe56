/*
 * Checks how names become elements of paths, and how requests become files and commits. The
 * commits go into a real repository in a temporary folder, and the git command reads them back, so
 * the results are judged by git itself. Each test calls `InitOrg` before it builds a request,
 * since the paths depend on the organisation's folder.
 */
#include "pkg/services/export/exportimpl/commit_helper.h"

#include <sys/stat.h>

#include "base/os/file.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::exporting {
namespace {

using sqlstore::testkit::InsertRow;

TEST(ExportedNames, AreOneElementThatGitAndDisksTake) {
  const struct {
    std::string_view name;
    std::string_view element;
  } cases[] = {
      {"CPU load.v2", "CPU load.v2"},
      {"../../root-ids", "..-..-root-ids"},
      {"a\\b", "a-b"},
      {".", "-"},
      {"..", "-"},
      {".git", "_.git"},
      {".GiT. ", "_.GiT. "},
      {".g\u200cit", "_.g\u200cit"},
      {".git::$INDEX_ALLOCATION", "_.git::$INDEX_ALLOCATION"},
      {"GIT~1", "_GIT~1"},
      {".gitmodules", "_.gitmodules"},
      {".gitignore", ".gitignore"},
      {std::string_view("a\0b", 3), "a-b"},
  };
  for (const auto& [name, element] : cases) {
    EXPECT_EQ(OneElement(name), element);
  }
  // "ü" takes two bytes, so each name has 381 and is cut at 200. They differ only in the last
  // byte, beyond the cut, so only the hash can keep them apart.
  const std::string first = OneElement(text::Repeat("ü", 190) + "1");
  const std::string second = OneElement(text::Repeat("ü", 190) + "2");
  EXPECT_LT(first.size(), 230);
  EXPECT_NE(first, second);
  // Empty elements vanish, while "." and ".." are kept as "-", so no element can lead upwards.
  EXPECT_EQ(ElementsOf("/img//../.git/x/./y"), "img/-/_.git/x/-/y");
}

class CommitHelperTest : public sqlstore::testkit::AccountsTest {
 protected:
  std::string Git(std::vector<std::string> arguments) const {
    // Git refuses a repository that belongs to another user unless its folder is listed as safe;
    // the "*" lifts that for this one call.
    arguments.insert(arguments.begin(), {"git", "-c", "safe.directory=*", "-C", folder.Path()});
    return lumeris::testkit::Run({.Arguments = std::move(arguments)}).Output;
  }

  CommitRequest Request(const std::string& path, std::string body) const {
    // The path is settled here, by what lies on the disk at this moment, so a request should be
    // built just before it is added.
    return {.Body = {{.Fpath = helper.PathOf(path), .Body = std::move(body)}}, .Comment = path};
  }

  // The folder, the flag and the list come before the helper because its options refer to them:
  // they have to be made first and destroyed last.
  const lumeris::testkit::TempFolder folder;
  std::atomic<bool> stopRequested = false;
  std::vector<std::string> told;
  CommitHelper helper =
      MUST(CommitHelper::New(ctx, {.Clock = around.Clock,
                                   .RootDir = folder.Path(),
                                   .StopRequested = stopRequested,
                                   .Broadcast = [this](std::string_view path) { told.emplace_back(path); }}));
};
INSTANTIATE_TEST_SUITE_P(, CommitHelperTest, testing::Values("sqlite3"));

TEST_P(CommitHelperTest, CommitsCarryTheirAuthorAndTime) {
  const int64_t ada = NewUser("ada", {.Email = "ada@example.org", .Name = "Ada L."});
  const int64_t noName = NewUser("bob");
  const int64_t outsider = NewUser("eve");
  // Eve stays a user but is no longer a member, so `InitOrg` doesn't load her and her commit goes
  // to the fallback author.
  MUST(store.RemoveOrgUser(ctx, {.UserId = outsider, .OrgId = MainOrgID}));
  MUST(helper.InitOrg(store, MainOrgID, "org_1"));
  const Time when = Time::FromUnix(1'600'000'000);
  // 101 is the first second that is taken as a time. For 100 and for the zero time the commit gets
  // the test clock's present, 1704164645.
  const struct {
    int64_t userID;
    Time when;
    std::string_view line;
  } cases[] = {
      {ada, when, "Ada L. <ada@example.org> 1600000000"},
      {noName, Time::FromUnix(101), "bob <bob@example.org> 101"},
      {outsider, Time::FromUnix(100), "admin <admin@localhost> 1704164645"},
      {0, {}, "admin <admin@localhost> 1704164645"},
  };
  for (const auto& [userID, time, line] : cases) {
    // Path and body are the same in all four cases, so the later commits change no content; the
    // count of 4 below shows that they are made all the same.
    CommitRequest request = Request("a/file", "same");
    request.When = time;
    request.UserID = userID;
    MUST(helper.Add(request));
    MUST(helper.Finish());
    EXPECT_EQ(Git({"log", "-1", "--format=%an <%ae> %at"}), std::string(line) + "\n");
    EXPECT_EQ(MUST(os::Stat(folder / "org_1/a/file")).Modified.Unix(), time.Unix() > 100 ? time.Unix() : 1704164645);
  }
  EXPECT_THAT(told, testing::Each("/org_1/a/file"));
  EXPECT_EQ(helper.Counter(), 4);

  MUST(helper.Add({}));
  EXPECT_EQ(Git({"rev-list", "--count", "HEAD"}), "4\n");
  stopRequested = true;
  // The stop is checked before the empty body is, so even a request without files fails now.
  EXPECT_FAILS(helper.Add({}), std::string("stop requested"));
}

TEST_P(CommitHelperTest, FilesStayInTheFolderOfTheirOrganisation) {
  MUST(helper.InitOrg(store, MainOrgID, "org_1"));
  // "" is the folder itself, and "0/x" gives "/org_10/x", a neighbour whose name begins alike.
  // "/a/../x" would end inside, but is not in its clean form.
  for (const char* path : {"", "/../x", "/../org_10/x", "0/x", "/a/../../x", "/a/../x"}) {
    CommitRequest request = Request("good", "");
    request.Body[0].Fpath = text::Concat(folder.Path(), "/org_1", path);
    EXPECT_FAILS(helper.Add(request), std::string("invalid path, must be within the root folder")) << path;
  }
  // Only the repository is there: a refused path is noticed before any folder or file is made.
  EXPECT_THAT(MUST(os::ReadNames(folder.Path())), testing::ElementsAre(".git"));
}

TEST_P(CommitHelperTest, AFileAndAFolderOfOneNameBothFindAPlace) {
  MUST(helper.InitOrg(store, MainOrgID, ""));
  // "a/b" makes "a" a folder, so the file "a" becomes "a_", and the second "a" finds that file and
  // reuses it. "c" is a file first, so "c/d" goes to "c_/d"; then "d" is a file too, and "c/d/e"
  // ends at "c_/d_/e".
  for (const char* path : {"a/b", "a", "a", "c", "c/d", "c/d/e"}) {
    MUST(helper.Add(Request(path, path)));
  }
  MUST(helper.Finish());
  EXPECT_EQ(Git({"ls-tree", "-r", "--name-only", "HEAD"}), "a/b\na_\nc\nc_/d\nc_/d_/e\n");
  EXPECT_EQ(Git({"status", "--porcelain"}), "");
}

TEST_P(CommitHelperTest, SaysWhichFileTheRepositoryRefuses) {
  MUST(helper.InitOrg(store, MainOrgID, ""));
  // The number in brackets is the size of the body, here one byte.
  EXPECT_FAILS(helper.Add(Request("a/.git/b", "x")), std::string("unable to add file: a/.git/b (1)"));
  MUST(helper.Add(Request("a", "y")));
  // Without its objects the repository can't report its status either, which leads to the other
  // message.
  MUST(os::RemoveAll(folder / ".git/objects"));
  EXPECT_FAILS(helper.Add(Request(".git/c", "z")),
               testing::MatchesRegex(R"(error adding: \.git/c \(invalud work status: .+\))"));
}

}  // namespace
}  // namespace lumeris::exporting
