/*
 * Converts bytes to and from Base64 and hexadecimal text. Both Base64 directions push bits through
 * `pending`, where `pendingBits` counts the low bits not yet put out: the encoder takes 8 and
 * gives 6 at a time, the decoder the reverse. An Alphabet serves both directions, with its digits
 * for encoding and its table for decoding. The decoders check while they read and return an error
 * instead of partial bytes.
 */
#include "base/crypto/encoding.h"

#include <array>
#include <cstdint>

#include "base/text/ascii.h"

namespace lumeris::crypto {
namespace {

constexpr unsigned BitsPerDigit = 6;
constexpr unsigned BitsPerByte = 8;
constexpr size_t DigitsPerGroup = 4;

// Values is the inverse of Digits, with -1 for a byte that is no digit. In the standard alphabet
// "A" gives 0 and "/" gives 63; in the URL one "/" gives -1.
struct Alphabet {
  constexpr explicit Alphabet(std::string_view digits) : Digits(digits) {
    Values.fill(-1);
    for (size_t i = 0; i < digits.size(); ++i) {
      // Without the cast to unsigned char, a negative char would index outside the table.
      Values[static_cast<unsigned char>(digits[i])] = static_cast<int8_t>(i);
    }
  }

  std::string_view Digits;
  std::array<int8_t, 256> Values{};
};

constexpr Alphabet StandardAlphabet("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/");
constexpr Alphabet UrlAlphabet("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_");

const Alphabet& AlphabetOf(Base64 variant) {
  return variant == Base64::Url || variant == Base64::UrlUnpadded ? UrlAlphabet : StandardAlphabet;
}

bool IsPadded(Base64 variant) {
  return variant == Base64::Standard || variant == Base64::Url;
}

// The outer remainder turns 4 into 0 for whole groups: 2 digits need 2 signs, 3 need 1 and 4 need
// none.
size_t PaddingAfter(size_t digits) {
  return (DigitsPerGroup - digits % DigitsPerGroup) % DigitsPerGroup;
}

Error IllegalBase64(size_t offset) {
  return errors::Format("illegal base64 data at input byte %d", offset);
}

}  // namespace

std::string Base64Encode(std::string_view bytes, Base64 variant) {
  const std::string_view digits = AlphabetOf(variant).Digits;
  std::string encoded;
  // Rounds up to whole groups: 5 bytes need (5 + 2) / 3 * 4 = 8 digits.
  encoded.reserve((bytes.size() + 2) / 3 * DigitsPerGroup);
  uint32_t pending = 0;
  unsigned pendingBits = 0;
  for (const char byte : bytes) {
    // Older bits may fall off the top of `pending`, since at most 4 are left over from the byte
    // before and so at most 12 ever count.
    pending = pending << BitsPerByte | static_cast<unsigned char>(byte);
    pendingBits += BitsPerByte;
    while (pendingBits >= BitsPerDigit) {
      pendingBits -= BitsPerDigit;
      encoded += digits[pending >> pendingBits & 0x3FU];
    }
  }
  // The last bits are filled up with zeros on the right. "f" is 01100110: 011001 gives "Z", and
  // the remaining 10 becomes 100000, "g".
  if (pendingBits > 0) {
    encoded += digits[pending << (BitsPerDigit - pendingBits) & 0x3FU];
  }
  if (IsPadded(variant)) {
    encoded.append(PaddingAfter(encoded.size()), '=');
  }
  return encoded;
}

Result<std::string> Base64Decode(std::string_view encoded, Base64 variant) {
  const Alphabet& alphabet = AlphabetOf(variant);
  std::string bytes;
  // The 2 makes room for an unpadded last group: 3 digits give 3 / 4 * 3 = 0 here but decode to 2
  // bytes.
  bytes.reserve(encoded.size() / DigitsPerGroup * 3 + 2);
  uint32_t pending = 0;
  unsigned pendingBits = 0;
  size_t digits = 0;
  size_t padding = 0;
  for (size_t i = 0; i < encoded.size(); ++i) {
    const int value = alphabet.Values[static_cast<unsigned char>(encoded[i])];
    // A digit after padding fails this test and the next, and so ends up as an error in the last
    // branch.
    if (value >= 0 && padding == 0) {
      ++digits;
      pending = pending << BitsPerDigit | static_cast<uint32_t>(value);
      pendingBits += BitsPerDigit;
      if (pendingBits >= BitsPerByte) {
        pendingBits -= BitsPerByte;
        bytes += static_cast<char>(pending >> pendingBits);
      }
    } else if (encoded[i] == '=' && IsPadded(variant) && padding < PaddingAfter(digits)) {
      // Padding is accepted only up to what the digits so far call for, so a surplus sign is
      // reported at its own offset.
      ++padding;
    } else if (encoded[i] != '\r' && encoded[i] != '\n') {
      return IllegalBase64(i);
    }
  }
  // A lone digit holds less than a byte.
  if (digits % DigitsPerGroup == 1 || (IsPadded(variant) && padding != PaddingAfter(digits))) {
    // Without line breaks this is the start of the unfinished group: five digits unpadded give 5 -
    // 0 - 1 = 4. Digits and padding are part of the input, so the subtraction cannot wrap round.
    return IllegalBase64(encoded.size() - padding - digits % DigitsPerGroup);
  }
  return bytes;
}

std::string HexEncode(std::string_view bytes) {
  std::string encoded(2 * bytes.size(), '\0');
  char* next = encoded.data();
  for (const char byte : bytes) {
    const auto value = static_cast<unsigned char>(byte);
    *next++ = text::LowerHexDigit(value >> 4U);
    *next++ = text::LowerHexDigit(value);
  }
  return encoded;
}

Result<std::string> HexDecode(std::string_view encoded) {
  // An even length is what lets the loop read `i + 1` without a check.
  if (encoded.size() % 2 != 0) {
    return errors::New("odd length hex string");
  }
  std::string bytes;
  bytes.reserve(encoded.size() / 2);
  for (size_t i = 0; i < encoded.size(); i += 2) {
    const int high = text::HexDigitValue(encoded[i]);
    const int low = text::HexDigitValue(encoded[i + 1]);
    if (high < 0 || low < 0) {
      // When both digits of a pair are wrong, the first is reported.
      return errors::Format("illegal hex data at input byte %d", high < 0 ? i : i + 1);
    }
    bytes += static_cast<char>(high * 16 + low);
  }
  return bytes;
}

}  // namespace lumeris::crypto
