/*
 * Converts between UTF-8 and little-endian UTF-16 by way of single code points, splitting and
 * joining surrogate pairs by arithmetic. Reading takes runs of ASCII four units at a time and
 * falls back to one unit, or one pair, otherwise.
 */
#include "base/text/utf16.h"

#include "base/text/byte_order.h"
#include "base/text/utf8.h"

namespace lumeris::text {
namespace {

constexpr char32_t LeadingSurrogate = 0xD800;
constexpr char32_t TrailingSurrogate = 0xDC00;
constexpr char32_t FirstPair = 0x10000;

}  // namespace

std::string ToUTF16LE(std::string_view text) {
  std::string out;
  // Enough for any input: no UTF-8 byte yields more than one unit of two bytes.
  out.reserve(2 * text.size());
  for (char32_t rune : Runes(text)) {
    if (rune >= FirstPair) {
      // For U+10FFFF this is 0xFFFFF, whose upper and lower ten bits give the units 0xDBFF and
      // 0xDFFF.
      const char32_t beyond = rune - FirstPair;
      AppendLittleEndian(out, static_cast<uint16_t>(LeadingSurrogate + (beyond >> 10U)));
      rune = TrailingSurrogate + (beyond & 0x3FFU);
    }
    AppendLittleEndian(out, static_cast<uint16_t>(rune));
  }
  return out;
}

std::string FromUTF16LE(std::string_view bytes) {
  std::string out;
  AppendFromUTF16LE(bytes, out);
  return out;
}

void AppendFromUTF16LE(std::string_view bytes, std::string& out) {
  out.reserve(out.size() + bytes.size() / 2);
  while (bytes.size() >= 2) {
    // Four ASCII characters at once.
    constexpr uint64_t BeyondASCII = 0xFF80FF80FF80FF80;
    if (bytes.size() >= 8 && (ReadLittleEndian<uint64_t>(bytes) & BeyondASCII) == 0) {
      const char four[] = {bytes[0], bytes[2], bytes[4], bytes[6]};
      out.append(four, sizeof four);
      bytes.remove_prefix(8);
      continue;
    }
    char32_t rune = ReadLittleEndian<uint16_t>(bytes);
    bytes.remove_prefix(2);
    if (rune < 0x80) {
      out += static_cast<char>(rune);
      continue;
    }
    if (rune >= LeadingSurrogate && rune < TrailingSurrogate && bytes.size() >= 2) {
      const char32_t trailing = ReadLittleEndian<uint16_t>(bytes);
      // A unit that does not complete the pair stays in `bytes` and is read next, as it may begin
      // a pair itself.
      if (IsSurrogate(trailing) && trailing >= TrailingSurrogate) {
        rune = FirstPair + ((rune - LeadingSurrogate) << 10U) + (trailing - TrailingSurrogate);
        bytes.remove_prefix(2);
      }
    }
    AppendRune(out, rune);
  }
}

}  // namespace lumeris::text
