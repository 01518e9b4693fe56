/*
 * Runs ReplaceFile and StagedFile on real files in a temporary folder. Besides content and mode,
 * the tests list the folder's names, which shows whether a staging file was left behind.
 */
#include "base/os/staged_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::os {
namespace {

using testing::ElementsAre;

TEST(ReplaceFile, GivesTheNewFileItsOwnerAndMode) {
  const testkit::TempFolder folder;
  const std::string path = folder.Write("settings", "old");
  // Only root may give files away, so other users name themselves as the owner.
  const Owner owner = geteuid() == 0 ? Owner{1234, 2345} : Owner{geteuid(), getegid()};
  // Shows both rules for the mode: the given 0664 stays as it is, while the default 0644 loses the
  // bits of 027 and becomes 0640.
  const mode_t usual = umask(027);
  EXPECT_OK(ReplaceFile(path, "new", {.Permissions = 0664, .NewOwner = owner}));
  EXPECT_OK(ReplaceFile(folder / "made", "new"));
  umask(usual);

  EXPECT_EQ(MUST(ReadFile(path)), "new");
  struct stat status;
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0664);
  EXPECT_EQ(status.st_uid, owner.User);
  EXPECT_EQ(status.st_gid, owner.Group);
  EXPECT_EQ(MUST(Stat(folder / "made")).Permissions, 0640);
  EXPECT_THAT(MUST(ReadNames(folder.Path())), ElementsAre("made", "settings"));
}

TEST(ReplaceFile, WritesThroughNoLinkLeftUnderTheStagingName) {
  const testkit::TempFolder folder;
  const std::string outside = folder.Write("outside", "kept");
  // The link takes the staging name, so the first exclusive open fails and the link itself is
  // removed.
  ASSERT_EQ(symlink(outside.c_str(), (folder / "settings.tmp").c_str()), 0);
  EXPECT_OK(ReplaceFile(folder / "settings", "new", {.Name = "settings.tmp"}));
  EXPECT_EQ(MUST(ReadFile(outside)), "kept");
  EXPECT_EQ(MUST(StatLink(folder / "settings")).Kind, FileInfo::Type::Regular);
  EXPECT_THAT(MUST(ReadNames(folder.Path())), ElementsAre("outside", "settings"));
}

TEST(StagedFile, VanishesUnlessItTakesItsPlace) {
  const testkit::TempFolder folder;
  folder.Write("settings/deep", "");
  // The rename fails, for a file cannot replace a directory. By then the staging file was filled,
  // and it must be gone at the end.
  EXPECT_FAILS(ReplaceFile(folder / "settings", "new"), testing::EndsWith("is a directory"));
  {
    StagedFile abandoned = MUST(StagedFile::Create(folder / "other"));
    EXPECT_OK(abandoned.Fill("new"));
    // "settings" and the staging file, which is still there after Fill.
    EXPECT_EQ(MUST(ReadNames(folder.Path())).size(), 2);
  }
  EXPECT_THAT(MUST(ReadNames(folder.Path())), ElementsAre("settings"));
}

}  // namespace
}  // namespace lumeris::os
