#include "base/http/client/exchange.h"

#include "base/gzip/gzip.h"
#include "base/http/client/upload.h"
#include "base/http/wire/body_reader.h"
#include "base/text/strings.h"

namespace lumeris::http::client {
namespace {

/// A body up to this size fits into the socket's buffer whether or not the server reads, so it needs no task.
constexpr uint64_t SmallBodySize = 16 * 1024;
constexpr int MaxInterimResponses = 32;

/// The sending half of an exchange, which may still be going on while the response is read.
class Sending {
 public:
  Sending(const Context& ctx, const TransportOptions& options)
      : limit(std::make_unique<TimeLimit>(ctx, *options.Clock, options.ResponseHeaderTimeout,
                                          "http: timeout awaiting response headers")) {}

  /// Its context is that of the whole exchange, but its time is only for the response's head.
  TimeLimit& Limit() const { return *limit; }

  /// Fails only when the body does. When the connection fails, reading from it tells more: there may be a response.
  Result<> Start(const Connection& connection, const Request& request, const RequestHead& head,
                 const TransportOptions& options) {
    const bool isSmall = head.Framing.By == wire::Framing::Kind::Counted && head.Framing.Length <= SmallBodySize;
    const bool streams = head.HasBody() && (!isSmall || !request.GetBody || head.ExpectsContinue);

    io::StringWriter message;
    message.Text = head.Bytes;
    if (head.HasBody() && !streams) {
      TRY(WriteBody(message, *request.Body, head.Framing));
    }
    started = connection.Conn->Write(limit->GetContext(), message.Text).Ok();
    if (!started || !streams) {
      limit->Start();
      return {};
    }
    awaitsGoAhead = head.ExpectsContinue;
    upload = std::make_unique<Upload>(Upload::Job{.Conn = *connection.Conn,
                                                  .Body = request.Body,
                                                  .Framing = head.Framing,
                                                  .Timeout = awaitsGoAhead ? options.ExpectContinueTimeout : 0s,
                                                  .Clock = *options.Clock,
                                                  .ResponseLimit = *limit});
    return {};
  }

  /// Lets a body that is held back go, or keeps it for good, as a response of this status asks.
  void HandleStatus(int status) {
    if (!awaitsGoAhead || (status > StatusSwitchingProtocols && status < StatusOK)) {
      return;
    }
    awaitsGoAhead = false;
    if (status < StatusMultipleChoices) {
      upload->Proceed();
    } else {
      upload->Stop();
    }
  }

  bool Completes() const { return started && (!upload || upload->Completes()); }

 private:
  std::unique_ptr<TimeLimit> limit;
  std::unique_ptr<Upload> upload;
  bool started = false;
  bool awaitsGoAhead = false;
};

/// A response's body. It lets go of the connection as soon as it has read its last byte, or failed.
class Body final : public io::Reader {
 public:
  Body(Lease lease, Sending sending, wire::Framing framing, bool keepsAlive)
      : exchange(std::in_place, std::move(lease), std::move(sending), framing), keepsAlive(keepsAlive) {
    FinishIfDone();
  }

  // Callers often drop a body that they have no use for. Where all of it has arrived, that costs no connection.
  ~Body() override {
    if (exchange && exchange->reader.SkipBuffered().Ok()) {
      FinishIfDone();
    }
  }

  Result<size_t> Read(std::span<char> buffer) override {
    if (!exchange) {
      TRY(outcome);
      return size_t{0};
    }
    const TimeLimit& limit = exchange->sending.Limit();
    // A connection delivers what it has at hand also under an ended context, and a quick server always has more.
    const Result<> running = limit.GetContext().Check();
    const Result<size_t> count = running ? exchange->reader.Read(limit.GetContext(), buffer) : running.Err();
    if (!count) {
      outcome = limit.Explain(count.Err());
      exchange.reset();
      return outcome.Err();
    }
    FinishIfDone();
    return count;
  }

  bool HasArrived() const {
    return !exchange ||
           (exchange->isCounted && exchange->reader.KnownRest() <= exchange->lease.Get()->Input.Buffered().size());
  }

