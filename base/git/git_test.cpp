/*
 * Builds repositories and, where a history is read back, has the git program do it, so that git
 * itself judges the objects, packs and index. The fixture's Add writes a file into both the
 * worktree and the next commit, which keeps the two equal until a test changes the worktree on its
 * own.
 */
#include "base/git/git.h"

#include "base/crypto/hash.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::git {
namespace {

class GitTest : public testing::Test {
 protected:
  /// What the program prints, errors included.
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
  // Members are initialised in the order they stand in, so HOME leads to this unparsable file
  // before Init runs. The git program gets /dev/null in its place.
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
  // Replaces the content before any commit. The blob of "2" is in the pack all the same, with
  // nothing referring to it; --no-dangling keeps fsck from reporting it.
  Add("two", "");
  MUST(repository.Commit("first\n\nwith a body", {"Ada", "ada@example.org", when}));
  Add("a/b/one", std::string("\0\r\n", 3));
  // Without the brackets and the line break the name is "bparent 0", which can't pass for a parent
  // line. The empty address becomes "?".
  MUST(repository.Commit("", {"<b>\nparent 0", "", when + 1h}));
  MUST(repository.Commit("nothing new", {"Ünal Jr.", "<x@y>", when}));
  MUST(repository.WriteIndex());
  EXPECT_EQ(Git({"log", "--reverse", "--format=%an|%ae|%cn|%aI|%s|%b"}),
            "Ada|ada@example.org|Ada|2021-03-04T05:06:07-03:30|first|with a body\n"
            "bparent 0|?|bparent 0|2021-03-04T06:06:07-03:30||\n"
            "Ünal Jr.|x@y|Ünal Jr.|2021-03-04T05:06:07-03:30|nothing new|\n");
  EXPECT_EQ(Git({"status", "--branch", "--porcelain"}), "## main\n");
  EXPECT_EQ(Git({"fsck", "--strict", "--no-progress", "--no-dangling"}), "");
  EXPECT_EQ(Git({"show", "HEAD~2:a/b/one"}), "1");
}

TEST_F(GitTest, ALongHistoryIsReadableWhileItGrows) {
  constexpr int Commits = 400;
  const auto contentOf = [](int number) {
    std::string content;
    while (content.size() < 1000) {
      // Each round hashes all before it, so the text has little repetition to compress and the
      // packs fill up.
      content += crypto::Sha1Hex(std::to_string(number) + content);
    }
    return content;
  };
  for (int number = 0; number < Commits; ++number) {
    // The pair of remainders repeats only after 600 numbers, so each of the 400 commits adds a new
    // file.
    Add(text::Format("folder %d/%d", number % 3, number % 200), contentOf(number));
    MUST(repository.Commit(std::to_string(number), {"a", "b", when}));
  }
  const int64_t early = MUST(text::ParseInt(text::Trim(Git({"rev-list", "--count", "main"}), "\n")));
  EXPECT_GT(early, Commits / 4);
  EXPECT_EQ(Git({"log", "-1", "--format=%s"}), text::Format("%d\n", early - 1));
  EXPECT_EQ(Git({"fsck", "--strict", "--no-progress", "--no-dangling"}), "");

  MUST(repository.WriteIndex());
  EXPECT_EQ(Git({"rev-list", "--count", "main"}), text::Format("%d\n", Commits));
  EXPECT_EQ(Git({"status", "--porcelain"}) + Git({"fsck", "--strict", "--no-progress", "--no-dangling"}), "");
  // HEAD is commit 399, so HEAD~200 is commit 199, where 199 % 3 = 1 and 199 % 200 = 199.
  EXPECT_EQ(Git({"show", "HEAD~200:folder 1/199"}), contentOf(199));
  EXPECT_EQ(Git({"show", "HEAD:folder 1/100"}), contentOf(100));
}

TEST_F(GitTest, StatusNamesWhatDiffersFromTheLastCommit) {
  EXPECT_EQ(MUST(repository.Status()), "");
  for (const char* name : {"a/changed", "gone", "same"}) {
    Add(name, name);
  }
  MUST(repository.Commit("", {"a", "b", when}));
  // Nine bytes like the old content, so the size doesn't give the change away.
  folder.Write("a/changed", "otherwise");
  folder.Write("a/new", "");
  MUST(os::Remove(folder / "gone"));
  EXPECT_EQ(MUST(repository.Status()), " M a/changed\n?? a/new\n D gone\n");
}

TEST_F(GitTest, RefusesPathsThatAreNotInTheWorktree) {
  for (const char* path : {"../x", "a/../x", ".git/config", "a/.GIT/x", "/x", ""}) {
    SCOPED_TRACE(path);
    Repository fresh = MUST(Repository::Init(testkit::TempFolder().Path()));
    // A refusal by either call will do; Commit runs only if Add has let the path through.
    EXPECT_TRUE(!fresh.Add(path, "x").Ok() || !fresh.Commit("", {"a", "b", when}).Ok());
  }
}

}  // namespace
}  // namespace lumeris::git
