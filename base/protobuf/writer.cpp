/*
 * Encodes fields by appending to one string, each as a key followed by its value. The typed
 * methods narrow down to Uint, Fixed64 and Bytes, which decide whether a zero is left out. Nested
 * messages go into the same string, and their length is put in front once it is known.
 */
#include "base/protobuf/writer.h"

#include <bit>

#include "base/text/byte_order.h"
#include "base/text/utf8.h"

namespace lumeris::protobuf {

void AppendVarint(std::string& out, uint64_t value) {
  constexpr uint64_t MoreFollows = 0x80;
  for (; value >= MoreFollows; value >>= 7) {
    // The cast keeps the low eight bits: 300 gives 0xac here, and then 2 as the last byte.
    out += static_cast<char>(value | MoreFollows);
  }
  out += static_cast<char>(value);
}

void Writer::Int(uint32_t field, int64_t value, IfZero ifZero) {
  Uint(field, static_cast<uint64_t>(value), ifZero);
}

void Writer::Uint(uint32_t field, uint64_t value, IfZero ifZero) {
  if (value != 0 || ifZero == IfZero::Write) {
    Key(field, WireType::Varint);
    AppendVarint(out, value);
  }
}

void Writer::Bool(uint32_t field, bool value, IfZero ifZero) {
  Uint(field, value ? 1 : 0, ifZero);
}

void Writer::Fixed64(uint32_t field, uint64_t value, IfZero ifZero) {
  if (value != 0 || ifZero == IfZero::Write) {
    Key(field, WireType::Fixed64);
    text::AppendLittleEndian(out, value);
  }
}

void Writer::Double(uint32_t field, double value, IfZero ifZero) {
  // The bits are what is tested for zero, so -0.0 is written.
  Fixed64(field, std::bit_cast<uint64_t>(value), ifZero);
}

void Writer::Bytes(uint32_t field, std::string_view value, IfZero ifZero) {
  if (!value.empty() || ifZero == IfZero::Write) {
    Key(field, WireType::Delimited);
    AppendVarint(out, value.size());
    out += value;
  }
}

void Writer::String(uint32_t field, std::string_view value, IfZero ifZero) {
  if (text::IsValidUtf8(value)) {
    Bytes(field, value, ifZero);
  } else {
    Bytes(field, text::ToValidUtf8(value), ifZero);
  }
}

void Writer::Key(uint32_t field, WireType type) {
  AppendVarint(out, uint64_t{field} << 3 | static_cast<uint64_t>(type));
}

void Writer::InsertLength(size_t start) {
  std::string length;
  AppendVarint(length, out.size() - start);
  // This shifts only bytes from `start` on, so the starts of enclosing messages stay valid.
  out.insert(start, length);
}

}  // namespace lumeris::protobuf