 private:
  struct OpenExchange {
    OpenExchange(Lease taken, Sending sending, wire::Framing framing)
        : lease(std::move(taken)),
          sending(std::move(sending)),
          reader(lease.Get()->Input, framing),
          isCounted(framing.By == wire::Framing::Kind::Counted) {}

    Lease lease;
    Sending sending;
    wire::BodyReader reader;
    const bool isCounted;
  };

  void FinishIfDone() {
    if (!exchange->reader.IsDone()) {
      return;
    }
    if (keepsAlive && exchange->lease.Get()->Input.Buffered().empty() && exchange->sending.Completes()) {
      exchange->lease.Recycle();
    }
    exchange.reset();
  }

  std::optional<OpenExchange> exchange;
  const bool keepsAlive;
  Result<> outcome;
};

/// Some servers name the encoding also where they have nothing to send, so no bytes at all are an empty body.
class UnpackedBody final : public io::Reader {
 public:
  explicit UnpackedBody(std::unique_ptr<io::Reader> body) : packed(std::move(body)), unpacker(packed) {}

  Result<size_t> Read(std::span<char> buffer) override {
    const Result<size_t> count = unpacker.Read(buffer);
    return packed.WasEmpty() ? size_t{0} : count;
  }

 private:
  class Packed final : public io::Reader {
   public:
    explicit Packed(std::unique_ptr<io::Reader> body) : body(std::move(body)) {}

    Result<size_t> Read(std::span<char> buffer) override {
      const size_t count = TRY(body->Read(buffer));
      hasBegun |= count > 0;
      hasEnded = count == 0;
      return count;
    }

    bool WasEmpty() const { return hasEnded && !hasBegun; }

   private:
    const std::unique_ptr<io::Reader> body;
    bool hasBegun = false;
    bool hasEnded = false;
  };

  Packed packed;
  gzip::Reader unpacker;
};

void UnpackIfCompressed(Response& response) {
  if (response.ContentLength == 0 || !text::AsciiEqualFold(response.Header.Get("Content-Encoding"), "gzip")) {
    return;
  }
  response.Body = std::make_unique<UnpackedBody>(std::move(response.Body));
  response.Header.Del("Content-Encoding");
  response.Header.Del("Content-Length");
  response.ContentLength = UnknownLength;
}

Result<ResponseHead> ReadFinalHead(Connection& connection, Sending& sending, std::string_view method, size_t limit) {
  for (int interim = 0; interim <= MaxInterimResponses; ++interim) {
    ResponseHead head = TRY(ReadResponseHead(sending.Limit().GetContext(), connection.Input, method, limit));
    const int status = head.Response.StatusCode;
    sending.HandleStatus(status);
    if (status >= StatusOK || status == StatusSwitchingProtocols) {
      return head;
    }
  }
  return errors::New("http: too many interim responses");
}

Result<Response> SwitchProtocols(Lease& lease, const Sending& sending, Response response) {
  if (!sending.Completes()) {
    return errors::New("http: server switched protocols before the request was sent");
  }
  response.Body = std::make_unique<io::StringReader>("");
  response.Upgraded = lease.Detach();
  return response;
}

}  // namespace

Result<Response> Exchange(Lease& lease, const Request& request, const RequestHead& head,
                          const TransportOptions& options) {
  Sending sending(request.Context, options);
  TRY(sending.Start(*lease.Get(), request, head, options));
  ResponseHead answer = TRY_OR(ReadFinalHead(*lease.Get(), sending, request.Method, options.MaxResponseHeaderBytes),
                               sending.Limit().Explain(error));
  sending.Limit().Lift();

  Response response = std::move(answer.Response);
  if (response.StatusCode == StatusSwitchingProtocols) {
    return SwitchProtocols(lease, sending, std::move(response));
  }
  const bool keepsAlive = answer.KeepsAlive && !head.Closes;
  response.Body = std::make_unique<Body>(std::move(lease), std::move(sending), answer.Framing, keepsAlive);
  if (head.AsksForGzip) {
    UnpackIfCompressed(response);
  }
  return response;
}

bool HasArrived(const io::Reader& body) {
  const auto* own = dynamic_cast<const Body*>(&body);
  return own != nullptr && own->HasArrived();
}

}  // namespace lumeris::http::client
