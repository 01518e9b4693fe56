#include "base/git/git.h"

#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::git {
namespace {

class GitTest : public testing::Test {
 protected:
  /// What the program answers, or fails with.
  std::string Git(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"git", "-c", "safe.directory=*"});
    return testkit::Run({.Arguments = std::move(arguments),
                         .Environment = {{"GIT_CONFIG_GLOBAL", "/dev/null"}},
                         .Directory = folder.Path()})
        .Output;
  }

  /// Into the worktree and the next commit.
  void Add(const std::string& path, const std::string& content) {
    folder.Write(path, content);
    MUST(repository.Add(path, content));
  }

  // The user's settings of git don't matter.
  const testkit::TempFolder home;
  const std::string settings = home.Write(".gitconfig", "[broken");
  const testkit::ScopedEnv leadsThere{"HOME", home.Path()};

  const testkit::TempFolder folder;
  Repository repository = MUST(Repository::Init(folder.Path()));
  const Time when = MUST(Time::Parse(layouts::RFC3339, "2021-03-04T05:06:07-03:30"));
};

TEST_F(GitTest, CommitsAreAHistoryThatGitAccepts) {
  EXPECT_FAILS(Repository::Init(folder.Path()), ErrRepositoryExists);
  Add("a/b/one", "1");
  Add("two", "2");
  Add("two", "");
  MUST(repository.Commit("first\n\nwith a body", {"Ada", "ada@example.org", when}));
  Add("a/b/one", std::string("\0\r\n", 3));
  MUST(repository.Commit("", {"<b>\nparent 0", "", when + 1h}));
  MUST(repository.Commit("nothing new", {"Ünal Jr.", "<x@y>", when}));
  EXPECT_EQ(Git({"log", "--reverse", "--format=%an|%ae|%cn|%aI|%s|%b"}),
            "Ada|ada@example.org|Ada|2021-03-04T05:06:07-03:30|first|with a body\n"
            "bparent 0|?|bparent 0|2021-03-04T06:06:07-03:30||\n"
            "Ünal Jr.|x@y|Ünal Jr.|2021-03-04T05:06:07-03:30|nothing new|\n");
  MUST(repository.WriteIndex());
  EXPECT_EQ(Git({"status", "--branch", "--porcelain"}), "## main\n");
  EXPECT_EQ(Git({"fsck", "--strict", "--no-progress", "--no-dangling"}), "");
  EXPECT_EQ(Git({"show", "HEAD~2:a/b/one"}), "1");
}

TEST_F(GitTest, StatusNamesWhatDiffersFromTheLastCommit) {
  EXPECT_EQ(MUST(repository.Status()), "");
  for (const char* name : {"a/changed", "gone", "same"}) {
    Add(name, name);
  }
  MUST(repository.Commit("", {"a", "b", when}));
  folder.Write("a/changed", "otherwise");
  folder.Write("a/new", "");
  MUST(os::Remove(folder / "gone"));
  EXPECT_EQ(MUST(repository.Status()), " M a/changed\n?? a/new\n D gone\n");
}

TEST_F(GitTest, RefusesPathsThatAreNotInTheWorktree) {
  for (const char* path : {"../x", "a/../x", ".git/config", "a/.GIT/x", "/x", ""}) {
    SCOPED_TRACE(path);
    Repository fresh = MUST(Repository::Init(testkit::TempFolder().Path()));
    EXPECT_TRUE(!fresh.Add(path, "x").Ok() || !fresh.Commit("", {"a", "b", when}).Ok());
  }
}

}  // namespace
}  // namespace lumeris::git
