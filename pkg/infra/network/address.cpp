/*
 * Strips an optional port and optional brackets from the input, then leaves the judgement of the
 * rest to the IP parser.
 */
#include "pkg/infra/network/address.h"

#include <algorithm>

#include "base/text/strings.h"

namespace lumeris::network {
namespace {

bool IsPort(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, text::IsAsciiDigit);
}

std::string_view WithoutPortAndBrackets(std::string_view input) {
  // "[::1]:443" splits into "[::1]" and "443", a port. "fe80::1" splits into "fe80:" and "1",
  // where the colon left in front rules a port out.
  const text::Halves halves = text::CutLast(input, ":");
  // The last group of an IPv6 address without brackets is no port.
  const bool hasPort = IsPort(halves.After) && (halves.Before.ends_with(']') || !halves.Before.contains(':'));
  const std::string_view host = hasPort ? halves.Before : input;
  return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

}  // namespace

Result<net::IP> GetIPFromAddress(std::string_view input) {
  if (const auto address = net::ParseIP(WithoutPortAndBrackets(input))) {
    return *address;
  }
  return errors::Format("not a valid IP address or IP address/port pair: %q", input);
}

}  // namespace lumeris::network
