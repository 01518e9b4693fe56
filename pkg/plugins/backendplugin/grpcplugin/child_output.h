#pragma once

#include <string>
#include <string_view>

#include "base/net/network.h"
#include "base/tasks/clock.h"
#include "pkg/infra/log/log.h"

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
/// no more than a piece. What would make more than 1 MiB in a minute is left out, and the log says how much that was.
class ChildLog {
 public:
  explicit ChildLog(log::Logger logger, const tasks::Clock& clock = tasks::Clock::System())
      : logger(std::move(logger)), clock(clock) {}
  ChildLog(const ChildLog&) = delete;
  ChildLog& operator=(const ChildLog&) = delete;
  /// Writes what has come without a line's end.
  ~ChildLog();

  void Feed(std::string_view text);

 private:
  void WriteLine();
  void BeginMinute();

  const log::Logger logger;
  const tasks::Clock& clock;
  std::string line;

  // Of the current minute.
  Instant begin = clock.Monotonic();
  size_t writtenBytes = 0;
  int64_t omittedLines = 0;
};

}  // namespace lumeris::grpcplugin
