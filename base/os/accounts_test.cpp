/*
 * Relies on the fixed numbers that Debian gives to "daemon" and "adm", and checks that an unknown
 * user is reported before an unknown group.
 */
#include "base/os/accounts.h"

#include "base/testkit/expect.h"

namespace lumeris::os {
namespace {

TEST(Accounts, AreFoundByName) {
  const Owner owner = MUST(LookupOwner("daemon", "adm"));
  EXPECT_EQ(owner.User, 1U);
  EXPECT_EQ(owner.Group, 4U);
  EXPECT_FAILS(LookupOwner("nobody-here", "no-group"), "unknown user nobody-here");
  EXPECT_FAILS(LookupOwner("daemon", "no-group"), "unknown group no-group");
}

}  // namespace
}  // namespace lumeris::os
