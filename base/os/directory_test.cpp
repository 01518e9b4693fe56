#include "base/os/directory.h"

#include <fcntl.h>

#include <filesystem>

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::os {
namespace {

TEST(Directory, ReachesNothingOutside) {
  const testkit::TempFolder folder;
  folder.Write("outside/kept", "text");
  folder.Write("real/a/file", "");
  std::filesystem::create_symlink(folder / "real", folder / "way");
  const Directory directory = MUST(Directory::Open(folder / "way"));
  std::filesystem::create_symlink(folder / "outside", folder / "real/out");
  std::filesystem::create_symlink(folder / "outside/kept", folder / "real/a/link");

  constexpr int ForWriting = O_WRONLY | O_CREAT | O_TRUNC;
  EXPECT_OK(directory.MakeDirectories("a//b/./c/"));
  EXPECT_OK(MUST(directory.OpenFile("a/b/c/new", ForWriting, 0640)).Write("1"));
  EXPECT_OK(directory.MakeLink("a/b/missing", "nowhere"));
  EXPECT_EQ(MUST(Stat(folder / "real/a/b/c/new")).Permissions, 0640U);

  const std::string deep(5000, 'x');
  for (const std::string& path :
       {std::string("out/kept"), std::string("a/link"), std::string("a/b/missing"), std::string("../outside/kept"),
        std::string("a/../../outside/kept"), folder / "outside/kept", std::string("a/.."), std::string("a/"),
        std::string("."), std::string(), std::string("a/x\0y", 5), "a/" + deep}) {
    EXPECT_FALSE(directory.OpenFile(path, ForWriting, 0644)) << path;
  }
  for (const char* path : {"out/new", "out", "../new", "a/file", "/tmp"}) {
    EXPECT_FALSE(directory.MakeDirectories(path)) << path;
  }
  EXPECT_FAILS(directory.MakeLink("out/new", "x"), "open " + folder / "way/out" + ": not a directory");
  EXPECT_FALSE(directory.Remove("out/kept"));
  EXPECT_OK(directory.Remove("out"));
  EXPECT_EQ(MUST(ReadFile(folder / "outside/kept")), "text");
  EXPECT_EQ(MUST(ReadNames(folder / "outside")).size(), 1);
}

}  // namespace
}  // namespace lumeris::os
