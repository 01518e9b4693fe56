#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::pellow {

/// The bytes of an answer, in order and with checked bounds. They arrive in pieces, such as packets, and a value may
/// lie across several. Numbers are little-endian.
class Input {
 public:
  Input() = default;
  /// An input of these bytes alone, such as a token whose length is known. The bytes must outlive the input.
  explicit Input(std::string_view bytes) : piece(bytes) {}
  Input(const Input&) = delete;
  Input& operator=(const Input&) = delete;
  virtual ~Input() = default;

  /// The next `count` bytes, valid until the next call. For lengths that a server chose up to 4 GiB use `Append`.
  Result<std::string_view> Take(size_t count) {
    if (count <= piece.size()) {
      const std::string_view taken = piece.substr(0, count);
      piece.remove_prefix(count);
      return taken;
    }
    return TakeAcross(count);
  }

  /// Adds the next `count` bytes to `out`, which grows as they arrive.
  Result<> Append(size_t count, std::string& out);
  Result<> Skip(size_t count);

  Result<uint8_t> Byte();
  Result<uint16_t> Uint16();
  Result<uint32_t> Uint32();
  Result<uint64_t> Uint64();

  /// B_VARCHAR: a byte with the count of UTF-16 units, then the text.
  Result<std::string> BVarChar();
  /// US_VARCHAR: two bytes with the count of UTF-16 units, then the text.
  Result<std::string> UsVarChar();
  /// B_VARBYTE: a byte with the length, then the bytes.
  Result<std::string> BVarByte();

  /// Whether everything has been read. May wait for the next piece.
  Result<bool> AtEnd();

  /// A buffer for readers that put a long value together, kept so that its memory is reused.
  std::string Scratch;

 protected:
  /// The next piece, valid until the call after it; empty at the end. Empty pieces in the middle are left out.
  virtual Result<std::string_view> NextPiece() { return std::string_view(); }

 private:
  Result<std::string_view> TakeAcross(size_t count);
  /// Fails with `io::ErrUnexpectedEOF` at the end.
  Result<> Refill();

  std::string_view piece;
  std::string joined;
};

}  // namespace lumeris::pellow
