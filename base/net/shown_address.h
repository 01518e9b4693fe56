#pragma once

#include <string_view>

namespace lumeris::net {

/// An address of host and port, or what somebody has given for one, as logs and errors may show it: without what stands
/// before its last "@". No such address has one, but a URL may have a password there.
constexpr std::string_view ShownAddress(std::string_view address) {
  return address.substr(address.rfind('@') + 1);
}

}  // namespace lumeris::net
