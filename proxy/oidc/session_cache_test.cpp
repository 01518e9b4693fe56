#include "proxy/oidc/session_cache.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::oidc {
namespace {

EntryPtr NewEntry() {
  return std::make_shared<const LumerisEntry>(LumerisSession{.SessionId = "a"}, "");
}

TEST(SessionCache, KeepsAnEntryForSixMinutesFromItsLastWrite) {
  testkit::ManualClock clock;
  SessionCache cache(clock);
  const EntryPtr pending = NewEntry();
  const EntryPtr signedIn = NewEntry();
  cache.Add(pending);
  clock.Advance(5min);
  cache.Replace(pending, signedIn);
  clock.Advance(5min);
  cache.Replace(signedIn, signedIn);
  clock.Advance(360s);
  EXPECT_EQ(cache.Find("a"), signedIn);
  clock.Advance(1s);
  EXPECT_EQ(cache.Find("a"), nullptr);
}

TEST(SessionCache, WhoeverComesLateChangesNothing) {
  testkit::ManualClock clock;
  SessionCache cache(clock);
  const EntryPtr old = NewEntry();
  const EntryPtr current = NewEntry();
  cache.Add(old);
  cache.Replace(old, current);
  cache.Replace(old, old);
  cache.Remove(old);
  EXPECT_EQ(cache.Find("a"), current);

  cache.Remove("a");
  cache.Replace(current, current);
  EXPECT_EQ(cache.Find("a"), nullptr);
}

}  // namespace
}  // namespace lumeris::oidc
