#pragma once

#include <optional>
#include <span>

#include "base/http/wire/framing.h"
#include "base/net/buffered_reader.h"

namespace lumeris::http::wire {

/// Reads one body from a connection and leaves what follows it in the connection's buffer. Its first failure stays.
class BodyReader {
 public:
  /// `input` must outlive the reader.
  BodyReader(net::BufferedReader& input, Framing framing) : input(input), decoder(framing) {}

  /// Waits for at least one byte; 0 at the end of the body.
  Result<size_t> Read(const Context& ctx, std::span<char> buffer);

  /// Drops the part of the body that is in the connection's buffer, and returns how many bytes of input that was.
  Result<size_t> SkipBuffered();

  bool IsDone() const { return decoder.IsDone(); }
  /// How many bytes are left at the least.
  uint64_t KnownRest() const { return decoder.DataAhead(); }

 private:
  Result<size_t> ReadSome(const Context& ctx, std::span<char> buffer);
  Result<size_t> ReadPastBuffer(const Context& ctx, std::span<char> buffer);

  net::BufferedReader& input;
  BodyDecoder decoder;
  std::optional<Error> failure;
};

}  // namespace lumeris::http::wire
