/*
 * Checks by tables of examples how addresses are split, parsed, written and matched against
 * networks, with no socket involved. Accepted texts are compared by value or by their written
 * form, rejected ones mostly by the exact error text, so changing the wording of an error breaks
 * these tests.
 */
#include "base/net/address.h"

#include <gtest/gtest.h>

namespace lumeris::net {
namespace {

TEST(Address, SplitsHostAndPort) {
  // The second text is either host and port with "|" between them, as a colon would blur "::1" and
  // "3000", or the whole error. The last two cases expect the part up to the last "@" to be
  // missing from the error.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"db:5432", "db|5432"},
      {":80", "|80"},
      {"db:", "db|"},
      {"[::1]:3000", "::1|3000"},
      {"[fe80::1%eth0]:1;x", "fe80::1%eth0|1;x"},
      {"", "missing port in address"},
      {"db", "address db: missing port in address"},
      {"[::1]", "address [::1]: missing port in address"},
      {"[::1]x:80", "address [::1]x:80: missing port in address"},
      {"::1:80", "address ::1:80: too many colons in address"},
      {"[::1]:80:90", "address [::1]:80:90: too many colons in address"},
      {"[::1:80", "address [::1:80: missing ']' in address"},
      {"a[b:80", "address a[b:80: unexpected '[' in address"},
      {"a]b:80", "address a]b:80: unexpected ']' in address"},
      {"ann:p@ss@db:80", "address db:80: too many colons in address"},
      {"secret@db", "address db: missing port in address"},
  };
  for (const auto& [address, expected] : cases) {
    const auto parts = SplitHostPort(address);
    EXPECT_EQ(parts ? parts->Host + "|" + parts->Port : parts.Err().Text(), expected);
    // Holds because these cases use brackets just where the host has a colon; "[db]:80" would come
    // back as "db:80".
    if (parts) {
      EXPECT_EQ(JoinHostPort(parts->Host, parts->Port), address);
    }
  }
}

TEST(Address, ReadsAndWritesIPs) {
  using namespace std::string_view_literals;
  EXPECT_EQ(ParseIP("192.0.2.7").value().String(), "192.0.2.7");
  EXPECT_EQ(ParseIP("2001:DB8:0:0:0:0:0:1").value().String(), "2001:db8::1");
  EXPECT_EQ(ParseIP("::ffff:192.0.2.7"), IP::V4(192, 0, 2, 7));
  EXPECT_TRUE(ParseIP("127.8.0.1").value().IsLoopback());
  EXPECT_TRUE(ParseIP("::1").value().IsLoopback());
  EXPECT_FALSE(ParseIP("::7f00:1").value().IsLoopback());
  for (std::string_view bad : {""sv, "1.2.3"sv, "1.2.3.256"sv, "01.2.3.4"sv, "[::1]"sv, "::1%lo"sv, "1.2.3.4\0x"sv}) {
    EXPECT_FALSE(ParseIP(bad)) << bad;
  }
}

TEST(Address, NetworksContainTheirAddressesOnly) {
  const struct {
    std::string_view network;
    std::string_view address;
    bool contained;
  } cases[] = {
      {"10.1.2.3/12", "10.15.255.255", true},
      {"10.1.2.3/12", "10.16.0.0", false},
      {"10.0.0.1/32", "::ffff:10.0.0.1", true},
      {"0.0.0.0/0", "8.8.8.8", true},
      {"0.0.0.0/0", "::1", false},
      {"::/0", "8.8.8.8", false},
      {"2001:db8::1/32", "2001:db8:5::9", true},
      {"2001:db8::1/32", "2001:db9::1", false},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(MUST(ParseCIDR(test.network)).Contains(ParseIP(test.address).value()), test.contained)
        << test.network << " " << test.address;
  }
  EXPECT_EQ(MUST(ParseCIDR("10.1.2.3/12")).String(), "10.0.0.0/12");
  for (const std::string bad : {"10.0.0.1", "10.0.0.1/", "10.0.0.1/33", "10.0.0.1/-1", "::1/129", "host/8"}) {
    EXPECT_EQ(ParseCIDR(bad).Err().Text(), "invalid CIDR address: " + bad);
  }
}

}  // namespace
}  // namespace lumeris::net
