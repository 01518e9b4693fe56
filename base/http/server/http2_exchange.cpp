/*
 * Answers one HTTP/2 stream. `ServeStream` turns the stream's fields into a request and runs an
 * exchange that gives the shared `Exchange` its way to move bytes. Head fields gather in a list
 * until the next send passes them to the session along with the data. Session and stream are
 * borrowed and must outlive the exchange.
 */
#include <algorithm>
#include <array>
#include <mutex>

#include "base/http/server/exchange.h"
#include "base/http/server/http2_session.h"
#include "base/http/wire/framing.h"
#include "base/text/strings.h"

namespace lumeris::http::server {
namespace {

/// A peer must treat an answer with one of these as malformed (RFC 9113, section 8.2.2).
constexpr std::array<std::string_view, 5> ConnectionFields{"connection", "keep-alive", "proxy-connection", "te",
                                                           "upgrade"};

// Drops a field whose name is no token or belongs to a connection. `BeginHead` sets ":status"
// directly, since its colon would fail this test.
void AddTo(FieldList& fields, std::string_view name, std::string_view value) {
  std::string lowerName = text::AsciiLower(name);
  if (IsToken(name) && std::ranges::count(ConnectionFields, lowerName) == 0) {
    wire::AppendFieldValue(fields.emplace_back(std::move(lowerName), "").second, value);
  }
}

// The session has made sure that the fields are well-formed and agree with the body.
Result<> ReadHead(const Stream& stream, Request& request) {
  const Header& fields = stream.Fields;
  request.Proto = "HTTP/2.0";
  // Set before anything can fail, because the exchange needs the method even to refuse: an answer
  // to HEAD has no body.
  request.Method = fields.Get(":method");
  if (stream.HeadTooLarge) {
    return wire::Malformed("message head is too large", StatusRequestHeaderFieldsTooLarge);
  }
  const std::string_view host = fields.Get(fields.Has(":authority") ? ":authority" : "Host");
  // A request without ":path", such as a CONNECT, has its host as the target.
  TRY(SetTarget(request, fields.Has(":path") ? fields.Get(":path") : host, host));

  for (const auto& [name, value] : fields) {
    if (!name.starts_with(':') && name != "Host" && name != "Cookie") {
      request.Header.Add(name, value);
    }
  }
  if (fields.Has("Cookie")) {
    // A client may split its cookies over several fields: "a=1" and "b=2" become "a=1; b=2".
    request.Header.Add("Cookie", text::Join(fields.Values("Cookie"), "; "));
  }
  if (stream.HasBody) {
    const std::optional<uint64_t> length = TRY(wire::ContentLength(fields));
    request.ContentLength = length ? static_cast<int64_t>(*length) : UnknownLength;
  }
  return {};
}

class HTTP2Exchange final : public Exchange {
 public:
  HTTP2Exchange(const Site& site, HTTP2Session& session, Stream& stream, const Request& request)
      : Exchange(site, request.Method),
        session(session),
        stream(stream),
        owesContinue(request.Header.HasToken("Expect", "100-continue")) {}

 private:
  Result<size_t> ReadBody(const Context& ctx, std::span<char> into) override {
    TRY(SendContinue());
    return session.Read(ctx, stream, into);
  }

  Result<> SendContinue() {
    const std::lock_guard lock(continueMutex);
    // The exchange under the lock lets the 100 go out once at most.
    return std::exchange(owesContinue, false) ? session.SendInterimHead(stream, {{":status", "100"}}) : Result<>();
  }

  void BeginHead(int code) override { head = {{":status", std::to_string(code)}}; }

  void AddField(std::string_view name, std::string_view value) override { AddTo(head, name, value); }

  Result<> SendInterimHead() override { return session.SendInterimHead(stream, head); }

  void EndHead(BodyLength /*length*/) override {
    const std::lock_guard lock(continueMutex);
    // A read that starts later must not send a 100 after the final head.
    owesContinue = false;
  }

  Result<> Send(std::string_view data, bool last) override {
    if (!last) {
      // Empties the list, so later sends carry no second head.
      return session.Send(stream, std::exchange(head, {}), data);
    }
    FieldList fields;
    for (const auto& [name, value] : Trailer()) {
      AddTo(fields, name, value);
    }
    return session.SendLast(stream, head, data, std::move(fields));
  }

  HTTP2Session& session;
  Stream& stream;
  FieldList head;

  // Shared with the task that reads the body.
  std::mutex continueMutex;
  bool owesContinue;
};

}  // namespace

void ServeStream(Connection& connection, HTTP2Session& session, Stream& stream) {
  Request request;
  connection.Describe(request);
  const Result<> head = ReadHead(stream, request);
  // Built after `ReadHead`, because the constructor takes the method and the `Expect` field from
  // the request.
  HTTP2Exchange exchange(connection.GetSite(), session, stream, request);
  const bool complete = head ? exchange.Serve(request, stream.Scope) : exchange.Refuse(head.Err());
  if (!complete) {
    // The reset shows the client that the answer was cut off.
    session.Reset(stream);
  }
}

}  // namespace lumeris::http::server
