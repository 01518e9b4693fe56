#include "pkg/util/filepath.h"

#include <unistd.h>

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::util {
namespace {

using testing::ElementsAre;

constexpr WalkOptions Following{.FollowLinks = true, .DetectLinkLoops = true};

class WalkTest : public testing::Test {
 protected:
  void Link(std::string_view name, const std::string& target) const {
    ASSERT_EQ(symlink(target.c_str(), (folder / name).c_str()), 0);
  }

  /// Walks "root" and notes each path. Entries named "skipped" ask to be skipped.
  Result<> WalkRoot(WalkOptions options) {
    return Walk(
        top + "/root", options,
        [this](const std::string& path, const os::FileInfo& info, const std::optional<Error>& error) -> Result<> {
          visited.emplace_back(text::TrimPrefix(path, top + "/"));
          if (error) {
            return *error;
          }
          return info.Name == "skipped" ? Result<>(ErrWalkSkipDir) : Result<>();
        });
  }

  testkit::TempFolder folder;
  std::string top = MUST(os::RealPath(folder.Path()));
  std::vector<std::string> visited;
};

TEST_F(WalkTest, VisitsInOrderAndOnlyDistWhereThereIsOne) {
  for (const auto* file :
       {"root/z", "root/built/dist/a", "root/built/src/b", "root/plain/dist", "root/plain/c", "root/skipped/d"}) {
    folder.Write(file, "");
  }
  ASSERT_OK(WalkRoot(Following));
  EXPECT_THAT(visited, ElementsAre("root", "root/built", "root/built/dist", "root/built/dist/a", "root/plain",
                                   "root/plain/c", "root/plain/dist", "root/skipped", "root/z"));
}

TEST_F(WalkTest, FollowsLinksToDirectoriesOnlyWhenAsked) {
  folder.Write("root/a", "");
  folder.Write("outside/b", "");
  Link("root/directory", "../outside");
  Link("root/file", "../outside/b");
  Link("root/skipped", "../nowhere");

  ASSERT_OK(WalkRoot(Following));
  EXPECT_THAT(visited,
              ElementsAre("root", "root/a", "root/directory", "outside", "outside/b", "root/file", "root/skipped"));

  visited.clear();
  ASSERT_OK(WalkRoot({}));
  EXPECT_THAT(visited, ElementsAre("root", "root/a", "root/directory", "root/file", "root/skipped"));
}

TEST_F(WalkTest, ALoopEndsInAnError) {
  folder.Write("root/a", "");
  Link("root/loop", ".");
  EXPECT_FAILS(WalkRoot(Following),
               text::Format("potential symLink infinite loop, path: %s/root/loop, link to: %s/root", top, top));
  EXPECT_FAILS(WalkRoot({.FollowLinks = true}), testing::HasSubstr("levels of symbolic links"));
}

TEST_F(WalkTest, TheFirstErrorEndsIt) {
  EXPECT_FAILS(WalkRoot(Following), os::ErrNotExist);

  folder.Write("root/skipped", "a file can't be skipped");
  folder.Write("root/z", "");
  EXPECT_FAILS(WalkRoot(Following), ErrWalkSkipDir);
  EXPECT_THAT(visited, ElementsAre("root", "root/skipped"));
}

TEST(CleanRelativePath, NeverClimbsOut) {
  EXPECT_EQ(CleanRelativePath("../../a/b"), "a/b");
  EXPECT_EQ(CleanRelativePath("/a/../../b/./c/"), "b/c");
  EXPECT_EQ(CleanRelativePath("/"), ".");
  EXPECT_EQ(CleanRelativePath(""), ".");
}

}  // namespace
}  // namespace lumeris::util
