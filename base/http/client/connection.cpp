/*
 * Reads one response head off a connection and works out how its body is delimited and whether the
 * connection can serve another exchange. Bytes gather in the reader's buffer until the head is
 * complete, are parsed where they lie, and only then consumed, so whatever follows the head stays
 * buffered for the next reader.
 */
#include "base/http/client/connection.h"

namespace lumeris::http::client {
namespace {

/// Waits until a whole head is buffered, and returns its size.
Result<size_t> AwaitHead(const Context& ctx, net::BufferedReader& input, size_t limit) {
  wire::HeadScanner scanner;
  for (;;) {
    // Scans before reading, as this head may have arrived together with an earlier one, and then
    // there may be nothing more to wait for.
    if (const size_t size = TRY(scanner.Scan(input.Buffered(), limit)); size > 0) {
      return size;
    }
    const Result<size_t> count = input.Fill(ctx);
    if (count && *count > 0) {
      continue;
    }
    // Only a connection that gave not one byte counts as `ErrNoResponse`; an end amid a head is
    // `ErrUnexpectedEOF`.
    if (input.Buffered().empty()) {
      return errors::Format("%w: %w", ErrNoResponse, count ? Error(io::ErrEOF) : count.Err());
    }
    return count ? Error(io::ErrUnexpectedEOF) : count.Err();
  }
}

int64_t LengthOf(const ResponseHead& head, std::string_view method) {
  if (method == "HEAD") {
    // The answer to HEAD has no body, so this is only the length it declares; a malformed field
    // counts as none.
    const std::optional<uint64_t> declared = wire::ContentLength(head.Response.Header).Or(std::nullopt);
    return declared ? static_cast<int64_t>(*declared) : UnknownLength;
  }
  return head.Framing.By == wire::Framing::Kind::Counted ? static_cast<int64_t>(head.Framing.Length) : UnknownLength;
}

Result<ResponseHead> ParseHead(std::string_view bytes, std::string_view method) {
  ResponseHead head;
  Response& response = head.Response;
  const wire::StatusLine line = TRY(wire::ParseResponseHead(bytes, response.Header));
  response.StatusCode = line.Code;
  response.Status = line.Status;
  response.Proto = line.MinorVersion > 0 ? "HTTP/1.1" : "HTTP/1.0";

  // Must come before the fields are removed below, as it reads them.
  head.Framing = TRY(wire::ResponseFraming(method, line, response.Header));
  // A server that sent both fields may have meant the length, so what follows the body is not to be trusted.
  const bool ambiguous = response.Header.Has("Transfer-Encoding") && response.Header.Has("Content-Length");
  if (ambiguous) {
    response.Header.Del("Content-Length");
  }
  response.Header.Del("Transfer-Encoding");
  response.ContentLength = LengthOf(head, method);
  head.KeepsAlive = wire::KeepsAlive(line.MinorVersion, response.Header) && !ambiguous &&
                    head.Framing.By != wire::Framing::Kind::UntilClose;
  return head;
}

}  // namespace

Result<ResponseHead> ReadResponseHead(const Context& ctx, net::BufferedReader& input, std::string_view method,
                                      size_t limit) {
  const size_t size = TRY(AwaitHead(ctx, input, limit));
  ResponseHead head =
      TRY_OR(ParseHead(input.Buffered().substr(0, size), method), errors::Format("http: invalid response: %w", error));
  input.Consume(size);
  return head;
}

}  // namespace lumeris::http::client
