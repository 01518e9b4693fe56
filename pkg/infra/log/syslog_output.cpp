#include "pkg/infra/log/syslog_output.h"

#include <syslog.h>
#include <unistd.h>

#include <cerrno>

#include "base/net/dial.h"
#include "base/os/environment.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::log {
namespace {

/// Everybody who logs waits for the daemon, so it may not take long.
constexpr Duration Patience = 5s;

int FacilityNamed(std::string_view name) {
  static constexpr std::pair<std::string_view, int> Facilities[] = {
      {"user", LOG_USER},     {"daemon", LOG_DAEMON}, {"local0", LOG_LOCAL0},
      {"local1", LOG_LOCAL1}, {"local2", LOG_LOCAL2}, {"local3", LOG_LOCAL3},
      {"local4", LOG_LOCAL4}, {"local5", LOG_LOCAL5}, {"local6", LOG_LOCAL6}};
  for (const auto& [known, facility] : Facilities) {
    if (name == known) {
      return facility;
    }
  }
  return LOG_LOCAL7;
}

int SeverityOf(Record record) {
  constexpr int Severities[] = {LOG_DEBUG, LOG_INFO, LOG_WARNING, LOG_ERR};
  return Severities[static_cast<size_t>(LevelOf(record).value_or(logging::Level::Info))];
}

bool IsLocal(const SyslogOptions& options) {
  return options.Network.empty() || options.Network.starts_with("unix");
}

std::string OriginOf(const SyslogOptions& options) {
  const std::string program =
      text::Format("%s[%d]", options.Tag.empty() ? program_invocation_name : options.Tag, getpid());
  return IsLocal(options) ? program : text::Concat(os::Hostname().Or("localhost"), " ", program);
}

Result<std::unique_ptr<net::Conn>> Dial(net::Network network, std::string_view address) {
  return net::Dial(Context::Background(), network, address, {.Timeout = Patience});
}

/// Daemons differ in the kind of socket that they offer.
Result<std::unique_ptr<net::Conn>> DialSocketFile(std::string_view path) {
  auto connection = Dial(net::Network::UnixDatagram, path);
  return connection ? std::move(connection) : Dial(net::Network::Unix, path);
}

Result<std::unique_ptr<net::Conn>> DialDaemon(const SyslogOptions& options) {
  if (options.Network == "unix") {
    return DialSocketFile(options.Address);
  }
  if (!options.Network.empty() || !options.Address.empty()) {
    // As in "udp4": the address says which version of IP it is.
    const net::Network network = TRY(net::ParseNetwork(text::TrimRight(options.Network, "46")));
    return Dial(network, options.Address);
  }
  for (const std::string_view path : {"/dev/log", "/var/run/syslog", "/var/run/log"}) {
    if (auto connection = DialSocketFile(path)) {
      return connection;
    }
  }
  return errors::New("no syslog daemon listens on this machine");
}

}  // namespace

SysLogHandler::SysLogHandler(SyslogOptions options)
    : options(std::move(options)), facility(FacilityNamed(this->options.Facility)), origin(OriginOf(this->options)) {}

Result<> SysLogHandler::Init() {
  std::scoped_lock lock(mutex);
  return Connect();
}

Result<> SysLogHandler::Log(Record record) {
  const std::string line = TRY(options.Format(record));
  const std::string message = Frame(record, line);
  std::scoped_lock lock(mutex);
  if (closed) {
    return errors::New("the connection to syslog is closed");
  }
  if (connection && Send(message)) {
    return {};
  }
  TRY(Connect());
  return Send(message);
}

Result<> SysLogHandler::Close() {
  std::scoped_lock lock(mutex);
  closed = true;
  connection.reset();
  return {};
}

Result<> SysLogHandler::Connect() {
  connection = TRY(DialDaemon(options));
  return {};
}

Result<> SysLogHandler::Send(std::string_view message) {
  connection->SetWriteDeadline(tasks::DeadlineAfter(Patience));
  Result<> sent = connection->Write(Context::Background(), message);
  if (!sent) {
    // A part of the message may be out: nothing must follow it on this connection.
    connection.reset();
  }
  return sent;
}

std::string SysLogHandler::Frame(Record record, std::string_view line) const {
  const std::string stamp = tasks::Clock::System().Now().Format(IsLocal(options) ? "%b %e %H:%M:%S" : layouts::RFC3339);
  return text::Format("<%d>%s %s: %s", facility | SeverityOf(record), stamp, origin, line);
}

}  // namespace lumeris::log
