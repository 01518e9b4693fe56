/*
 * Checks which forms of address are accepted, and that a refusal quotes the input as it was given.
 */
#include "pkg/infra/network/address.h"

#include "base/testkit/expect.h"

namespace lumeris::network {
namespace {

TEST(GetIPFromAddress, DropsPortAndBrackets) {
  // "fe80::1:443" keeps its 443: without brackets that is the last group of the address, not a
  // port.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"10.0.0.1", "10.0.0.1"},     {"10.0.0.1:8080", "10.0.0.1"},  {"fe80::1", "fe80::1"},        {"[::1]", "::1"},
      {"[fe80::1]:443", "fe80::1"}, {"fe80::1:443", "fe80::1:443"}, {"[10.0.0.1]:80", "10.0.0.1"},
  };
  for (const auto& [input, address] : cases) {
    EXPECT_EQ(MUST(GetIPFromAddress(input)).String(), address);
  }
  for (const std::string bad : {"", "example.org:80", "10.0.0.256:80", "10.0.0.1:", "[::1]:http", "[host]", "[",
                                "[]:80", "[::1", "::1]:80", "[::1]:", "80"}) {
    EXPECT_FAILS(GetIPFromAddress(bad), "not a valid IP address or IP address/port pair: \"" + bad + "\"");
  }
}

}  // namespace
}  // namespace lumeris::network
