#pragma once

/// Classes and case of single bytes. Nothing here depends on a locale; bytes above 0x7F belong to no class.
namespace lumeris::text {

constexpr bool IsAscii(char byte) {
  return static_cast<unsigned char>(byte) < 0x80;
}
constexpr bool IsAsciiDigit(char byte) {
  return byte >= '0' && byte <= '9';
}
constexpr bool IsAsciiLower(char byte) {
  return byte >= 'a' && byte <= 'z';
}
constexpr bool IsAsciiUpper(char byte) {
  return byte >= 'A' && byte <= 'Z';
}
constexpr bool IsAsciiLetter(char byte) {
  return IsAsciiLower(byte) || IsAsciiUpper(byte);
}
constexpr bool IsAsciiAlphanumeric(char byte) {
  return IsAsciiLetter(byte) || IsAsciiDigit(byte);
}

/// Space, tab, line feed, vertical tab, form feed and carriage return.
constexpr bool IsAsciiSpace(char byte) {
  return byte == ' ' || (byte >= '\t' && byte <= '\r');
}

constexpr char AsciiLower(char byte) {
  return IsAsciiUpper(byte) ? static_cast<char>(byte + ('a' - 'A')) : byte;
}
constexpr char AsciiUpper(char byte) {
  return IsAsciiLower(byte) ? static_cast<char>(byte - ('a' - 'A')) : byte;
}

/// The value of a hexadecimal digit of either case; -1 for any other byte.
constexpr int HexDigitValue(char byte) {
  if (IsAsciiDigit(byte)) {
    return byte - '0';
  }
  const char lower = AsciiLower(byte);
  return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

constexpr bool IsHexDigit(char byte) {
  return HexDigitValue(byte) >= 0;
}

/// The hexadecimal digit of the lowest four bits.
constexpr char LowerHexDigit(unsigned value) {
  return "0123456789abcdef"[value & 0xFU];
}
constexpr char UpperHexDigit(unsigned value) {
  return "0123456789ABCDEF"[value & 0xFU];
}

}  // namespace lumeris::text
