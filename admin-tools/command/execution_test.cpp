#include "admin-tools/command/execution.h"

#include "base/os/environment.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::command {
namespace {

using lumeris::testkit::ScopedEnv;
using lumeris::testkit::TempFolder;
using testing::HasSubstr;

// The order of the members matters: `path` and `tool` are made from `folder`, which must therefore
// be built first and removed last. The constructor's body opens the log once they exist.
class Execution : public testing::Test {
 protected:
  Execution() { MUST(tool.Log.Open(folder / "log", clilog::Mode::Background)); }

  std::string Log() const { return MUST(os::ReadFile(folder / "log")); }

  /// From now on the service manager ends with this status.
  void AnswerStatus(int status) {
    // The script ignores its arguments, so each verb gets the same status. It must be executable
    // to be found through `PATH`.
    MUST(os::ChangePermissions(folder.Write("systemctl", text::Format("#!/bin/sh\nexit %d\n", status)), 0755));
  }

  const TempFolder folder;
  // The old folders stay behind the new one, because the tests still need `sh`, `cat` and `sleep`.
  const ScopedEnv path{"PATH", text::Concat(folder.Path(), ":", os::GetEnv("PATH"))};
  Tool tool{folder.Path()};
};

TEST_F(Execution, LogsWhatAProgramWritesAndSparesWhatItStarts) {
  // The process that stays behind holds the output open.
  EXPECT_OK(
      ExecCommand(tool, {"sh", "-c", "cat; echo out%d; echo err >&2; sleep 600 & echo $! > \"$0\"", folder / "id"}));
  EXPECT_THAT(Log(), HasSubstr("[INFO]  sh -c cat; echo out%d;"));
  // One line feed comes from `echo` and one from the logger. "%d" must arrive as it stands, which
  // shows that output isn't taken for a format.
  EXPECT_THAT(Log(), HasSubstr("[INFO]  out%d\n\n"));
  EXPECT_THAT(Log(), HasSubstr("[ERROR] err\n\n"));
  // Ends the `sleep` left behind, whose process id the first command wrote to the file passed as
  // `$0`.
  EXPECT_OK(ExecCommand(tool, {"sh", "-c", "kill \"$(cat \"$0\")\"", folder / "id"}));

  EXPECT_FAILS(ExecCommand(tool, {"sh", "-c", "exit 3"}), "sh -c exit 3: exit status 3");
  EXPECT_FAILS(ExecCommand(tool, {"sh", "-c", "kill $$"}), "sh -c kill $$: ended by signal 15");
  EXPECT_FAILS(ExecCommand(tool, {"no-such-program"}), os::ErrNotExist);
  EXPECT_EQ(ExecCommandGetExitCode(tool, {"sh", "-c", "exit 3"}), 3);
  EXPECT_EQ(ExecCommandGetExitCode(tool, {"sh", "-c", "kill $$"}), -1);
}

TEST_F(Execution, ControlsServices) {
  const ServiceController console = LumerisGuiServiceController(tool);
  for (const int status : {0, 1, 2, 3, 4}) {
    AnswerStatus(status);
    EXPECT_EQ(console.IsStarted(), status == 0);
    EXPECT_EQ(console.IsStopped(), status >= 1 && status <= 3);
  }
  // The loop has left the answer at 4, so both changes fail here.
  EXPECT_FAILS(console.Start(), "exit status 4");
  EXPECT_FAILS(console.Stop(), "exit status 4");
  AnswerStatus(0);
  EXPECT_OK(console.Start());
  EXPECT_OK(console.Stop());
  const std::string log = Log();
  for (const std::string_view line :
       {"TZRM61064-I Starting Ardentix lumeris GUI ...",
        "TZRM61065-E Failed to start Ardentix lumeris GUI. error : exit status 4.", "TZRM61066-I Start completed",
        "TZRM61067-I Stoping Ardentix lumeris GUI ...",
        "TZRM61068-E Failed to stop Ardentix lumeris GUI. error : exit status 4.", "TZRM61069-I Stop completed"}) {
    // Failures are expected as information too, since they are told with `Stdout`.
    EXPECT_THAT(log, HasSubstr(text::Concat("[INFO]  ", line, "\n")));
  }
}

TEST_F(Execution, HintsAtAProductThatIsRegisteredAlready) {
  constexpr std::string_view Beginning =
      "TZRM61025-E An error occurred while integrating with the specified Vestrane. ";
  EXPECT_EQ(
      VtrIntegrationError(tool, errors::New("409 ")).Text(),
      text::Concat(Beginning, "Delete the existed Ardentix lumeris from the specfied Vestrane. ErrorCode : 409 "));
  // The text "409 " above brings the hint, while this one, which merely begins with it, doesn't.
  // Its "%d" must come through unchanged.
  EXPECT_EQ(VtrIntegrationError(tool, errors::New("409 %d")).Text(), text::Concat(Beginning, "ErrorCode : 409 %d"));
}

}  // namespace
}  // namespace lumeris::command
