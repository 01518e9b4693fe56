/*
 * Runs copies of two launchers in a temporary folder and checks which "tessaly" program they turn
 * into. The scripts print their arguments and a variable and exit with 7, so the test sees that
 * arguments, environment and exit status all pass through. The steps run in order, each building
 * on the files left by those before.
 */
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::cmd {
namespace {

using testkit::BuiltProgram;
using Words = std::vector<std::string>;

class LauncherTest : public testing::Test {
 protected:
  LauncherTest() {
    for (const char* name : {"tessaly-cli", "tessaly-server"}) {
      EXPECT_EQ(testkit::Run({.Arguments = {"cp", BuiltProgram(name), folder / name}}).Output, "");
    }
  }

  /// Writes a program that tells how it was started.
  void WriteProgram(const std::string& name, std::string_view greeting) const {
    const std::string script = text::Format("#!/bin/sh\necho \"%s $*, $COLOR\"\nexit 7\n", greeting);
    MUST(os::ChangePermissions(folder.Write(name, script), 0755));
  }

  testkit::Outcome Launch(const std::string& program, const Words& arguments) const {
    Words words{program};
    words.insert(words.end(), arguments.begin(), arguments.end());
    // This PATH has no system folder, so the scripts may use only what the shell itself provides.
    return testkit::Run({.Arguments = words,
                         .Environment = {{"PATH", "/nowhere:" + folder / "a" + ":" + folder / "b"}, {"COLOR", "red"}},
                         .Directory = folder.Path()});
  }

  const testkit::TempFolder folder;
};

TEST_F(LauncherTest, BecomesTheProgramBesideItOrTheOneInThePath) {
  testkit::Outcome outcome = Launch(folder / "tessaly-cli", {});
  EXPECT_EQ(outcome.Status, 1);
  EXPECT_EQ(outcome.Output, "Error locating tessaly: no such program in PATH\n");

  // "a" comes first in the PATH, but its file can't be run, so the search must go on to "b".
  folder.Write("a/tessaly", "not executable");
  WriteProgram("b/tessaly", "from the path");
  outcome = Launch(folder / "tessaly-cli", {"plugins", "ls", "--help"});
  EXPECT_EQ(outcome.Status, 7);
  EXPECT_EQ(outcome.Output, "from the path cli plugins ls --help, red\n");

  WriteProgram("tessaly", "beside it");
  // The link lies in "b" next to another tessaly. The expected answer shows that the launcher
  // looks beside the link's target.
  EXPECT_EQ(testkit::Run({.Arguments = {"ln", "-s", folder / "tessaly-server", folder / "b/link"}}).Output, "");
  EXPECT_EQ(Launch(folder / "b/link", {"--config", "x"}).Output, "beside it server --config x, red\n");

  folder.Write("tessaly", "not executable");
  // WriteProgram gave this file mode 0755. Once it can't be run, the launcher must fail, although
  // "b" still has a program that could.
  MUST(os::ChangePermissions(folder / "tessaly", 0644));
  outcome = Launch(folder / "tessaly-cli", {});
  EXPECT_EQ(outcome.Status, 1);
  EXPECT_EQ(outcome.Output, "Error running " + folder / "tessaly" + ": exec: permission denied\n");
}

}  // namespace
}  // namespace lumeris::cmd
