#include "base/url/escape.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>

#include "base/text/ascii.h"

namespace lumeris::url {
namespace {

constexpr uint8_t Bit(Component component) {
  return static_cast<uint8_t>(1U << static_cast<unsigned>(component));
}

/// For each byte, the set of components in which it stands for itself.
constexpr std::array<uint8_t, 256> PlainIn = [] {
  std::array<uint8_t, 256> table{};
  const auto allow = [&table](std::string_view bytes, unsigned components) {
    for (const char byte : bytes) {
      table[static_cast<uint8_t>(byte)] |= static_cast<uint8_t>(components);
    }
  };
  allow("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.~", 0xff);
  allow("$&+,/:;=@", Bit(Component::Path));
  allow("$&+:=@", Bit(Component::PathSegment));
  allow("!$&'()*+,;=:[]<>\"", Bit(Component::Host) | Bit(Component::Zone));
  allow("$&+,;=", Bit(Component::UserInfo));
  allow("$&+,/:;=?@!()*", Bit(Component::Fragment));
  return table;
}();

/// The byte that an escape such as "%2F" stands for, if the component may hold it.
std::optional<char> DecodeEscape(std::string_view escape, Component component) {
  if (escape.size() < 3 || !text::IsHexDigit(escape[1]) || !text::IsHexDigit(escape[2])) {
    return std::nullopt;
  }
  const auto byte = static_cast<char>(text::HexDigitValue(escape[1]) * 16 + text::HexDigitValue(escape[2]));

  // An escape must not smuggle a delimiter into a host. "%25" opens the zone of an IPv6 address.
  if (component == Component::Host && text::IsAscii(byte) && byte != '%') {
    return std::nullopt;
  }
  if (component == Component::Zone && byte != '%' && byte != ' ' && NeedsEscape(byte, Component::Host)) {
    return std::nullopt;
  }
  return byte;
}

}  // namespace

bool NeedsEscape(char byte, Component component) {
  return (PlainIn[static_cast<uint8_t>(byte)] & Bit(component)) == 0;
}

std::string Escape(std::string_view plain, Component component) {
  if (std::ranges::none_of(plain, [&](char byte) { return NeedsEscape(byte, component); })) {
    return std::string(plain);
  }
  std::string escaped;
  escaped.reserve(plain.size());
  for (const char byte : plain) {
    if (!NeedsEscape(byte, component)) {
      escaped += byte;
    } else if (byte == ' ' && component == Component::Query) {
      escaped += '+';
    } else {
      escaped += '%';
      escaped += text::UpperHexDigit(static_cast<uint8_t>(byte) >> 4U);
      escaped += text::UpperHexDigit(static_cast<uint8_t>(byte));
    }
  }
  return escaped;
}

Result<std::string> Unescape(std::string_view escaped, Component component) {
  const bool inHost = component == Component::Host || component == Component::Zone;
  if (!inHost && escaped.find_first_of("%+") == std::string_view::npos) {
    return std::string(escaped);
  }
  std::string plain;
  plain.reserve(escaped.size());
  for (size_t i = 0; i < escaped.size(); ++i) {
    const char byte = escaped[i];
    if (byte == '%') {
      const std::string_view escape = escaped.substr(i, 3);
      const auto decoded = DecodeEscape(escape, component);
      if (!decoded) {
        return errors::Format("invalid URL escape %q", escape);
      }
      plain += *decoded;
      i += 2;
    } else if (inHost && text::IsAscii(byte) && NeedsEscape(byte, component)) {
      return errors::Format("invalid character %q in host name", escaped.substr(i, 1));
    } else {
      plain += byte == '+' && component == Component::Query ? ' ' : byte;
    }
  }
  return plain;
}

}  // namespace lumeris::url
