#include "pkg/infra/network/address.h"

#include "base/regex/regex.h"

namespace lumeris::network {
namespace {

std::string_view WithoutPortAndBrackets(std::string_view input) {
  static const auto pattern = regex::Regex::MustCompile(R"(^(?:(\d+\.\d+\.\d+\.\d+):\d+|\[(.+)\](?::\d+)?)$)");
  const auto match = pattern.Find(input);
  if (!match) {
    return input;
  }
  return (*match)[match->Has(1) ? 1 : 2];
}

}  // namespace

Result<net::IP> GetIPFromAddress(std::string_view input) {
  if (const auto address = net::ParseIP(WithoutPortAndBrackets(input))) {
    return *address;
  }
  return errors::Format("not a valid IP address or IP address/port pair: %q", input);
}

}  // namespace lumeris::network
