/*
 * Picks from a parsed head the rule by which its body ends, and then removes that framing. The
 * framing functions return a value from which a decoder is built. A chunked body cycles through
 * size line, data and the line end after it, until a size of 0 leads to the trailer and the end;
 * the other kinds have just data and the end. The count of remaining data bytes drives both.
 */
#include "base/http/wire/framing.h"

#include <algorithm>

#include "base/io/io.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::http::wire {
namespace {

constexpr size_t MaxLineSize = 4096;
constexpr size_t MaxTrailerSize = 64 * 1024;
/// Lengths also have to fit the signed numbers that handlers see.
constexpr int LengthBits = 63;

Result<Framing> CodedFraming(const Header& header) {
  const std::vector<std::string_view> codings = header.Values("Transfer-Encoding");
  if (codings.size() != 1 || !text::AsciiEqualFold(codings.front(), "chunked")) {
    return Malformed("unsupported transfer encoding", StatusNotImplemented);
  }
  return Framing{Framing::Kind::Chunked};
}

}  // namespace

Result<std::optional<uint64_t>> ContentLength(const Header& header) {
  std::optional<uint64_t> length;
  for (const std::string_view value : header.Values("Content-Length")) {
    const Result<uint64_t> number = text::ParseUint(value, 10, LengthBits);
    // Repeats are fine when they agree: "5" and "5" give 5, while "5" and "6" fail.
    if (!number || (length && *length != *number)) {
      return Malformed("bad Content-Length");
    }
    length = *number;
  }
  return length;
}

Result<Framing> RequestFraming(const RequestLine& line, const Header& header) {
  const std::optional<uint64_t> length = TRY(ContentLength(header));
  if (!header.Has("Transfer-Encoding")) {
    return Framing{Framing::Kind::Counted, length.value_or(0)};
  }
  // A request of version 1.0 can't use chunks, and with both fields present two readers could
  // disagree on where the next request begins.
  if (length || line.MinorVersion == 0) {
    return Malformed("ambiguous body length");
  }
  return CodedFraming(header);
}

Result<Framing> ResponseFraming(std::string_view method, const StatusLine& line, const Header& header) {
  // These cases come before any look at the fields, because a length may stand in such a head
  // without a body behind it.
  const bool opensTunnel = method == "CONNECT" && line.Code < StatusMultipleChoices;
  if (method == "HEAD" || opensTunnel || !StatusAllowsBody(line.Code)) {
    return Framing{};
  }
  if (header.Has("Transfer-Encoding")) {
    return line.MinorVersion > 0 ? CodedFraming(header) : Malformed("ambiguous body length");
  }
  const std::optional<uint64_t> length = TRY(ContentLength(header));
  return length ? Framing{Framing::Kind::Counted, *length} : Framing{Framing::Kind::UntilClose};
}

BodyDecoder::BodyDecoder(Framing framing) : kind(framing.By) {
  if (kind == Framing::Kind::Chunked) {
    state = State::SizeLine;
    return;
  }
  // A body that lasts until close gets a count that won't run out, so it can share the path of
  // counted data.
  remaining = kind == Framing::Kind::Counted ? framing.Length : UINT64_MAX;
  state = remaining > 0 ? State::Data : State::Done;
}

Result<BodyDecoder::Piece> BodyDecoder::Decode(std::string_view input, size_t limit) {
  Piece piece;
  while (state != State::Data && state != State::Done) {
    const std::string_view window = input.substr(piece.Consumed, MaxLineSize);
    const size_t end = window.find('\n');
    if (end == std::string_view::npos) {
      // An unfinished line is not consumed, so the next call sees it again from its start.
      return window.size() < MaxLineSize ? Result<Piece>(piece) : Malformed("chunk line is too long");
    }
    TRY(TakeLine(window.substr(0, end + 1)));
    piece.Consumed += end + 1;
  }
  if (state == State::Data) {
    piece.Data = input.substr(piece.Consumed, std::min<uint64_t>(limit, remaining));
    piece.Consumed += piece.Data.size();
    remaining -= piece.Data.size();
    if (remaining == 0) {
      state = kind == Framing::Kind::Chunked ? State::DataEnd : State::Done;
    }
  }
  return piece;
}

Result<> BodyDecoder::TakeLine(std::string_view line) {
  // The line end is cut off first, so a CR found after that is a stray one. After the data of
  // "1\r\nab\r\n" the line is "b", not empty, which shows that the size was wrong.
  if (!text::ConsumeSuffix(line, LineEnd) || line.contains('\r') || (state == State::DataEnd && !line.empty())) {
    return Malformed("malformed chunked encoding");
  }
  if (state == State::DataEnd) {
    state = State::SizeLine;
  } else if (state == State::SizeLine) {
    // "00A ;x=y" is cut to "00A", which gives 10 bytes of data.
    const std::string_view digits = text::TrimRight(text::Cut(line, ";").Before, " \t");
    remaining = TRY_OR(text::ParseUint(digits, 16, LengthBits), Malformed("invalid chunk size"));
    state = remaining > 0 ? State::Data : State::Trailer;
  } else if (line.empty()) {
    state = State::Done;
  } else {
    trailerSize += line.size();
    const text::Halves field = text::Cut(line, ":");
    // A request that follows too early, such as "GET /a:b HTTP/1.1", is caught here: its name
    // would be "GET /a", and a space can't be in a token.
    if (trailerSize > MaxTrailerSize || !field.Found || !IsToken(field.Before)) {
      return Malformed("malformed trailer");
    }
  }
  return {};
}

Result<> BodyDecoder::EndOfInput() {
  if (state != State::Done && kind != Framing::Kind::UntilClose) {
    return io::ErrUnexpectedEOF;
  }
  state = State::Done;
  remaining = 0;
  return {};
}

void AppendChunk(std::string& out, std::string_view data) {
  if (!data.empty()) {
    text::AppendUint(out, data.size(), 16);
    out.append(LineEnd).append(data).append(LineEnd);
  }
}

}  // namespace lumeris::http::wire
