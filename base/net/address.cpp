/*
 * Parses and prints host:port pairs, IP addresses and address ranges. All IP addresses are held in
 * 16 bytes, with IPv4 in the last four behind a fixed prefix, so that masks and comparisons need
 * no separate code for it. Prefix lengths are therefore counted over 128 bits inside and converted
 * only when they are read or printed. Text that can't be parsed gives an error or nothing, never a
 * partial result.
 */
#include "base/net/address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <charconv>

#include "base/net/shown_address.h"

namespace lumeris::net {
namespace {

constexpr int AddressBits = 128;
constexpr int V4PrefixBits = 96;
constexpr size_t V4Offset = V4PrefixBits / 8;

Error AddressError(std::string_view address, std::string_view reason) {
  if (address.empty()) {
    return errors::New(std::string(reason));
  }
  return errors::Format("address %s: %s", ShownAddress(address), reason);
}

// Takes digits only: a sign, a space, an empty text, a rest as in "80x" and numbers above 65535
// all give nothing.
std::optional<uint16_t> ParseDecimal(std::string_view text) {
  uint16_t number = 0;
  const char* end = text.data() + text.size();
  auto [stop, failure] = std::from_chars(text.data(), end, number);
  if (failure != std::errc{} || stop != end) {
    return std::nullopt;
  }
  return number;
}

IP KeepFirstBits(const IP& address, int count) {
  IP::Bytes bytes = address.AsBytes();
  for (uint8_t& byte : bytes) {
    // With a count of 100 the first twelve bytes keep all their bits, the next is masked with
    // 0xff00 >> 4, cut to 0xf0, and the rest become 0. The clamp keeps the shift within range once
    // the count is negative.
    byte &= static_cast<uint8_t>(0xff00 >> std::clamp(count, 0, 8));
    count -= 8;
  }
  return IP(bytes);
}

}  // namespace

Result<HostPort> SplitHostPort(std::string_view address) {
  constexpr std::string_view MissingPort = "missing port in address";
  constexpr std::string_view TooManyColons = "too many colons in address";

  // The last colon, since an IPv6 host in brackets has colons of its own.
  const size_t colon = address.rfind(':');
  if (colon == std::string_view::npos) {
    return AddressError(address, MissingPort);
  }
  std::string_view host = address.substr(0, colon);
  const std::string_view port = address.substr(colon + 1);
  if (address.starts_with('[')) {
    const size_t bracket = address.find(']');
    if (bracket == std::string_view::npos) {
      return AddressError(address, "missing ']' in address");
    }
    // In "[::1]" the last colon lies inside the brackets, so the port is missing. In "[::1]:80:90"
    // it lies too far behind them, so there are too many colons.
    if (bracket + 1 != colon) {
      return AddressError(address, address.substr(bracket + 1).starts_with(':') ? TooManyColons : MissingPort);
    }
    host = address.substr(1, bracket - 1);
  } else if (host.contains(':')) {
    return AddressError(address, TooManyColons);
  }
  // The outer brackets are already off the host here, so any that remain are out of place.
  if (host.contains('[') || port.contains('[')) {
    return AddressError(address, "unexpected '[' in address");
  }
  if (host.contains(']') || port.contains(']')) {
    return AddressError(address, "unexpected ']' in address");
  }
  return HostPort{std::string(host), std::string(port)};
}

// Puts brackets around a host with colons, so that `SplitHostPort` can take it apart again: "::1"
// and "80" give "[::1]:80".
std::string JoinHostPort(std::string_view host, std::string_view port) {
  std::string address = host.contains(':') ? "[" + std::string(host) + "]" : std::string(host);
  return address.append(":").append(port);
}

Result<uint16_t> ParsePort(std::string_view text) {
  // An empty port, as `SplitHostPort` returns it for "host:", counts as 0.
  const std::optional<uint16_t> port = ParseDecimal(text.empty() ? "0" : text);
  if (!port) {
    return AddressError(text, "invalid port");
  }
  return *port;
}

// Goes by the prefix alone, so an address written in IPv6 form with the same prefix counts as IPv4
// too.
bool IP::IsV4() const {
  return std::equal(bytes.begin(), bytes.begin() + V4Offset, V4(0, 0, 0, 0).bytes.begin());
}

bool IP::IsLoopback() const {
  return IsV4() ? bytes[V4Offset] == 127 : bytes == Bytes{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
}

bool IP::IsUnspecified() const {
  return *this == IP() || *this == V4(0, 0, 0, 0);
}

std::string IP::String() const {
  // Has room for the longest text of either family, so `inet_ntop` doesn't return null for lack of
  // space.
  std::array<char, INET6_ADDRSTRLEN> text{};
  return IsV4() ? inet_ntop(AF_INET, &bytes[V4Offset], text.data(), text.size())
                : inet_ntop(AF_INET6, bytes.data(), text.data(), text.size());
}

std::optional<IP> ParseIP(std::string_view text) {
  if (text.size() >= INET6_ADDRSTRLEN || text.contains('\0')) {
    return std::nullopt;
  }
  const std::string terminated(text);
  // Starts with the IPv4 prefix, as an IPv4 text fills only the last four bytes. An IPv6 text
  // overwrites all 16.
  IP::Bytes bytes = IP::V4(0, 0, 0, 0).AsBytes();
  const int parsed = text.contains(':') ? inet_pton(AF_INET6, terminated.c_str(), bytes.data())
                                        : inet_pton(AF_INET, terminated.c_str(), &bytes[V4Offset]);
  if (parsed != 1) {
    return std::nullopt;
  }
  return IP(bytes);
}

IPNet::IPNet(const IP& address, int prefixBits) : first(KeepFirstBits(address, prefixBits)), prefixBits(prefixBits) {}

bool IPNet::Contains(const IP& address) const {
  // The family is compared too, because with a prefix of 0 bits the masked addresses are equal for
  // both families.
  return address.IsV4() == first.IsV4() && KeepFirstBits(address, prefixBits) == first;
}

std::string IPNet::String() const {
  return first.String() + "/" + std::to_string(first.IsV4() ? prefixBits - V4PrefixBits : prefixBits);
}

Result<IPNet> ParseCIDR(std::string_view text) {
  if (const size_t slash = text.find('/'); slash != std::string_view::npos) {
    const std::optional<IP> address = ParseIP(text.substr(0, slash));
    const std::optional<uint16_t> length = ParseDecimal(text.substr(slash + 1));
    const int impliedBits = text.contains(':') ? 0 : V4PrefixBits;
    if (address && length && impliedBits + *length <= AddressBits) {
      return IPNet(*address, impliedBits + *length);
    }
  }
  return errors::Format("invalid CIDR address: %s", text);
}

std::string Address::String() const {
  if (Host) {
    return JoinHostPort(Host->String(), std::to_string(Port));
  }
  return Path.empty() ? "@" : Path;
}

}  // namespace lumeris::net
