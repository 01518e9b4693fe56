/*
 * Moves the service to a new port. The argument and the availability of the port are checked
 * before the first write; then come the configuration files, the OVF server's port, the firewall,
 * the server address and the restart. A failing step ends the run, and nothing here undoes the
 * steps before it. The new port replaces the old one in the loaded properties, while the old one
 * is kept so that the firewall step can close it.
 */
#include "admin-tools/command/execution.h"
#include "admin-tools/command/frame.h"
#include "admin-tools/command/registration.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris {

using namespace command;

namespace {

constexpr std::string_view SkipRestart = "skipRestart";

// The pipeline's status is that of grep, so the answer is false only when the script prints a line
// such as "User : root". A script that prints nothing leads to true, and with it to the stricter
// port range.
bool IsNonRootProcess(const Tool& tool) {
  return !ExecCommand(tool, {"sh", "-c",
                             tool.Folders.Install +
                                 R"(/bin/changenonroot --status --skip-verify | grep -E '^User\s*:\s*root$')"})
              .Ok();
}

/// The port as it was typed, which is how it is written everywhere.
Result<std::string> ParsePortNumber(const Tool& tool, const Invocation& invocation) {
  if (invocation.Arguments.empty()) {
    return InvalidOptionError("TZRM61039-E Port number is not specified\n");
  }
  const std::string& typed = invocation.Arguments.front();
  // A failed parse becomes 0, so one test refuses "0", text that isn't a number and "65536", which
  // doesn't fit into 16 bits.
  const uint64_t number = text::ParseUint(typed, 10, 16).Or(0);
  if (number == 0) {
    return InvalidOptionError("TZRM61040-E Range of port number is 1 to 65535");
  }
  // The user is queried before the number is compared, so the script runs for high ports too. For
  // a non-root user 1023 is refused and 1024 accepted.
  if (IsNonRootProcess(tool) && number < 1024) {
    return InvalidOptionError(
        "TZRM61063-E When the process execution user is non-root, the port number must be in the range 1024 to 65535.");
  }
  // Leading zeros survive: "08443" is checked as 8443 but handed on with its zero.
  return typed;
}

Result<> CheckPortAvailability(const Tool& tool, const std::string& port) {
  tool.Log.PutInfoLog("TZRM61032-I Checking port availability");
  // lsof exits with 0 when it finds a socket on the port, so here success of the command means
  // refusal.
  if (ExecCommand(tool, {"lsof", "-i:" + port}).Ok()) {
    return InvalidOptionError("TZRM61041-E This port is already used");
  }
  tool.Log.PutInfoLog("TZRM61033-I This port is not used");
  return {};
}

bool IsFirewalldStarted(const Tool& tool) {
  tool.Log.PutInfoLog("TZRM61030-I Checking if a firewalld service starts");
  // systemctl exits with another status than 0 for a stopped unit as well as for an unknown one,
  // and both count as not started.
  const bool isStarted = ExecCommand(tool, {"systemctl", "status", "firewalld"}).Ok();
  if (!isStarted) {
    tool.Log.PutInfoLog("TZRM61031-I A firewalld service doesn't start");
  }
  return isStarted;
}

Result<> UpdateFirewallIfStarted(const Tool& tool, const std::string& newPort, const std::string& currentPort) {
  if (!IsFirewalldStarted(tool)) {
    tool.Log.Stdout(
        "TZRM61028-I Firewall configuration was skipped because firewalld is not active. Open the port manually.");
    return {};
  }
  tool.Log.Stdout("TZRM61035-I Updating firewall setting");
  // Without a recorded port there is nothing to close, and the argument would shrink to
  // "--remove-port=/tcp".
  if (!currentPort.empty()) {
    tool.Log.PutInfoLog("TZRM61036-I Closing current port: %s", currentPort);
    TRY(ExecCommand(tool, {"firewall-cmd", text::Concat("--remove-port=", currentPort, "/tcp"), "--permanent"}));
  }
  tool.Log.PutInfoLog("TZRM61037-I Opening New port: %s", newPort);
  TRY(ExecCommand(tool, {"firewall-cmd", text::Concat("--add-port=", newPort, "/tcp"), "--permanent"}));
  tool.Log.PutInfoLog("TZRM61038-I Reloading firewall setting");
  // Rules changed with --permanent don't touch the running firewall, so the reload has to follow
  // both changes.
  TRY(ExecCommand(tool, {"firewall-cmd", "--reload"}));
  tool.Log.Stdout("TZRM61014-I Update completed");
  return {};
}

Result<> ChangeServicePortNumber(const Tool& tool, const Invocation& invocation) {
  const std::string newPort = TRY(ParsePortNumber(tool, invocation));
  Properties properties = TRY(LoadAllLumerisProperties(tool.Folders));
  const std::string currentPort = std::exchange(properties["LUMERIS_APIGW_PORT"], newPort);
  // Fails when the properties yield no host, which ends the run before the port is probed or a
  // file is written.
  const std::string currentHost = TRY(TalvikHost(properties));
  tool.Log.Stdout("TZRM61027-I Current Port: %s New Port: %s", currentPort.empty() ? "(not in use)" : currentPort,
                  newPort);
  TRY(CheckPortAvailability(tool, newPort));

  const Folders& folders = tool.Folders;
  const std::string publicUri = TRY(PublicUri(currentHost, newPort));
  const FileChange changeOfVtrUri = ChangeOfVtrUri(folders, publicUri);
  const std::vector<FileChange> changes = {
      ChangeOfRootUrl(folders, publicUri),
      ChangeOfHostInfo(folders, "LUMERIS_APIGW_PORT", newPort),
      {.Path = folders.Data + "/apigw/user.conf",
       .Values = {{"APIGW_PROXY_LISTEN", text::Format("0.0.0.0:%s ssl", newPort)}},
       .Attributes = {}},
      {.Path = folders.Data + "/etl/config/user.properties", .Values = {{"qzt.qj.inventory.access.port", newPort}}},
      {.Path = SystemEnvPath(folders), .Values = {{"QZT_QJ_INVENTORY_ACCESS_PORT", newPort}}},
  };
  const bool isRegistered = IsRegisteredWithVTR(tool);
  // Settled before the first write, so an error from the lookup leaves the files as they were.
  const bool isPaired = isRegistered && TRY(IsPairedWithInternalOvfVtr(tool, currentHost, properties));

  TRY(UpdateLumerisConfig(tool, properties, isRegistered, changes));
  TRY(ChangeOvfVtrPortNumber(tool, newPort));
  TRY(UpdateFirewallIfStarted(tool, newPort, currentPort));
  // Until the restart the gateway listens on the old port. A run that breaks off before must find the server there.
  if (isPaired) {
    TRY(MakeChange(tool, changeOfVtrUri));
  }
  // With the switch, the restart that brings the new port into effect is left to the caller.
  if (!invocation.Options.contains(SkipRestart)) {
    TRY(RestartArdentixLumeris(tool));
  }
  tool.Log.Stdout("TZRM61029-I Successfully changed port number");
  return {};
}

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  return lumeris::command::RunApp({.Name = "portmerle",
                                   .Usage = "Change service port",
                                   .ArgsUsage = "[portNumber]",
                                   .Options = {{.Name = lumeris::SkipRestart, .IsSwitch = true}},
                                   .Action = lumeris::ChangeServicePortNumber,
                                   .BetweenHelpSections = "",
                                   .AfterError = "\n"},
                                  "/", {arguments, arguments + count});
}
