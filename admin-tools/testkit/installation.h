#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "suite/testkit/sign_on_server.h"

namespace lumeris::command::testkit {

/// The product on a machine of its own: the tools find its folders, accounts and services where they always are, and
/// change nothing outside. The test must be root, at least in a user namespace of its own.
///
/// It trusts the sign-on server, but is not connected to it yet. Of the programs that the tools start, only `sh`,
/// `grep` and `lsof` are real. The others do nothing but be recorded.
class Installation {
 public:
  Installation();

  /// Connects it to the sign-on server. What that left in logs and records is gone.
  void Register();

  /// Runs one of the five tools to its end. It finds `input` piped in. The output comes without dates.
  lumeris::testkit::Outcome Run(std::string_view tool, const std::vector<std::string>& arguments = {},
                                const std::string& input = "") const;

  /// From now on this command line ends with a status.
  void Answer(std::string_view commandLine, int status);

  /// The command lines since the last call.
  std::vector<std::string> TakeCommands() const;

  /// The log of a tool since the last call, without its dates and the lines that all logs have.
  std::string TakeLog(std::string_view tool) const;

  // Paths begin at the root of that machine, or with "~/" in the folder of the product's settings.
  void Write(std::string_view path, std::string_view content) const;
  std::string Read(std::string_view path) const;
  /// "ardentix:ardentix 600"
  std::string AttributesOf(std::string_view path) const;

  const lumeris::testkit::TempFolder Root;
  suite::testkit::SignOnServer Server;

 private:
  std::string Resolve(std::string_view path) const;
};

}  // namespace lumeris::command::testkit
