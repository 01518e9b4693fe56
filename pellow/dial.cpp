/*
 * Finds and opens the network connection to a server. `DialConnection` looks up the host, joins
 * each address with the port and lets `DialFirst` race them, then wraps the winner if a time limit
 * is set. Separately, `FindInstancePort` turns an instance name into a port: `AskBrowser` fetches
 * one datagram over UDP and `ParseInstances` makes maps of it. `DialConnection` looks only at
 * `params.Port`, so a port found that way has to be put there first. All connections are made
 * through the `Dialer` passed in.
 */
#include "pellow/dial.h"

#include <array>
#include <mutex>
#include <optional>

#include "base/net/dial.h"
#include "base/net/forwarding_conn.h"
#include "base/net/resolver.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"

namespace lumeris::pellow {
namespace {

constexpr uint16_t DefaultPort = 1433;
constexpr std::string_view BrowserPort = "1434";

/// Gives each read and each write a time limit of its own.
class TimeoutConn final : public net::ForwardingConn {
 public:
  TimeoutConn(std::unique_ptr<net::Conn> conn, Duration timeout) : ForwardingConn(std::move(conn)), timeout(timeout) {}

  // The deadline is set afresh for each call, so the limit applies to one wait and not to a whole
  // answer. With a timeout of 30 s, a result may take ten minutes as long as no single read waits
  // longer than that.
  Result<size_t> Read(const Context& ctx, std::span<char> buffer) override {
    SetReadDeadline(tasks::DeadlineAfter(timeout));
    return ForwardingConn::Read(ctx, buffer);
  }
  Result<size_t> ReadNow(std::span<char> buffer) override {
    SetReadDeadline(Never);  // The last read's deadline may have passed while nobody wanted to read.
    return ForwardingConn::ReadNow(buffer);
  }
  Result<> Write(const Context& ctx, std::string_view bytes) override {
    SetWriteDeadline(tasks::DeadlineAfter(timeout));
    return ForwardingConn::Write(ctx, bytes);
  }

