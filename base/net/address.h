#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/errors/result.h"

/// Addresses as values and as texts. Nothing here touches the network.
namespace lumeris::net {

struct HostPort {
  std::string Host;
  std::string Port;

  bool operator==(const HostPort&) const = default;
};

/// Splits "host:port", "[host]:port" or "[host%zone]:port" at the last colon and removes the brackets. Either part
/// may be empty and neither is checked. Fails with texts such as "address db: missing port in address".
Result<HostPort> SplitHostPort(std::string_view address);

/// "host:port", with the host in brackets when it holds a colon.
std::string JoinHostPort(std::string_view host, std::string_view port);

/// Reads a decimal port number, 0 to 65535. The empty text is port 0.
Result<uint16_t> ParsePort(std::string_view text);

/// An IPv4 or IPv6 address. An IPv4 address and its IPv4-mapped IPv6 form are the same value. The default is "::".
class IP {
 public:
  using Bytes = std::array<uint8_t, 16>;

  constexpr IP() = default;
  constexpr explicit IP(const Bytes& bytes) : bytes(bytes) {}
  static constexpr IP V4(uint8_t first, uint8_t second, uint8_t third, uint8_t fourth) {
    return IP({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff, first, second, third, fourth});
  }

  bool IsV4() const;
  bool IsLoopback() const;
  /// True for "0.0.0.0" and "::".
  bool IsUnspecified() const;

  /// In network order; an IPv4 address is in the last four.
  const Bytes& AsBytes() const { return bytes; }
  /// Dotted decimal for IPv4, the form of RFC 5952 for IPv6.
  std::string String() const;

  bool operator==(const IP&) const = default;

 private:
  Bytes bytes{};
};

/// Reads "192.0.2.1" (no leading zeros) or an IPv6 address without brackets and zone.
std::optional<IP> ParseIP(std::string_view text);

/// A network: all addresses of one family that share their first bits.
class IPNet {
 public:
  bool Contains(const IP& address) const;
  /// "192.0.2.0/24", with the host bits cleared.
  std::string String() const;

  bool operator==(const IPNet&) const = default;

 private:
  friend Result<IPNet> ParseCIDR(std::string_view text);
  IPNet(const IP& address, int prefixBits);

  IP first;
  int prefixBits;  ///< Counted over all 128 bits, for IPv4 too.
};

/// Reads "192.0.2.7/24" or "2001:db8::/32". Fails with "invalid CIDR address: TEXT".
Result<IPNet> ParseCIDR(std::string_view text);

/// One end of a connection: an IP address with a port, or the path of a Unix socket.
struct Address {
  std::optional<IP> Host{};  ///< Absent for a Unix socket.
  uint16_t Port = 0;
  std::string Path{};

  /// "192.0.2.1:80", "[::1]:80" or the path; "@" for a Unix socket without a name.
  std::string String() const;
};

}  // namespace lumeris::net
