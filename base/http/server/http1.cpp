#include <algorithm>
#include <atomic>
#include <mutex>

#include "base/http/server/connection.h"
#include "base/http/server/exchange.h"
#include "base/http/wire/body_reader.h"
#include "base/text/strings.h"

namespace lumeris::http::server {
namespace {

/// How much of a body that the handler left unread is skipped to keep the connection.
constexpr size_t MaxSkippedBytes = 256 * 1024;

/// What a request's head says about the exchange itself.
struct Terms {
  int MinorVersion = 1;
  wire::Framing Framing;
  bool KeepAlive = false;
  bool ExpectsContinue = false;
};

Result<std::string_view> HostField(const wire::RequestLine& line, const Header& header) {
  const auto count = std::ranges::count(header, "Host", &Header::Field::Name);
  if (count > 1) {
    return wire::Malformed("too many Host headers");
  }
  if (count == 0 && line.MinorVersion > 0) {
    return wire::Malformed("missing required Host header");
  }
  return header.Get("Host");
}

Result<Terms> ReadHead(std::string_view head, Request& request) {
  Header& header = request.Header;
  const wire::RequestLine line = TRY(wire::ParseRequestHead(head, header));
  request.Method = line.Method;
  request.Proto = line.MinorVersion > 0 ? "HTTP/1.1" : "HTTP/1.0";
  const std::string_view host = TRY(HostField(line, header));
  TRY(SetTarget(request, line.Target, host));

  const wire::Framing framing = TRY(wire::RequestFraming(line, header));
  const bool chunked = framing.By == wire::Framing::Kind::Chunked;
  request.ContentLength = chunked ? UnknownLength : static_cast<int64_t>(framing.Length);
  header.Del("Host");
  header.Del("Transfer-Encoding");

  const bool expects = header.Has("Expect");
  if (expects && !header.HasToken("Expect", "100-continue")) {
    return wire::Malformed("unsupported expectation", StatusExpectationFailed);
  }
  return Terms{.MinorVersion = line.MinorVersion,
               .Framing = framing,
               .KeepAlive = wire::KeepsAlive(line.MinorVersion, header),
               .ExpectsContinue = expects && line.MinorVersion > 0 && request.ContentLength != 0};
}

class HTTP1Exchange final : public Exchange {
 public:
  HTTP1Exchange(Connection& connection, std::string_view method, const Terms& terms, wire::BodyReader* body)
      : Exchange(connection.GetSite(), method),
        connection(connection),
        terms(terms),
        body(body),
        owesContinue(terms.ExpectsContinue),
        bodyInTheWay(terms.Framing.Length > MaxSkippedBytes) {}

  Result<std::unique_ptr<net::Conn>> Hijack() override {
    TRY(ReleaseConnection(ErrHijacked));
    hijacked = true;
    return connection.Surrender();
  }

  /// What becomes of the connection after this exchange.
  Next NextStep(bool complete) const {
    if (hijacked) {
      return Next::Leave;
    }
    if (!complete) {
      // Where only the end of the connection ends the body, an orderly end would look like a whole answer.
      return endsWithConnection ? Next::Reset : Next::Linger;
    }
    if (!closing) {
      return Next::Wait;
    }
    const bool clientIsDone = !terms.KeepAlive && body->IsDone() && connection.Input().Buffered().empty();
    return clientIsDone ? Next::Close : Next::Linger;
  }

 private:
  Result<size_t> ReadBody(const Context& ctx, std::span<char> into) override {
    if (terms.ExpectsContinue) {
      TRY(SendContinue());
    }
    connection.LimitSilence();
    Result<size_t> count = body->Read(ctx, into);
    bodyInTheWay = !count || body->KnownRest() > MaxSkippedBytes;
    return count;
  }

  Result<> SendContinue() {
    const std::lock_guard lock(interimMutex);
    return std::exchange(owesContinue, false) ? connection.Send("HTTP/1.1 100 Continue\r\n\r\n") : Result<>();
  }

  void BeginHead(int code) override {
    constexpr size_t UsualAnswerSize = 512;
    output.clear();
    output.reserve(UsualAnswerSize);
    wire::AppendStatusLine(output, code);
    switchesProtocols = code == StatusSwitchingProtocols;
    closing = switchesProtocols || !terms.KeepAlive || Header().HasToken("Connection", "close");
  }

  void AddField(std::string_view name, std::string_view value) override {
    if (switchesProtocols || !text::AsciiEqualFold(name, "Connection")) {
      wire::AppendField(output, name, value);
    }
  }

  Result<> SendInterimHead() override {
    output += wire::LineEnd;
    const std::lock_guard lock(interimMutex);
    return terms.MinorVersion > 0 ? connection.Send(output) : Result<>();
  }

  void EndHead(BodyLength length) override {
    chunked = length == BodyLength::Unknown && terms.MinorVersion > 0;
    endsWithConnection = length == BodyLength::Unknown && !chunked;
    // A client that was never asked for its body may or may not send it, so nothing after it can be trusted.
    const bool bodyInDoubt = terms.ExpectsContinue && WithdrawContinue();
    closing |= endsWithConnection || bodyInDoubt || bodyInTheWay || connection.GetSite().IsStopping();

    if (chunked) {
      wire::AppendField(output, "Transfer-Encoding", "chunked");
    }
    if (!switchesProtocols && (closing || terms.MinorVersion == 0)) {
      wire::AppendField(output, "Connection", closing ? "close" : "keep-alive");
    }
    output += wire::LineEnd;
  }

