#pragma once

#include <memory>
#include <mutex>

#include "base/net/conn.h"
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
};

/// Sends each record as one message to a syslog daemon. When a send fails it connects anew and tries once more.
class SysLogHandler final : public Output {
 public:
  explicit SysLogHandler(SyslogOptions options);

  /// Connects.
  Result<> Init();

  Result<> Log(Record record) override;
  Result<> Close() override;

 private:
  Result<> Connect();
  Result<> Send(std::string_view message);
  std::string Frame(Record record, std::string_view line) const;

  const SyslogOptions options;
  const int facility;
  /// Between time stamp and text: the host's name for a remote daemon, the tag and the process id.
  const std::string origin;

  std::mutex mutex;
  std::unique_ptr<net::Conn> connection;
  bool closed = false;
};

}  // namespace lumeris::log
