/*
 * Passes parts straight on to the target without collecting their content. `state` ties the calls
 * together: it decides which calls are allowed and whether a boundary needs a line break before
 * it. `BeginFile` and `WriteField` build on `BeginPart`, so headers are checked in one place. The
 * boundary can change only before the first part, and the body is complete only after `Close`.
 */
#include "base/http/multipart/writer.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/text/strings.h"

namespace lumeris::http::multipart {
namespace {

constexpr size_t RandomBoundaryLength = 60;
constexpr size_t MaxBoundaryLength = 70;

bool IsBoundaryByte(char byte) {
  return text::IsAsciiAlphanumeric(byte) || std::string_view("'()+_,-./:=? ").contains(byte);
}

// Escapes quotes and backslashes with a backslash. Line breaks become "%0D" and "%0A", so a file
// name that holds one stays on its header line and passes the check in `BeginPart`.
std::string Quoted(std::string_view value) {
  std::string quoted = "\"";
  for (const char byte : value) {
    if (byte == '\r' || byte == '\n') {
      quoted += byte == '\r' ? "%0D" : "%0A";
      continue;
    }
    if (byte == '"' || byte == '\\') {
      quoted += '\\';
    }
    quoted += byte;
  }
  return quoted + '"';
}

}  // namespace

Writer::Writer(io::Writer& target) : target(target), boundary(crypto::RandomText(RandomBoundaryLength)) {}

Result<> Writer::SetBoundary(std::string_view other) {
  if (state != State::Empty) {
    return errors::New("mime: SetBoundary called after write");
  }
  if (other.empty() || other.size() > MaxBoundaryLength) {
    return errors::New("mime: invalid boundary length");
  }
  // A space may stand within a boundary but not at its end.
  if (!std::all_of(other.begin(), other.end(), IsBoundaryByte) || other.ends_with(' ')) {
    return errors::New("mime: invalid boundary character");
  }
  boundary = other;
  return {};
}

std::string Writer::FormDataContentType() const {
  // Allowed boundary bytes such as ":" or "/" are no token bytes, so "a:b" has to be put in
  // quotes.
  return "multipart/form-data; boundary=" + (IsToken(boundary) ? boundary : Quoted(boundary));
}

Result<> Writer::BeginPart(const Header& header) {
  if (state == State::Closed) {
    return errors::New("multipart: the body is closed");
  }
  // Depends on the state before this part: the first boundary has no line break before it, later
  // ones do. The head is built in full before anything is written, so a refused header leaves
  // target and state as they were.
  std::string head = BoundaryLine("");
  for (const auto& [name, value] : header) {
    if (!IsToken(name) || value.find_first_of("\r\n") != std::string_view::npos) {
      return errors::Format("multipart: invalid header field %q", name);
    }
    head += text::Concat(name, ": ", value, "\r\n");
  }
  state = State::InPart;
  return target.Write(head + "\r\n");
}

Result<> Writer::BeginFile(std::string_view name, std::string_view fileName, std::string_view contentType) {
  return BeginPart({{"Content-Disposition", "form-data; name=" + Quoted(name) + "; filename=" + Quoted(fileName)},
                    {"Content-Type", contentType}});
}

Result<> Writer::WriteField(std::string_view name, std::string_view value) {
  Header header;
  header.Add("Content-Disposition", "form-data; name=" + Quoted(name));
  // The part stays open after the value, so a further `Write` would add to it.
  TRY(BeginPart(header));
  return Write(value);
}

Result<> Writer::Write(std::string_view data) {
  if (state != State::InPart) {
    return errors::New("multipart: no part is open");
  }
  return target.Write(data);
}

Result<> Writer::Close() {
  if (state == State::Closed) {
    return {};
  }
  // Must come before the state changes, or the line break that ends the last part would be
  // missing.
  const std::string line = BoundaryLine("--");
  state = State::Closed;
  return target.Write(line);
}

std::string Writer::BoundaryLine(std::string_view ending) const {
  // The line break belongs to the boundary and not to the content before it. With the boundary
  // "ab", a first part starts with "--ab", a later one with a line break and "--ab", and the end
  // after a part is a line break and "--ab--".
  return text::Concat(state == State::InPart ? "\r\n--" : "--", boundary, ending, "\r\n");
}

}  // namespace lumeris::http::multipart