  bool WithdrawContinue() {
    const std::lock_guard lock(interimMutex);
    return std::exchange(owesContinue, false);
  }

  // In pieces, or all that the client has no room for would be copied.
  Result<> Send(std::string_view data, bool last) override {
    for (; data.size() > BufferSize; data.remove_prefix(BufferSize)) {
      TRY(SendPiece(data.substr(0, BufferSize), /*last=*/false));
    }
    return SendPiece(data, last);
  }

  Result<> SendPiece(std::string_view data, bool last) {
    if (chunked) {
      wire::AppendChunk(output, data);
      if (last) {
        AppendLastChunk();
      }
    } else if (!output.empty()) {
      output += data;
    }
    const std::string_view bytes = output.empty() ? data : output;
    Result<> sent = last ? connection.Post(bytes) : connection.Send(bytes);
    output.clear();
    return sent;
  }

  void AppendLastChunk() {
    output += wire::LastChunk;
    output.resize(output.size() - wire::LineEnd.size());
    for (const auto& [name, value] : Trailer()) {
      wire::AppendField(output, name, value);
    }
    output += wire::LineEnd;
  }

  Connection& connection;
  const Terms terms;
  wire::BodyReader* const body;

  // Shared with the task that reads the body.
  std::mutex interimMutex;
  bool owesContinue;
  std::atomic<bool> bodyInTheWay;

  std::string output;
  bool switchesProtocols = false;
  bool chunked = false;
  bool endsWithConnection = false;
  bool closing = false;
  bool hijacked = false;
};

/// Answers the requests of a connection one after the other, on the thread that the event loop lends. Heads,
/// unread bodies and room for the end of an answer are awaited on the loop, so a client that dawdles holds no thread.
class HTTP1 final : public Protocol {
 public:
  explicit HTTP1(Connection& connection) : connection(connection), input(connection.Input()) {}

  Next Advance() override {
    for (;;) {
      if (const Next next = ServeBuffered(); next != Next::Wait || connection.HasBacklog()) {
        return next;
      }
      const bool wasIdle = !body && input.Buffered().empty();
      const Connection::Arrival arrival = connection.Receive();
      if (arrival == Connection::Arrival::End) {
        return Next::Close;
      }
      if (arrival == Connection::Arrival::Nothing) {
        const Next stop = body ? Next::Linger : Next::Close;
        return connection.GetSite().IsStopping() ? stop : Next::Wait;
      }
      if (wasIdle) {
        connection.RestartReadTimeout();
      } else if (body) {
        connection.LimitSilence();
      }
    }
  }

 private:
  Next ServeBuffered() {
    while (!connection.HasBacklog()) {
      if (std::exchange(answered, false)) {
        AwaitNextRequest();
      }
      if (body && !SkipBody()) {
        return Next::Linger;
      }
      if (body) {
        return Next::Wait;
      }
      const Result<size_t> size = scanner.Scan(input.Buffered(), connection.GetSite().Options().MaxHeaderBytes);
      if (!size) {
        return Refuse(size.Err(), "GET");
      }
      if (*size == 0) {
        return Next::Wait;
      }
      if (const Next next = ServeRequest(*size); next != Next::Wait) {
        return next;
      }
      answered = true;
    }
    return Next::Wait;
  }

  void AwaitNextRequest() {
    connection.RestartReadTimeout();
    if (!body->IsDone()) {
      connection.LimitSilence();
    }
  }

  Next ServeRequest(size_t headSize) {
    Request request;
    const Result<Terms> terms = ReadHead(input.Buffered().substr(0, headSize), request);
    if (!terms) {
      return Refuse(terms.Err(), request.Method);
    }
    input.Consume(headSize);
    connection.Describe(request);
    body.emplace(input, terms->Framing);
    skipped = 0;
    HTTP1Exchange exchange(connection, request.Method, *terms, &*body);
    return exchange.NextStep(exchange.Serve(request, connection.Presence()));
  }

  Next Refuse(const Error& error, std::string_view method) {
    HTTP1Exchange(connection, method, Terms(), nullptr).Refuse(error);
    return Next::Linger;
  }

  /// Drops what has arrived of the last request's body. False when the next request can't be reached.
  bool SkipBody() {
    const Result<size_t> count = body->SkipBuffered();
    skipped += count.Or(0);
    if (count && body->IsDone()) {
      body.reset();
      connection.AllowSilence();
      return true;
    }
    return count && skipped <= MaxSkippedBytes;
  }

  Connection& connection;
  net::BufferedReader& input;
  wire::HeadScanner scanner;
  std::optional<wire::BodyReader> body;  // Until the last request's body is read or skipped to its end.
  size_t skipped = 0;
  bool answered = false;  // The time for the next request begins when this answer is out.
};

}  // namespace

std::unique_ptr<Protocol> NewHTTP1(Connection& connection) {
  return std::make_unique<HTTP1>(connection);
}

}  // namespace lumeris::http::server
