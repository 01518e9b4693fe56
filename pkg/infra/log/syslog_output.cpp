/*
 * Frames records as syslog messages and sends them over a connection that is kept from one to the
 * next. `Log` sends under the mutex and leaves it to `Judge` whether the daemon is too slow to
 * wait for. If it is, `Log` drops records until the pause is over and then hands one to `Probe`,
 * which dials and writes without the mutex. `Judge` also rates the probe, and either ends the
 * silence or begins the next pause.
 */
#include "pkg/infra/log/syslog_output.h"

#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "base/net/dial.h"
#include "base/os/environment.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::log {
namespace {

// A failure within this time, such as a refused connection, holds up nobody for long, so the next
// record may try again.
constexpr Duration SlowFailure = 100ms;
constexpr Duration TimeWithoutRecords = 30s;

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

// The level is the index, so the array must keep the order of `logging::Level`. A record without a
// level counts as Info.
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

/// Daemons differ in the kind of socket that they offer.
Result<std::unique_ptr<net::Conn>> DialSocketFile(const Context& ctx, std::string_view path) {
  // If both kinds fail, the error is that of the stream socket.
  auto connection = net::Dial(ctx, net::Network::UnixDatagram, path);
  return connection ? std::move(connection) : net::Dial(ctx, net::Network::Unix, path);
}

Result<std::unique_ptr<net::Conn>> DialDaemon(const Context& ctx, const SyslogOptions& options) {
  // One deadline for all the dials below: trying several paths doesn't multiply the timeout.
  const CancelScope limited = ctx.WithTimeout(options.Timeout);
  if (options.Network == "unix") {
    return DialSocketFile(limited, options.Address);
  }
  if (!options.Network.empty() || !options.Address.empty()) {
    // As in "udp4": the address says which version of IP it is.
    const net::Network network = TRY(net::ParseNetwork(text::TrimRight(options.Network, "46")));
    return net::Dial(limited, network, options.Address);
  }
  for (const std::string_view path : {"/dev/log", "/var/run/syslog", "/var/run/log"}) {
    if (auto connection = DialSocketFile(limited, path)) {
      return connection;
    }
  }
  return errors::New("no syslog daemon listens on this machine");
}

/// Returns the time at which writing began: how long connecting took says nothing of the next message.
Result<Instant> Write(const Context& ctx, net::Conn& connection, const SyslogOptions& options,
                      std::string_view message) {
  const Instant start = tasks::Clock::System().Monotonic();
  TRY(connection.Write(ctx.WithTimeout(options.Timeout), message));
  return start;
}

}  // namespace

// The parameter has been moved from, hence `this->options`. Members are initialised in the order
// of their declaration, so `options` must stay ahead of those that read it.
SysLogHandler::SysLogHandler(SyslogOptions options)
    : options(std::move(options)),
      facility(FacilityNamed(this->options.Facility)),
      origin(OriginOf(this->options)),
      probe(this->options.Clock, [this](const Context& ctx) { Probe(ctx); }) {}

Result<> SysLogHandler::Init() {
  std::scoped_lock lock(mutex);
  connection = TRY(DialDaemon({}, options));
  return {};
}

Result<> SysLogHandler::Log(Record record) {
  // Printing a value can run its own code. Before the lock is taken, that neither holds up other
  // threads nor meets the mutex locked by its own thread.
  const std::string line = TRY(options.Format(record));
  std::string message = Frame(record, line);
  std::unique_lock lock(mutex);
  if (closed) {
    return errors::New("the connection to syslog is closed");
  }
  if (isSilent) {
    // A message in `probing` means that a probe is under way, so there is one at a time.
    if (probing.empty() && options.Clock.Monotonic() >= nextProbe) {
      probing = std::move(message);
      lock.unlock();  // `Wake` logs when it gets no thread.
      probe.Wake();
    }
    // Dropped records count as logged, and so does the one given to the probe, whose outcome the
    // caller never learns.
    return {};
  }
  const Instant start = tasks::Clock::System().Monotonic();
  const Result<Instant> sent = Send(message);
  // A success is timed from the start of its write, a failure from `start`. After 2 s of
  // connecting and 10 ms of writing, 10 ms count; if the write fails instead, all of it does.
  Judge(sent.Status(), sent.Or(start));
  return sent.Status();
}

Result<> SysLogHandler::Close() {
  std::scoped_lock lock(mutex);
  // A probe that is still at work sees this and doesn't install its connection.
  closed = true;
  connection.reset();
  probe.Cancel();
  return {};
}

// Needs the mutex. A write, a dial and a second write can each use up the timeout, so a call may
// last about 15 s with the default of 5 s.
Result<Instant> SysLogHandler::Send(std::string_view message) {
  if (connection) {
    if (const Result<Instant> sent = Write({}, *connection, options, message)) {
      return sent;
    }
  }
  // A part of the message may be out: nothing must follow it on the old connection.
  connection.reset();
  auto fresh = TRY(DialDaemon({}, options));
  const Instant start = TRY(Write({}, *fresh, options, message));
  // Kept only once it has taken a message. Otherwise `connection` stays empty and the next call
  // dials at once.
  connection = std::move(fresh);
  return start;
}

void SysLogHandler::Probe(const Context& ctx) {
  const Instant start = tasks::Clock::System().Monotonic();
  // Nobody else changes `probing` while it holds a message.
  auto fresh = DialDaemon(ctx, options);
  const Result<Instant> sent = fresh ? Write(ctx, **fresh, options, probing) : Result<Instant>(fresh.Err());
  std::scoped_lock lock(mutex);
  probing.clear();
  if (sent && !closed) {
    connection = std::move(*fresh);
  }
  Judge(sent.Status(), sent.Or(start));
}

// Needs the mutex. Time alone decides: a quick failure leaves the handler active, and even ends a
// silence, while a success that took too long begins one.
void SysLogHandler::Judge(const Result<>& outcome, Instant start) {
  const Duration took = tasks::Clock::System().Since(start);
  const bool wasSilent = std::exchange(isSilent, took > (outcome ? options.LongestSuccess : SlowFailure));
  if (!isSilent) {
    return;
  }
  nextProbe = options.Clock.Monotonic() + TimeWithoutRecords;
  // Only the change to silence is reported, not each probe that prolongs it. It goes straight to
  // stderr because a logger could lead back to `Log`, which needs the mutex held here.
  if (!wasSilent) {
    const std::string reason =
        outcome ? text::Format("it needed %s for the last", took) : text::ToString(outcome.Err());
    std::fputs(text::Format("SysLogHandler: records are dropped until the daemon takes one: %s\n", reason).c_str(),
               stderr);
  }
}

// Facility codes leave the lowest three bits free for the severity: LOG_DAEMON is 24 and LOG_ERR
// is 3, which gives <27>.
std::string SysLogHandler::Frame(Record record, std::string_view line) const {
  const std::string stamp = tasks::Clock::System().Now().Format(IsLocal(options) ? "%b %e %H:%M:%S" : layouts::RFC3339);
  return text::Format("<%d>%s %s: %s", facility | SeverityOf(record), stamp, origin, line);
}

}  // namespace lumeris::log
