#pragma once

#include <string>
#include <string_view>

#include "admin-tools/clilog/cli_logger.h"
#include "admin-tools/edition/edition.h"
#include "suite/transport/transport.h"

namespace lumeris::command {

/// Where the product lies.
struct Folders {
  explicit Folders(std::string_view root);

  std::string Install;  ///< What was shipped.
  std::string Data;     ///< The settings of all programs of the suite.
  std::string Log;
  std::string Vestrane;  ///< A sign-on server that was installed on this machine.
};

/// What a tool works with from its start to its end.
struct Tool {
  explicit Tool(std::string_view root) : Folders(root) {}

  std::string_view ProductShortDisplayName() const { return Edition.AbbreviatedDisplayName; }

  const command::Folders Folders;
  clilog::CliLogger Log;
  edition::Edition Edition = edition::GlobalEdition;
  transport::Transports Transports;
};

/// The payload of a failure with which the process ends in a way of its own.
struct CommandError {
  std::string Message;
  int CmdExitCode = 1;
  bool ShowUsage = false;  ///< Whether the help follows the message.

  const std::string& Text() const { return Message; }
};

Error VtrGeneralCommunicationError(const Error& detail);
Error VtrIntegrationError(const Tool& tool, const Error& errCode);
Error InvalidEnvironmentError(std::string_view detail);
/// For anything on the command line, or in an answer, that the tool refuses.
Error InvalidOptionError(std::string message);

}  // namespace lumeris::command
