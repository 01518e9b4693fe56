#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/http/header.h"
#include "base/http/status.h"

/// HTTP/1.1 as bytes (RFC 9112), for servers, clients and proxies alike. Whatever two readers could take in two ways
/// is refused, so that no message can be smuggled inside another.
namespace lumeris::http::wire {

/// The payload of an error that is the peer's fault.
struct ProtocolError {
  std::string_view Reason;  ///< A fixed text: it never repeats the input.
  int Status;               ///< What a server answers to such a request.

  std::string_view Text() const { return Reason; }
};

Error Malformed(std::string_view reason, int status = StatusBadRequest);

inline constexpr size_t MaxFields = 1000;

/// Finds where a head ends in bytes that arrive piece by piece, looking at each of them once.
class HeadScanner {
 public:
  /// `input` begins with the head, and has only grown since the last call. Returns the head's size with its closing
  /// empty line, and is then ready for the next head; or 0 while that line is missing. Fails above `limit` bytes.
  Result<size_t> Scan(std::string_view input, size_t limit);

 private:
  size_t scanned = 0;
};

/// The views point into the head.
struct RequestLine {
  std::string_view Method;
  std::string_view Target;
  int MinorVersion = 1;  ///< 0 or 1; the major version is 1.
};

struct StatusLine {
  int Code = 0;
  std::string_view Status;  ///< As received from the code on: "404 Not Found", or "404" alone.
  int MinorVersion = 1;
};

/// Reads a head as `HeadScanner` found it and adds its fields to `header`. A line may end in a bare line feed.
Result<RequestLine> ParseRequestHead(std::string_view head, Header& header);
Result<StatusLine> ParseResponseHead(std::string_view head, Header& header);

/// Whether the text has only characters that a host and port may have.
bool IsValidHost(std::string_view host);

/// Whether the sender of this head means to keep the connection open after the exchange.
bool KeepsAlive(int minorVersion, const Header& header);

void AppendStatusLine(std::string& out, int status);
/// Fails, and appends nothing, when the method or the target would break the line.
Result<> AppendRequestLine(std::string& out, std::string_view method, std::string_view target);

/// Appends a field's value so that it can't start another field: CR, LF and NUL become spaces, and the spaces around
/// it are left out.
void AppendFieldValue(std::string& out, std::string_view value);
/// Appends a field's line; nothing when its name is no token.
void AppendField(std::string& out, std::string_view name, std::string_view value);

/// Ends each line, and as an empty line the head.
inline constexpr std::string_view LineEnd = "\r\n";

}  // namespace lumeris::http::wire
