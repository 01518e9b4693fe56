/*
 * Feeds a connection's buffered bytes through the decoder and consumes from the connection exactly
 * what the decoder took. A read goes to the network only when the buffered bytes gave no data. The
 * first error is kept and handed out by each later call, since the place in the body is lost after
 * it.
 */
#include "base/http/wire/body_reader.h"

#include <algorithm>

namespace lumeris::http::wire {

Result<size_t> BodyReader::Read(const Context& ctx, std::span<char> buffer) {
  if (failure) {
    return *failure;
  }
  Result<size_t> count = ReadSome(ctx, buffer);
  if (!count) {
    failure = count.Err();
  }
  return count;
}

Result<size_t> BodyReader::ReadSome(const Context& ctx, std::span<char> buffer) {
  for (;;) {
    const BodyDecoder::Piece piece = TRY(decoder.Decode(input.Buffered(), buffer.size()));
    input.Consume(piece.Consumed);
    if (!piece.Data.empty() || decoder.IsDone()) {
      return piece.Data.copy(buffer.data(), buffer.size());
    }
    // With 100000 bytes of a chunk still due and a buffer of 4096, whatever arrives is data, so no
    // framing can land in the caller's memory.
    if (decoder.DataAhead() >= buffer.size()) {
      return ReadPastBuffer(ctx, buffer);
    }
    if (TRY(input.Fill(ctx)) == 0) {
      TRY(decoder.EndOfInput());
    }
  }
}

// The bulk of a large body goes to its reader without a copy on the way.
Result<size_t> BodyReader::ReadPastBuffer(const Context& ctx, std::span<char> buffer) {
  const size_t count = TRY(input.Read(ctx, buffer));
  // The bytes are already in place, so decoding them only moves the decoder's count on.
  TRY(count > 0 ? decoder.Decode({buffer.data(), count}, count).Status() : decoder.EndOfInput());
  return count;
}

Result<size_t> BodyReader::SkipBuffered() {
  size_t skipped = 0;
  while (!failure) {
    const Result<BodyDecoder::Piece> piece = decoder.Decode(input.Buffered(), SIZE_MAX);
    if (!piece) {
      failure = piece.Err();
    } else if (piece->Consumed == 0) {
      return skipped;
    } else {
      input.Consume(piece->Consumed);
      skipped += piece->Consumed;
    }
  }
  return *failure;
}

}  // namespace lumeris::http::wire
