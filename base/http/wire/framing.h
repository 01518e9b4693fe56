#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/http/wire/head.h"

namespace lumeris::http::wire {

/// How the end of a body is told.
struct Framing {
  enum class Kind { Counted, Chunked, UntilClose };

  Kind By = Kind::Counted;
  uint64_t Length = 0;  ///< Of a counted body. No body at all is a counted one of length 0.

  bool operator==(const Framing&) const = default;
};

/// The header's "Content-Length". Fails unless it is a plain number, and the same each time it stands.
Result<std::optional<uint64_t>> ContentLength(const Header& header);

/// Fails for a request with both a length and a transfer coding, and for any coding but "chunked" alone.
Result<Framing> RequestFraming(const RequestLine& line, const Header& header);
/// `method` is that of the request which is answered. "chunked" holds over a length; a proxy must drop that length.
Result<Framing> ResponseFraming(std::string_view method, const StatusLine& line, const Header& header);

/// Takes the framing off a body. It holds no bytes and does no input itself. Chunk extensions and trailer fields are
/// dropped; within a chunked body only CR LF ends a line.
class BodyDecoder {
 public:
  struct Piece {
    size_t Consumed = 0;    ///< Of the input, framing and data together.
    std::string_view Data;  ///< Inside the input. Empty when the body is over or more input is needed.
  };

  explicit BodyDecoder(Framing framing);

  /// Finds up to `limit` bytes of data. What it has not consumed must be offered again.
  Result<Piece> Decode(std::string_view input, size_t limit);
  /// Says that no more input will come. Fails with `io::ErrUnexpectedEOF` when the body needed more.
  Result<> EndOfInput();

  bool IsDone() const { return state == State::Done; }
  /// How many of the next bytes of input are sure to be data.
  uint64_t DataAhead() const { return remaining; }

 private:
  enum class State { SizeLine, Data, DataEnd, Trailer, Done };

  Result<> TakeLine(std::string_view line);

  Framing::Kind kind;
  State state = State::Data;
  uint64_t remaining = 0;
  size_t trailerSize = 0;
};

/// Appends the data as one chunk; nothing when it is empty, as that would end the body.
void AppendChunk(std::string& out, std::string_view data);
inline constexpr std::string_view LastChunk = "0\r\n\r\n";

}  // namespace lumeris::http::wire
