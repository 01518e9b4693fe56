/*
 * Checks how addresses are classified, which one is advertised and how peers are resolved. Lambdas
 * answer the lookups instead of a name server. In the last test the lookup itself moves a manual
 * clock forward, so the retries don't wait in real time.
 */
#include "alertmanager/cluster/addresses.h"

#include <deque>

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::alertmanager::cluster {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(Addresses, AreToldApartByWhoReachesThem) {
  const struct {
    std::string Address;
    bool IsAny, IsUnroutable, IsNonlocal;
  } cases[] = {{"0.0.0.0:9094", true, true, true},      {":9094", true, false, true},
               {"[::]:9094", true, true, true},         {"127.0.0.1:9094", false, true, false},
               {"LocalHost:9094", false, true, false},  {"10.0.0.2:9094", false, false, true},
               {"db.example:9094", false, false, true}, {"::1", false, true, false}};
  for (const auto& [address, isAny, isUnroutable, isNonlocal] : cases) {
    EXPECT_EQ(IsAny(address), isAny) << address;
    EXPECT_EQ(IsUnroutable(address), isUnroutable) << address;
    // The loopback address in front is local, so the result depends on the second one and shows
    // that a single nonlocal address is enough.
    EXPECT_EQ(HasNonlocal({"127.0.0.1:1", address}), isNonlocal) << address;
  }
  EXPECT_FALSE(HasNonlocal({}));
}

TEST(Addresses, TheAdvertisedOneIsGivenOrFollowsFromTheListener) {
  // An advertised host is used even though the listener is bound to all addresses. An IPv4 address
  // in its IPv6 form is written as plain IPv4.
  EXPECT_EQ(MUST(CalculateAdvertiseAddress("0.0.0.0", "::ffff:10.0.0.1", false)).String(), "10.0.0.1");
  EXPECT_EQ(MUST(CalculateAdvertiseAddress("10.0.0.7", "", false)).String(), "10.0.0.7");
  // Names aren't looked up here, and the error tells which of the two hosts was at fault.
  EXPECT_FAILS(CalculateAdvertiseAddress("0.0.0.0", "me.example", false),
               "failed to parse advertise addr 'me.example'");
  EXPECT_FAILS(CalculateAdvertiseAddress("me.example", "", false), "failed to parse bind addr 'me.example'");
}

// The system clock is never waited on, since the lookup passed in either finds addresses or fails,
// and only an empty answer leads to a retry.
Result<std::vector<std::string>> Resolve(const std::vector<std::string>& peers, const LookupHost& lookup) {
  return ResolvePeers({}, peers, "10.0.0.1:9094", lookup, false, tasks::Clock::System());
}

TEST(Addresses, PeersAreResolvedInOrder) {
  const LookupHost lookup = [](const Context&, const std::string& host) -> Result<std::vector<net::IP>> {
    if (host == "many") {
      return std::vector{net::IP::V4(10, 0, 0, 1), *net::ParseIP("fe80::1")};
    }
    return errors::New("no such host");
  };
  EXPECT_THAT(MUST(Resolve({"many:9094", "gone:1"}, lookup)), ElementsAre("10.0.0.1:9094", "[fe80::1]:9094", "gone:1"));
  EXPECT_FAILS(Resolve({"many"}, lookup), "split host/port for peer many: address many: missing port in address");
}

TEST(Addresses, ANameWithoutAddressIsAskedAgain) {
  // What each look-up finds; absent for a failure.
  using Answers = std::deque<std::optional<std::vector<net::IP>>>;
  const auto resolve = [](Answers answers, bool waitIfEmpty) {
    testkit::ManualClock clock;
    const LookupHost lookup = [&](const Context& ctx, const std::string&) -> Result<std::vector<net::IP>> {
      clock.Advance(2s);  // So the next attempt is due at once.
      // Checked before an answer is taken, so an attempt with a cancelled context fails whatever
      // is left in `answers`.
      TRY(ctx.Check());
      const auto answer = answers.front();
      answers.pop_front();
      return answer ? Result<std::vector<net::IP>>(*answer) : errors::New("refused");
    };
    return ResolvePeers({}, {"a:9094"}, "10.0.0.1:9094", lookup, waitIfEmpty, clock);
  };
  const std::vector<net::IP> none;
  const std::vector own{net::IP::V4(10, 0, 0, 1)};
  const std::vector both{net::IP::V4(10, 0, 0, 1), net::IP::V4(10, 0, 0, 2)};
  // The second answer holds only this instance's address. Taking it out leaves nothing, which is
  // accepted without `waitIfEmpty`.
  EXPECT_THAT(MUST(resolve({none, own}, false)), IsEmpty());
  // The first empty answer leads to AskAgain, where the second and the one with only the own
  // address are retried. The fourth leaves 10.0.0.2.
  EXPECT_THAT(MUST(resolve({none, none, own, both}, true)), ElementsAre("10.0.0.2:9094"));
  // The refusal makes the next attempt the last, with its context cancelled. So `both` is never
  // reached, and the error is the cancellation, not "refused".
  EXPECT_FAILS(resolve({none, std::nullopt, both}, true), "IP Addr lookup for peer a:9094: context canceled");
}

}  // namespace
}  // namespace lumeris::alertmanager::cluster
