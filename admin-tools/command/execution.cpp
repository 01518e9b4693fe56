/*
 * Runs other programs for the tools and builds the control of services on top. Commands go through
 * `RunToEnd`, which logs the command line and the output and gives the exit status.
 * `RunSuccessfully` turns a status other than 0 into a short error, and `ExecCommand` puts the
 * command line in front of it. The service functions call systemctl this way and tell the user how
 * it went.
 */
#include "admin-tools/command/execution.h"

#include "base/os/child_process.h"
#include "base/os/environment.h"
#include "base/text/strings.h"

namespace lumeris::command {
namespace {

constexpr std::string_view RestartCompleted = "TZRM61009-I Restart completed";

/// Its exit status. Fails when it has none.
Result<int> RunToEnd(const Tool& tool, const std::vector<std::string>& command) {
  tool.Log.Put(linelog::Level::Info, text::Join(command, " "));
  // A program that reads its input meets the end at once, instead of waiting for someone at the
  // terminal.
  const os::File nothing = TRY(os::File::Open("/dev/null"));
  const auto child = TRY(os::ChildProcess::Start({.Arguments = command,
                                                  .Environment = os::AllEnv(),
                                                  .Input = nothing.GetDescriptor(),
                                                  .SparesDescendants = true}));
  // The output is read to its end before the wait, since a child that fills its pipe would block
  // and not end.
  while (const auto output = TRY(child->Read({}))) {
    tool.Log.Put(output->IsError ? linelog::Level::Error : linelog::Level::Info, output->Text);
  }
  const int status = TRY(child->Wait({}));
  if (child->WasEndedBySignal()) {
    // After a signal the status is 128 plus its number, so 143 gives "ended by signal 15".
    return errors::Format("ended by signal %d", status - 128);
  }
  return status;
}

/// Fails like `ExecCommand`, but with "exit status 1" alone: scripts read the messages in which that stands.
Result<> RunSuccessfully(const Tool& tool, const std::vector<std::string>& command) {
  if (const int status = TRY(RunToEnd(tool, command)); status != 0) {
    return errors::Format("exit status %d", status);
  }
  return {};
}

Result<> RestartUnit(const Tool& tool, std::string_view message, const std::string& unit) {
  tool.Log.Stdout("%s ...", message);
  TRY(ExecCommand(tool, {"systemctl", "restart", unit}));
  tool.Log.Stdout("%s", RestartCompleted);
  return {};
}

}  // namespace

Result<> ExecCommand(const Tool& tool, const std::vector<std::string>& command) {
  // `%w` keeps the cause within the new error, so a caller can still recognise one such as
  // `os::ErrNotExist`.
  TRY_OR(RunSuccessfully(tool, command), errors::Format("%s: %w", text::Join(command, " "), error));
  return {};
}

int ExecCommandGetExitCode(const Tool& tool, const std::vector<std::string>& command) {
  return RunToEnd(tool, command).Or(-1);
}

struct ServiceController::Change {
  std::string Verb;
  std::string_view Beginning;
  std::string_view Failure;
  std::string_view Success;
};

bool ServiceController::IsStarted() const {
  return ExecCommand(tool, {"systemctl", "status", serviceUnit}).Ok();
}

bool ServiceController::IsStopped() const {
  // -1, when systemctl gave no status, lies outside the range below just as 4 does. Such a unit
  // counts as not stopped, and `IsStarted` is false for it too.
  const int status = ExecCommandGetExitCode(tool, {"systemctl", "status", serviceUnit});
  return status >= 1 && status <= 3;  // 4 is an unknown unit.
}

Result<> ServiceController::Restart() const {
  return Make({"restart", "TZRM61061-I Restarting", "TZRM61062-E Failed to restart", RestartCompleted});
}

Result<> ServiceController::RestartIfStarted() const {
  // A unit that isn't started, or whose state is unknown, is left alone, and that counts as
  // success.
  return IsStarted() ? Restart() : Result<>();
}

Result<> ServiceController::Start() const {
  return Make({"start", "TZRM61064-I Starting", "TZRM61065-E Failed to start", "TZRM61066-I Start completed"});
}

Result<> ServiceController::Stop() const {
  return Make({"stop", "TZRM61067-I Stoping", "TZRM61068-E Failed to stop", "TZRM61069-I Stop completed"});
}

Result<> ServiceController::Make(const Change& change) const {
  tool.Log.Stdout("%s %s ...", change.Beginning, serviceNameForLog);
  if (Result<> made = RunSuccessfully(tool, {"systemctl", change.Verb, serviceUnit}); !made) {
    // This goes through `Stdout`, so the file has the failure as information in spite of its "-E".
    // The error is the short one, such as "exit status 4", without the command line.
    tool.Log.Stdout("%s %s. error : %s.", change.Failure, serviceNameForLog, made.Err());
    return made;
  }
  tool.Log.Stdout("%s", change.Success);
  return {};
}

ServiceController LumerisGuiServiceController(const Tool& tool) {
  return {tool, "ardentix-lumeris-tessaly.service", text::Concat(tool.ProductShortDisplayName(), " GUI")};
}

Result<> RestartArdentixLumeris(const Tool& tool) {
  return RestartUnit(tool, text::Concat("TZRM61008-I Restarting ", tool.ProductShortDisplayName()),
                     "ardentix-lumeris.target");
}

Result<> RestartVestrane(const Tool& tool) {
  return RestartUnit(tool, "TZRM61010-I Restarting Vestrane", "vtrportal.service");
}

void RestoreconIgnoreError(const Tool& tool, const std::string& filePath) {
  if (const Result<> restored = RunSuccessfully(tool, {"/usr/sbin/restorecon", "-v", filePath}); !restored) {
    tool.Log.PutErrLog("fail to execute restorecon : %s", restored.Err());
  }
}

}  // namespace lumeris::command
