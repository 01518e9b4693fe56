/*
 * Checks the lifetime of entries, the rule that late changes are ignored, and the memory limit for
 * unfinished sign-ins, with a clock that is moved by hand.
 */
#include "proxy/oidc/session_cache.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::oidc {
namespace {

// Entries made with the default id compete for the same place and are told apart only by their
// pointers.
EntryPtr NewEntry(std::string id = "a", size_t size = 0, std::optional<oauth2::Token> token = {}) {
  return std::make_shared<const LumerisEntry>(LumerisSession{.SessionId = std::move(id)}, std::string(size, 'x'),
                                              std::move(token));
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
  // Ten minutes have passed since the first write, yet the entry lives, as each Replace starts a
  // new 360 seconds. Putting an entry in its own place does so too.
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
  // `old` has lost its place to `current`, so neither call may have an effect.
  cache.Replace(old, old);
  cache.Remove(old);
  EXPECT_EQ(cache.Find("a"), current);

  cache.Remove("a");
  // The session has been ended by its id, and a request still holding its entry must not bring it
  // back.
  cache.Replace(current, current);
  EXPECT_EQ(cache.Find("a"), nullptr);
}

TEST(SessionCache, StrangersWhoNeverSignInTakeLittleMemory) {
  for (const size_t size : {size_t{1000}, size_t{1} << 20}) {
    testkit::ManualClock clock;
    SessionCache cache(clock);
    const EntryPtr attempt = NewEntry("session", size);
    cache.Add(attempt);
    // With a token the entry no longer counts as a sign-in, so the flood below must leave it
    // alone.
    cache.Replace(attempt, NewEntry("session", size, oauth2::Token()));
    cache.Add(NewEntry("ended", MaxUnfinishedSize / 2));
    cache.Remove("ended");

    // Each sign-in takes some 1,130 bytes beside the address.
    const size_t tooMany = MaxUnfinishedSize / (size + 1130) + 1;
    // The two divisors enclose the 1,200 bytes that the cache reckons. For size 1000, 31,507 are
    // added and 30,504 fit, so number 0 is gone, while number 2,330 (31,507 less 29,177) is still
    // there.
    const size_t few = MaxUnfinishedSize / (size + 1300);
    const auto addTooMany = [&](const std::string& prefix) {
      for (size_t i = 0; i < tooMany; ++i) {
        cache.Add(NewEntry(prefix + std::to_string(i), size));
      }
      EXPECT_EQ(cache.Find(prefix + "0"), nullptr);
      EXPECT_NE(cache.Find(prefix + std::to_string(tooMany - few)), nullptr);
    };
    addTooMany("a");
    EXPECT_NE(cache.Find("session"), nullptr);
    clock.Advance(361s);
    addTooMany("b");  // Expired sign-ins take no room from others.
  }
}

}  // namespace
}  // namespace lumeris::oidc
