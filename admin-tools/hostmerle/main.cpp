/*
 * Gives the installation a new host name. The argument is checked and lower-cased before the
 * properties are loaded, and the old name is kept aside because the paired server is still known
 * by it. The resulting file changes go to UpdateLumerisConfig as one list; ownership of the
 * customize file, the OVF server's host name and the restart follow in that order. A failing step
 * ends the run, and nothing here undoes the steps before it.
 */
#include <unistd.h>

#include "admin-tools/command/execution.h"
#include "admin-tools/command/option_input.h"
#include "admin-tools/command/registration.h"
#include "base/os/accounts.h"

namespace lumeris {

using namespace command;

namespace {

Result<std::string> ParseHostName(const Tool& tool, const Invocation& invocation) {
  const std::string_view given = invocation.FirstArgument();
  if (given.empty()) {
    return InvalidOptionError("TZRM61050-E Host name is not specified");
  }
  // A value that can't be stored is reported with its own text as an option error, the same kind
  // of error as a missing name.
  TRY_OR(propertyfile::CheckProperties({{"LUMERIS_HOSTNAME", std::string(given)}}),
         InvalidOptionError(std::string(error.Text())));
  return ConvertToLowerCase(tool, given);
}

Result<> GiveVtrCustomizeToArdentix(const Tool& tool) {
  const std::string path = VtrCustomizeFilePath(tool.Folders);
  const os::Owner owner = TRY(os::LookupOwner(OwnedByArdentix.User, OwnedByArdentix.Group));
  // The file's folder belongs to the service, which must not get other people's files by laying a link there.
  if (lchown(path.c_str(), owner.User, owner.Group) < 0) {
    const Error error = os::LastError("chown", path);
    // A missing file counts as success, so an installation without it can still change its name.
    return error.Is(os::ErrNotExist) ? Result<>() : error;
  }
  return {};
}

Result<> ChangeHostName(const Tool& tool, const Invocation& invocation) {
  const std::string newHost = TRY(ParseHostName(tool, invocation));
  Properties properties = TRY(LoadAllLumerisProperties(tool.Folders));
  // From here on the properties hold the new name, and currentHost the one they held before.
  const std::string currentHost = std::exchange(properties["LUMERIS_HOSTNAME"], newHost);
  const std::string publicUri =
      TRY_OR(PublicUri(newHost, properties["LUMERIS_APIGW_PORT"]), InvalidOptionError(std::string(error.Text())));
  const bool isRegistered = IsRegisteredWithVTR(tool);

  std::vector<FileChange> changes = {ChangeOfRootUrl(tool.Folders, publicUri)};
  // The pairing is looked up only for a registered product, so an error from that lookup can't
  // stop an unregistered one.
  if (isRegistered && TRY(IsPairedWithInternalOvfVtr(tool, currentHost, properties))) {
    changes.push_back(ChangeOfVtrUri(tool.Folders, publicUri));
  }
  // This change comes last, for after a broken run the pairing is recognised by the old name.
  changes.push_back(ChangeOfHostInfo(tool.Folders, "LUMERIS_HOSTNAME", newHost));
  TRY(UpdateLumerisConfig(tool, properties, isRegistered, changes));
  TRY(GiveVtrCustomizeToArdentix(tool));
  TRY(ChangeOvfVtrHostName(tool, newHost));
  TRY(RestartArdentixLumeris(tool));
  tool.Log.Stdout("TZRM61049-I Successfully update Hostname");
  return {};
}

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  return lumeris::command::RunApp({.Name = "hostmerle",
                                   .Usage = "Set service host name",
                                   .ArgsUsage = "[hostname]",
                                   .Action = lumeris::ChangeHostName,
                                   .BetweenHelpSections = "",
                                   .AfterError = "\n"},
                                  "/", {arguments, arguments + count});
}
