/*
 * Tests the parsing of instance lists on hand-made datagrams, and dialing against a listener and
 * closed ports on the local machine.
 */
#include "pellow/dial.h"

#include "base/net/dial.h"
#include "base/net/errors.h"
#include "base/net/listener.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::pellow {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

const Context Forever;

TEST(Instances, OfABrowsersAnswer) {
  const std::string two =
      "\x05\xFF\xFF"
      "ServerName;DB;InstanceName;First;IsClustered;No;tcp;1433;np;\\\\DB\\pipe\\sql\\query;;"
      "InstanceName;sécond;tcp;1434";
  EXPECT_EQ(ParseInstances(two).size(), 1U);  // The second was cut off.
  // The added ";;" closes the record that was cut off above. After "tcp;9" the first empty field
  // stores "SECOND" and the next one ends the list, so the last instance isn't counted and three
  // remain.
  const Instances instances = ParseInstances(two + ";;InstanceName;second;tcp;9;;;;InstanceName;after the end;;");
  ASSERT_EQ(instances.size(), 3U);
  EXPECT_EQ(instances.at("FIRST").at("tcp"), "1433");
  // The key shows that upper case is made by Unicode rules and not just for ASCII letters.
  EXPECT_EQ(instances.at("SÉCOND").at("tcp"), "1434");

  EXPECT_TRUE(ParseInstances("\x04\xFF\xFF"
                             "InstanceName;a;;")
                  .empty());
  EXPECT_TRUE(ParseInstances("\x05\xFF\xFF").empty());
}

TEST(Dialing, TheFirstToAnswerWins) {
  // Port 0 lets the system choose a free one, which is read back from `Addr()`.
  const auto listener = MUST(net::Listen(Forever, net::Network::TCP, "127.0.0.1:0"));
  const std::string closed = text::Format("127.0.0.1:%d", testkit::FreePort());
  // Nobody answers from a network that is reserved for documentation.
  const auto conn =
      MUST(DialFirst(Forever, NetDialer(30s), {closed, "192.0.2.1:1433", listener->Addr().String(), closed}));
  // Only the listener has this port, so the refusals before and after it in the list didn't decide
  // the race.
  EXPECT_EQ(conn->RemoteAddr().Port, listener->Addr().Port);

  EXPECT_FAILS(DialFirst(Forever, NetDialer(30s), {closed, closed}), HasSubstr("connection refused"));
}

TEST(Dialing, SaysWhichServerFailed) {
  ConnectParams params;
  params.Host = "127.0.0.1";
  params.Port = static_cast<uint16_t>(testkit::FreePort());
  EXPECT_FAILS(DialConnection(Forever, NetDialer(0s), params),
               StartsWith(text::Format("Unable to open tcp connection with host '127.0.0.1:%d': ", params.Port)));
  // The host is looked up before anything is dialed, so this error starts with the lookup's own
  // text.
  params.Host = "no-such-host.invalid";
  EXPECT_FAILS(DialConnection(Forever, NetDialer(0s), params), StartsWith("lookup no-such-host.invalid"));
}

}  // namespace
}  // namespace lumeris::pellow
