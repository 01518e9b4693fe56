#include "base/http/proxy/reverse_proxy.h"

#include <array>
#include <mutex>
#include <utility>

#include "base/http/client/exchange.h"
#include "base/http/transport.h"
#include "base/http/wire/head.h"
#include "base/logging/logger.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

constexpr size_t PieceSize = 32 * 1024;

/// Each name in "Connection" costs a pass over the header, and a head has room for a million. A peer gains nothing
/// from those that are not heeded: it could as well have left them out.
constexpr size_t MaxConnectionOptions = 100;

/// How long upstream may go on in a tunnel once the client has ended its side. Whether that client still listens or has
/// left shows only when something is written to it.
constexpr Duration HalfClosedTime = 30s;

/// The fields that speak of one connection only (RFC 9110, section 7.6.1), with those of older peers.
constexpr std::string_view HopByHopFields[] = {
    "Connection", "Proxy-Connection",  "Keep-Alive", "Proxy-Authenticate", "Proxy-Authorization", "Te",
    "Trailer",    "Transfer-Encoding", "Upgrade",
};

/// The protocol that a message wants to switch to, or "".
std::string_view UpgradeOf(const Header& header) {
  return header.HasToken("Connection", "upgrade") ? header.Get("Upgrade") : "";
}

void SetUpgrade(Header& header, std::string_view protocol) {
  header.Set("Connection", "Upgrade");
  header.Set("Upgrade", protocol);
}

void AppendForwardedFor(Request& request) {
  const std::string client = RemoteHost(request);
  if (!client.empty()) {
    std::vector<std::string_view> hops = request.Header.Values("X-Forwarded-For");
    hops.push_back(client);
    request.Header.Set("X-Forwarded-For", text::Join(hops, ", "));
  }
}

void AddAll(Header& to, const Header& from) {
  for (const Header::Field& field : from) {
    to.Add(field.Name, field.Value);
  }
}

/// Sees to it that what is written, and the head before it, reaches the client within an interval. The flush comes
/// from another task, because the handler's own may then be waiting for upstream.
class PacedWriter final : public io::Writer {
 public:
  /// Unless `isAwaited`, the whole body is there already, and the head goes out with the first write.
  PacedWriter(ResponseWriter& writer, tasks::Clock& clock, Duration interval, bool isAwaited)
      : writer(writer), interval(interval), timer(clock, [this] { StartFlush(); }) {
    if (isAwaited) {
      const std::lock_guard lock(mutex);
      ScheduleFlush();
    }
  }

  Result<> Write(std::string_view data) override {
    const std::unique_lock lock = Lock();
    TRY(writer.Write(data));
    ScheduleFlush();
    return {};
  }

 private:
  /// A flush holds the lock for as long as a slow client takes.
  std::unique_lock<std::mutex> Lock() {
    std::unique_lock lock(mutex, std::try_to_lock);
    if (!lock) {
      tasks::AboutToWait();
      lock.lock();
    }
    return lock;
  }

  void ScheduleFlush() {
    if (interval <= 0s) {
      writer.Flush();
    } else if (!std::exchange(flushIsDue, true)) {
      timer.Set(interval);
    }
  }

  void StartFlush() {
    flushes.Start([this](const Context&) -> Result<> {
      const std::lock_guard lock(mutex);
      flushIsDue = false;
      writer.Flush();
      return {};
    });
  }

  ResponseWriter& writer;
  const Duration interval;
  std::mutex mutex;
  bool flushIsDue = false;
  tasks::Group flushes;
  tasks::Timer timer;
};

Result<> Pump(const Context& ctx, net::Conn& from, net::Conn& to) {
  std::array<char, PieceSize> piece;
  for (;;) {
    TRY(ctx.Check());
    const size_t count = TRY(from.Read(ctx, piece));
    if (count == 0) {
      return {};
    }
    TRY(to.Write(ctx, {piece.data(), count}));
  }
}

/// Carries bytes both ways until the client is gone or upstream has said its last.
void Tunnel(const Context& ctx, tasks::Clock& clock, net::Conn& client, net::Conn& upstream) {
  tasks::Group group(ctx);
  group.Start([&](const Context& ctx) -> Result<> {
    TRY(Pump(ctx, client, upstream));
    upstream.CloseWrite();
    TRY(tasks::Sleep(ctx, clock, HalfClosedTime));
    group.Cancel();
    return {};
  });
  Pump(group.GetContext(), upstream, client).Ignore();  // However a tunnel ends, there is nobody to tell.
}

/// One request on its way through a proxy.
class Relay {
 public:
  Relay(const ReverseProxy& proxy, ResponseWriter& writer, const Request& incoming)
      : proxy(proxy), writer(writer), upgrade(UpgradeOf(incoming.Header)), outgoing(incoming) {}

