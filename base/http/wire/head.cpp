/*
 * Finds, parses and writes the heads of HTTP/1 messages. The scanner tells how long a head is; a
 * parser then splits its first line and hands the remaining lines to one shared loop, which checks
 * each field before adding it. What the parsers return points into the head, so the head's bytes
 * must stay alive as long as the result is used. The writers apply the same token and target
 * tests, so a line that is written can be read back.
 */
#include "base/http/wire/head.h"

#include <algorithm>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::http::wire {
namespace {

constexpr bool IsControl(char byte) {
  // Without the cast, bytes from 0x80 on would be negative where char is signed, and would count
  // as control characters.
  return static_cast<unsigned char>(byte) < ' ' || byte == '\x7f';
}

bool IsFieldValue(std::string_view value) {
  return std::ranges::none_of(value, [](char byte) { return IsControl(byte) && byte != '\t'; });
}

bool IsTarget(std::string_view target) {
  return !target.empty() && std::ranges::none_of(target, [](char byte) { return IsControl(byte) || byte == ' '; });
}

std::string_view TakeLine(std::string_view& head) {
  // Without a line feed the rest is the line and nothing is left. Later calls then return empty
  // lines, which is what ends the loop over the fields.
  const size_t end = std::min(head.find('\n'), head.size());
  std::string_view line = head.substr(0, end);
  head.remove_prefix(std::min(end + 1, head.size()));
  if (line.ends_with('\r')) {
    line.remove_suffix(1);
  }
  return line;
}

Result<int> ParseMinorVersion(std::string_view version) {
  if (!text::ConsumePrefix(version, "HTTP/") || version.size() != 3 || !text::IsAsciiDigit(version[0]) ||
      version[1] != '.' || !text::IsAsciiDigit(version[2])) {
    return Malformed("malformed HTTP version");
  }
  if (version[0] != '1') {
    return Malformed("unsupported protocol version", StatusHTTPVersionNotSupported);
  }
  // A higher minor version is treated as 1: "HTTP/1.7" gives 1.
  return version[2] == '0' ? 0 : 1;
}

// A folded line and a space before the colon both fail the test of the name.
Result<> ParseFields(std::string_view lines, Header& header) {
  for (std::string_view line = TakeLine(lines); !line.empty(); line = TakeLine(lines)) {
    const size_t colon = line.find(':');
    if (colon == std::string_view::npos || !IsToken(line.substr(0, colon))) {
      return Malformed("invalid header name");
    }
    const std::string_view value = TrimBlanks(line.substr(colon + 1));
    if (!IsFieldValue(value)) {
      return Malformed("invalid header value");
    }
    // Fields that were in the header before the call count as well.
    if (header.size() >= MaxFields) {
      return Malformed("too many header fields", StatusRequestHeaderFieldsTooLarge);
    }
    header.Add(line.substr(0, colon), value);
  }
  return {};
}

}  // namespace

Error Malformed(std::string_view reason, int status) {
  return errors::Of(ProtocolError{reason, status});
}

Result<size_t> HeadScanner::Scan(std::string_view input, size_t limit) {
  const std::string_view allowed = input.substr(0, limit);
  for (size_t end = allowed.find('\n', scanned); end != std::string_view::npos; end = allowed.find('\n', end + 1)) {
    const std::string_view before = allowed.substr(0, end);
    // This looks back at bytes from earlier calls too, so an ending split as "\n" and "\r\n" is
    // still found. An empty line at the very start, "\r\n", has no line feed before it and does
    // not end the head.
    if (before.ends_with('\n') || before.ends_with("\n\r")) {
      scanned = 0;
      return end + 1;
    }
  }
  // With a limit of 20, a head of exactly 20 bytes has returned above. Twenty bytes without an end
  // fail here, as the end could only lie past the limit.
  if (input.size() >= limit) {
    return Malformed("message head is too large", StatusRequestHeaderFieldsTooLarge);
  }
  scanned = input.size();
  return size_t{0};
}

Result<RequestLine> ParseRequestHead(std::string_view head, Header& header) {
  std::string_view line = TakeLine(head);
  if (line.empty()) {
    line = TakeLine(head);  // Some clients send a line end after a body.
  }
  const text::Halves method = text::Cut(line, " ");
  const text::Halves target = text::Cut(method.After, " ");
  // A space too many ends up in the version: "GET /a b HTTP/1.1" leaves "b HTTP/1.1", which fails
  // below.
  if (!target.Found || !IsToken(method.Before) || !IsTarget(target.Before)) {
    return Malformed("malformed request line");
  }
  const int minorVersion = TRY(ParseMinorVersion(target.After));
  TRY(ParseFields(head, header));
  return RequestLine{method.Before, target.Before, minorVersion};
}

Result<StatusLine> ParseResponseHead(std::string_view head, Header& header) {
  const text::Halves version = text::Cut(TakeLine(head), " ");
  const int minorVersion = TRY(ParseMinorVersion(version.Before));
  const std::string_view status = text::TrimLeft(version.After, " ");
  const std::string_view code = text::Cut(status, " ").Before;
  // This leaves the codes 100 to 999. "20" and "099" are refused.
  if (code.size() != 3 || code.starts_with('0') || !text::IsAsciiDigits(code) || !IsFieldValue(status)) {
    return Malformed("malformed status line");
  }
  TRY(ParseFields(head, header));
  return StatusLine{static_cast<int>(text::ParseIntClamped(code)), status, minorVersion};
}

bool IsValidHost(std::string_view host) {
  constexpr std::string_view Marks = ".:-_[]%~!$&'()*+,;=";
  return std::ranges::all_of(host, [&](char byte) { return text::IsAsciiAlphanumeric(byte) || Marks.contains(byte); });
}

bool KeepsAlive(int minorVersion, const Header& header) {
  // "close" wins over "keep-alive" when both are present; version 1.0 closes unless asked to stay.
  return !header.HasToken("Connection", "close") && (minorVersion > 0 || header.HasToken("Connection", "keep-alive"));
}

void AppendStatusLine(std::string& out, int status) {
  out += "HTTP/1.1 ";
  text::AppendInt(out, status);
  out.append(" ").append(StatusText(status)).append(LineEnd);
}

Result<> AppendRequestLine(std::string& out, std::string_view method, std::string_view target) {
  if (!IsToken(method)) {
    return errors::Format("invalid method %q", method);
  }
  if (!IsTarget(target)) {
    return errors::New("invalid character in the request's target");
  }
  out.append(method).append(" ").append(target).append(" HTTP/1.1").append(LineEnd);
  return {};
}

void AppendFieldValue(std::string& out, std::string_view value) {
  const auto breaksLine = [](char byte) { return byte == '\r' || byte == '\n' || byte == '\0'; };
  const auto isBlank = [&](char byte) { return byte == ' ' || byte == '\t' || breaksLine(byte); };
  while (!value.empty() && isBlank(value.front())) {
    value.remove_prefix(1);
  }
  while (!value.empty() && isBlank(value.back())) {
    value.remove_suffix(1);
  }
  out += value;
  // Each byte is replaced by one space, so the length holds and the range covers just the text
  // appended here, not the line ends already in the output.
  std::replace_if(out.end() - std::ssize(value), out.end(), breaksLine, ' ');
}

void AppendField(std::string& out, std::string_view name, std::string_view value) {
  if (IsToken(name)) {
    out.append(name).append(": ");
    AppendFieldValue(out, value);
    out += LineEnd;
  }
}

}  // namespace lumeris::http::wire
