#pragma once

#include <string>
#include <string_view>

#include "base/net/network.h"
#include "pkg/infra/log/log.h"

namespace lumeris::json {
class Value;
}

/// What the process of a plug-in writes to its standard streams. docs/plugins.md explains it.
namespace lumeris::grpcplugin {

/// Where a plug-in listens.
struct Endpoint {
  net::Network Network = net::Network::TCP;
  std::string Address;
};

/// Reads the one line that the process writes to standard output. It may have white space around it.
Result<Endpoint> ParseHandshake(std::string_view line);

/// Carries what arrives on standard error to the server's log, a record for each line. Of a line without end it keeps
/// no more than a piece.
class ChildLog {
 public:
  explicit ChildLog(log::Logger logger) : logger(std::move(logger)) {}
  ChildLog(const ChildLog&) = delete;
  ChildLog& operator=(const ChildLog&) = delete;
  /// Writes what has come without a line's end.
  ~ChildLog() { WriteLine(); }

  void Feed(std::string_view text);

 private:
  void WriteLine();
  void WriteRecord(log::Level level, std::string_view message, const json::Value& record) const;

  const log::Logger logger;
  std::string line;
};

}  // namespace lumeris::grpcplugin
