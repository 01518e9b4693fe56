#pragma once

#include <memory>
#include <mutex>

#include "base/net/conn.h"
#include "base/tasks/sleeper.h"
#include "pkg/infra/log/formats.h"

namespace lumeris::log {

struct SyslogOptions {
  /// "udp", "tcp", "unix" or "unixgram". Without network and address, the local daemon is meant.
  std::string Network;
  std::string Address;
  /// "user", "daemon" or "local0" to "local7"; anything else is "local7".
  std::string Facility;
  /// Empty is the path under which the program was started.
  std::string Tag;
  Formatter Format = FormatText;
  /// How long a daemon may take to connect, and to take a message.
  Duration Timeout = 5s;
  /// A daemon that needs longer for a message counts as failing although it takes it: everybody would wait that long
  /// for each. A daemon that can't pass its messages on is that slow.
  Duration LongestSuccess = 1s;
  tasks::Clock& Clock = tasks::Clock::System();
};

/// Sends each record as one message to a syslog daemon. When a send fails it connects anew and tries once more. Since
/// everybody who logs waits for that, a daemon that has failed slowly, or is slow, gets no records for half a minute.
/// Then a task tries with one of them, while the others are still dropped.
class SysLogHandler final : public Output {
 public:
  explicit SysLogHandler(SyslogOptions options);

  /// Connects.
  Result<> Init();

  Result<> Log(Record record) override;
  Result<> Close() override;

 private:
  /// Returns the time at which the daemon began to take it.
  Result<Instant> Send(std::string_view message);
  void Probe(const Context& ctx);
  /// The circuit breaker: notes how a try has ended that began at `start` by the system's clock.
  void Judge(const Result<>& outcome, Instant start);
  std::string Frame(Record record, std::string_view line) const;

  const SyslogOptions options;
  const int facility;
  /// Between time stamp and text: the host's name for a remote daemon, the tag and the process id.
  const std::string origin;

  std::mutex mutex;
  std::unique_ptr<net::Conn> connection;
  bool closed = false;
  bool isSilent = false;
  Instant nextProbe{};
  std::string probing;  ///< The message with which the daemon is tried.
  tasks::Sleeper probe;
};

}  // namespace lumeris::log
