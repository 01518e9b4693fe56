/*
 * Reads numbers, strings and raw bytes from a stream that arrives in pieces. `piece` is what
 * remains of the current one, and the readers take from its front and call `Refill` when it is
 * empty. A value within one piece is viewed in place; one that crosses a border is put together in
 * `joined`.
 */
#include "pellow/input.h"

#include <algorithm>

#include "base/io/io.h"
#include "base/text/byte_order.h"
#include "base/text/utf16.h"

namespace lumeris::pellow {

Result<> Input::Refill() {
  piece = TRY(NextPiece());
  // An empty piece means the end, and whoever calls this still needs bytes, so the end is an error
  // here and not in `AtEnd`.
  if (piece.empty()) {
    return io::ErrUnexpectedEOF;
  }
  return {};
}

Result<std::string_view> Input::TakeAcross(size_t count) {
  // The view returned points into `joined`, so the next value put together here overwrites it.
  joined.clear();
  TRY(Append(count, joined));
  return std::string_view(joined);
}

Result<> Input::Append(size_t count, std::string& out) {
  while (count > 0) {
    if (piece.empty()) {
      TRY(Refill());
    }
    const size_t length = std::min(count, piece.size());
    out.append(piece, 0, length);
    piece.remove_prefix(length);
    count -= length;
  }
  return {};
}

Result<> Input::Skip(size_t count) {
  while (count > 0) {
    if (piece.empty()) {
      TRY(Refill());
    }
    const size_t length = std::min(count, piece.size());
    piece.remove_prefix(length);
    count -= length;
  }
  return {};
}

Result<uint8_t> Input::Byte() {
  if (piece.empty()) {
    TRY(Refill());
  }
  const auto byte = static_cast<uint8_t>(piece.front());
  piece.remove_prefix(1);
  return byte;
}

Result<uint16_t> Input::Uint16() {
  return text::ReadLittleEndian<uint16_t>(TRY(Take(sizeof(uint16_t))));
}

Result<uint32_t> Input::Uint32() {
  return text::ReadLittleEndian<uint32_t>(TRY(Take(sizeof(uint32_t))));
}

Result<uint64_t> Input::Uint64() {
  return text::ReadLittleEndian<uint64_t>(TRY(Take(sizeof(uint64_t))));
}

Result<std::string> Input::BVarChar() {
  const size_t units = TRY(Byte());
  // The count is in units of two bytes: 3 means 6 bytes. It is a `size_t`, so doubling can't
  // overflow.
  return text::FromUTF16LE(TRY(Take(2 * units)));
}

Result<std::string> Input::UsVarChar() {
  const size_t units = TRY(Uint16());
  return text::FromUTF16LE(TRY(Take(2 * units)));
}

Result<std::string> Input::BVarByte() {
  const size_t length = TRY(Byte());
  return std::string(TRY(Take(length)));
}

Result<bool> Input::AtEnd() {
  if (piece.empty()) {
    piece = TRY(NextPiece());
  }
  return piece.empty();
}

}  // namespace lumeris::pellow