 private:
  const Duration timeout;
};

// The answer is taken from a single `Read`, as UDP delivers a datagram whole; the buffer must
// therefore hold the longest one. How long to wait for it is up to `ctx`.
Result<std::string> AskBrowser(const Context& ctx, const Dialer& dialer, std::string_view host) {
  constexpr std::string_view ListInstances = "\x03";
  constexpr size_t LongestAnswer = 16383;
  const auto conn = TRY(dialer.DialContext(ctx, "udp", net::JoinHostPort(host, BrowserPort)));
  TRY(conn->Write(ctx, ListInstances));
  std::array<char, LongestAnswer> buffer;
  const size_t size = TRY(conn->Read(ctx, buffer));
  return std::string(buffer.data(), size);
}

}  // namespace

Result<std::unique_ptr<net::Conn>> NetDialer::DialContext(const Context& ctx, std::string_view network,
                                                          std::string_view address) const {
  // Zero and negative periods both fall back to the default.
  const Duration period = keepAlive > 0s ? keepAlive : net::DefaultKeepAlive;
  return net::Dial(ctx, TRY(net::ParseNetwork(network)), address, {.KeepAlive = period});
}

// Fields come in pairs of name and value, and an empty field where a name is due closes a record.
// "InstanceName;a;tcp;9;;" splits into four filled fields and two empty ones: the first empty
// field stores the record under "A", the second finds no open record and ends the list. A record
// that is never closed is dropped, since its last value may be cut short.
Instances ParseInstances(std::string_view datagram) {
  constexpr char ServerResponse = '\x05';
  constexpr size_t HeaderSize = 3;
  if (datagram.size() <= HeaderSize || datagram.front() != ServerResponse) {
    return {};
  }
  Instances instances;
  Instances::mapped_type record;
  const std::vector<std::string_view> fields = text::SplitViews(datagram.substr(HeaderSize), ";");
  for (size_t i = 0; i < fields.size(); ++i) {
    if (!fields[i].empty()) {
      if (i + 1 < fields.size()) {
        // The value is taken without a look at whether it is empty, so "Version;;tcp;9" gives an
        // empty version and doesn't end the record.
        record[std::string(fields[i])] = fields[i + 1];
        ++i;
      }
    } else if (record.empty()) {
      break;
    } else {
      // `std::move` only casts, and the map is emptied by the assignment itself, so the name is
      // still there when the key is made. A later record of the same name replaces the earlier
      // one.
      instances[text::ToUpper(record["InstanceName"])] = std::move(record);
      // A map that was moved from has no guaranteed content, and the test for an empty record
      // relies on this one.
      record.clear();
    }
  }
  return instances;
}

Result<uint16_t> FindInstancePort(const Context& ctx, const Dialer& dialer, std::string_view host,
                                  std::string_view instance) {
  const std::string answer =
      TRY_OR(AskBrowser(ctx, dialer, host),
             errors::Format("Unable to get instances from Sql Server Browser on host %v: %w", host, error));
  const Instances instances = ParseInstances(answer);
  const auto record = instances.find(instance);
  // The default iterator only fills the other branch. The check below tests `record` first, so it
  // is never compared. An instance that lists no "tcp" gets the same error as an unknown one.
  const auto port = record != instances.end() ? record->second.find("tcp") : Instances::mapped_type::const_iterator();
  if (record == instances.end() || port == record->second.end()) {
    return errors::Format("No instance matching '%v' returned from host '%v'", instance, host);
  }
  // Parsing is limited to 16 bits, so the cast loses nothing: "65536" is an error and doesn't wrap
  // to 0.
  return static_cast<uint16_t>(
      TRY_OR(text::ParseUint(port->second, text::BaseFromPrefix, 16),
             errors::Format("Invalid tcp port returned from Sql Server Browser '%v': %w", port->second, error)));
}

Result<std::unique_ptr<net::Conn>> DialFirst(const Context& ctx, const Dialer& dialer,
                                             const std::vector<std::string>& addresses) {
  if (addresses.size() == 1) {
    return dialer.DialContext(ctx, "tcp", addresses.front());
  }
  // The tasks refer to these three, so they are declared before `race` and outlive it.
  std::mutex mutex;
  std::unique_ptr<net::Conn> winner;
  std::optional<Error> lastFailure;
  // One refused address must not stop the attempts at the others.
  tasks::Group race(ctx, tasks::Group::OnFailure::KeepGoing);
  for (const std::string& address : addresses) {
    race.Start([&](const Context& racing) -> Result<> {
      Result<std::unique_ptr<net::Conn>> conn = dialer.DialContext(racing, "tcp", address);
      // Locked only after the dial has returned, or the addresses would be tried one after
      // another.
      const std::lock_guard lock(mutex);
      if (!conn) {
        lastFailure = conn.Err();
        return conn.Err();
      }
      // A connection that succeeds too late isn't stored, and is destroyed with `conn` when the
      // task returns.
      if (winner == nullptr) {
        winner = std::move(*conn);
        race.Cancel();
      }
      return {};
    });
  }
  // After the wait no task is running, so `winner` and `lastFailure` can be read without the lock.
  // The attempts that were cancelled may have left a failure, which is why the winner is looked at
  // first.
  const Result<> outcome = race.Wait();
  if (winner != nullptr) {
    return winner;
  }
  return lastFailure ? *lastFailure : outcome.Err();
}

Result<std::unique_ptr<net::Conn>> DialConnection(const Context& ctx, const Dialer& dialer,
                                                  const ConnectParams& params) {
  const std::string port = text::FormatUint(params.Port != 0 ? params.Port : DefaultPort);
  std::vector<std::string> addresses;
  // A failed lookup is returned as it is, without the text about the TCP connection that a failed
  // dial gets.
  for (const net::IP& address : TRY(net::LookupIP(ctx, params.Host))) {
    addresses.push_back(net::JoinHostPort(address.String(), port));
  }
  auto conn = TRY_OR(DialFirst(ctx, dialer, addresses),
                     errors::Format("Unable to open tcp connection with host '%v:%v': %w", params.Host, port, error));
  // Without a positive limit the connection is returned unwrapped, and its reads and writes get no
  // deadline here.
  if (params.ConnTimeout > 0s) {
    return std::make_unique<TimeoutConn>(std::move(conn), params.ConnTimeout);
  }
  return conn;
}

}  // namespace lumeris::pellow
