#include "base/os/file.h"

#include <unistd.h>

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::os {
namespace {

TEST(File, FailuresNameTheOperationThePathAndTheirKind) {
  const testkit::TempFolder folder;
  const std::string file = folder.Write("a", "text");

  EXPECT_FAILS(ReadFile(folder / "b"), "open " + folder / "b" + ": no such file or directory");
  EXPECT_FAILS(ReadFile(folder / "b"), ErrNotExist);
  EXPECT_FAILS(ReadFile(file + '\0' + ".png"), testing::EndsWith("invalid argument"));
  EXPECT_FAILS(MakeDirectories(file + "/below"), "mkdir " + file + ": not a directory");
  EXPECT_FAILS(WriteFile("/dev/full", "x"), "write /dev/full: no space left on device");
}

TEST(File, GlobTakesTheFolderLiterally) {
  const testkit::TempFolder folder;
  const std::string second = folder.Write("[a]*/mail/b.txt", "");
  const std::string first = folder.Write("[a]*/mail/B.txt", "");
  for (const char* other : {"[a]*/mail/.b.txt", "[a]*/mail/b.html", "[a]*/mail/deep/c.txt", "a/mail/d.txt"}) {
    folder.Write(other, "");
  }
  EXPECT_THAT(Glob(folder / "[a]*", "m?il/*.txt"), testing::ElementsAre(first, second));
  EXPECT_THAT(Glob(folder / "missing", "*"), testing::IsEmpty());
}

TEST(File, ListingAndRemovingDoNotFollowLinks) {
  const testkit::TempFolder folder;
  const std::string outside = folder.Write("outside/kept", "text");
  folder.Write("tree/b/deep/file", "");
  folder.Write("tree/B", "123");
  ASSERT_EQ(symlink((folder / "outside").c_str(), (folder / "tree/a").c_str()), 0);

  const std::vector<FileInfo> entries = MUST(ReadDirectory(folder / "tree"));
  ASSERT_EQ(entries.size(), 3);
  EXPECT_EQ(entries[0].Size, 3);
  EXPECT_EQ(entries[1].Kind, FileInfo::Type::Link);
  EXPECT_TRUE(entries[2].IsDirectory());

  EXPECT_OK(RemoveAll(folder / "tree"));
  EXPECT_FAILS(Stat(folder / "tree"), ErrNotExist);
  EXPECT_EQ(MUST(ReadFile(outside)), "text");
}

TEST(File, ReadsStopAtTheirLimit) {
  File file = MUST(File::CreateAnonymous());
  MUST(file.Write("0123456789"));
  MUST(file.SeekTo(2));
  io::LimitedReader middle(file, 3);
  EXPECT_EQ(MUST(io::ReadAll(middle, 3)), "234");
  EXPECT_FAILS(io::ReadAll(file, 4), io::ErrTooLarge);
}

}  // namespace
}  // namespace lumeris::os