  void Run() {
    RemoveHopByHop(outgoing.Header);
    if (proxy.Director(outgoing) == Direction::Answered) {
      return;
    }
    CompleteRequest();
    if (const Result<> relayed = Forward(); !relayed) {
      Fail(relayed.Err());
    }
  }

 private:
  void CompleteRequest() {
    RemoveHopByHop(outgoing.Header);
    if (!upgrade.empty()) {
      SetUpgrade(outgoing.Header, upgrade);
    }
    if (proxy.AppendsForwardedFor) {
      AppendForwardedFor(outgoing);
    }
    if (!outgoing.Header.Has("User-Agent")) {
      outgoing.Header.Set("User-Agent", "");  // Keeps the transport from adding its own.
    }
  }

  /// Fails only while the client has had no answer.
  Result<> Forward() {
    const Sender& transport = proxy.Transport ? proxy.Transport : DefaultTransport();
    Response response = TRY(transport->RoundTrip(outgoing));
    const std::string switchedTo(UpgradeOf(response.Header));
    RemoveHopByHop(response.Header);
    if (proxy.ModifyResponse) {
      TRY(proxy.ModifyResponse(response));
    }
    if (response.StatusCode == StatusSwitchingProtocols) {
      return SwitchProtocols(response, switchedTo);
    }
    SendHead(response);
    if (response.Body && response.ContentLength != 0) {
      SendBody(*response.Body);
    }
    return {};
  }

  void SendHead(const Response& response) {
    Header& header = writer.Header();
    AddAll(header, response.Header);
    header.Del("Content-Length");
    if (response.ContentLength != UnknownLength) {
      header.Set("Content-Length", text::FormatInt(response.ContentLength));
    }
    if (!header.Has("Content-Type")) {
      header.Set("Content-Type", "");  // Keeps the server from guessing one.
    }
    writer.WriteHeader(response.StatusCode);
  }

  void SendBody(io::Reader& body) {
    const bool isAwaited = !client::HasArrived(body);
    PacedWriter client(writer, Clock(), proxy.FlushInterval, isAwaited);
    std::array<char, PieceSize> piece;
    for (;;) {
      const Result<size_t> count = body.Read(piece);
      if (!count) {
        if (!count.Is(ErrCanceled)) {
          Log(text::Format("reverse proxy: read error during body copy: %v", count.Err()));
        }
        Abort();
      }
      // A write fails when the client has left, which the server knows too.
      if (*count == 0 || !client.Write({piece.data(), *count})) {
        return;
      }
    }
  }

  Result<> SwitchProtocols(const Response& response, std::string_view protocol) {
    if (upgrade.empty() || !text::AsciiEqualFold(protocol, upgrade) || !response.Upgraded) {
      return errors::Format("upstream switched to the protocol %q when %q was asked for", protocol, upgrade);
    }
    Header header = writer.Header();
    AddAll(header, response.Header);
    SetUpgrade(header, protocol);
    std::string head;
    wire::AppendStatusLine(head, StatusSwitchingProtocols);
    for (const Header::Field& field : header) {
      wire::AppendField(head, field.Name, field.Value);
    }
    head += wire::LineEnd;

    const std::unique_ptr<net::Conn> client =
        TRY_OR(writer.Hijack(), errors::Format("cannot switch protocols: %w", error));
    if (client->Write(outgoing.Context, head)) {
      Tunnel(outgoing.Context, Clock(), *client, *response.Upgraded);
    }
    return {};
  }

  void Fail(const Error& error) {
    if (proxy.ErrorHandler) {
      proxy.ErrorHandler(writer, outgoing, error);
      return;
    }
    Log(text::Format("reverse proxy: %v", error));
    writer.WriteHeader(StatusBadGateway);
  }

  void Log(std::string_view line) const {
    if (proxy.ErrorLog) {
      proxy.ErrorLog(line);
    } else {
      logging::Default().Error(line);
    }
  }

  tasks::Clock& Clock() const { return proxy.Clock != nullptr ? *proxy.Clock : tasks::Clock::System(); }

  const ReverseProxy& proxy;
  ResponseWriter& writer;
  const std::string upgrade;
  Request outgoing;
};

}  // namespace

void RemoveHopByHop(Header& header) {
  size_t heeded = 0;
  for (std::string_view names : header.Values("Connection")) {
    for (; !names.empty() && heeded < MaxConnectionOptions; ++heeded) {
      const text::Halves first = text::Cut(names, ",");
      header.Del(TrimBlanks(first.Before));
      names = first.After;
    }
  }
  for (const std::string_view name : HopByHopFields) {
    header.Del(name);
  }
}

void ReverseProxy::ServeHTTP(ResponseWriter& writer, const Request& request) const {
  Relay(*this, writer, request).Run();
}

std::string RemoteHost(const Request& request) {
  return net::SplitHostPort(request.RemoteAddr).Or({.Host = request.RemoteAddr}).Host;
}

}  // namespace lumeris::http
