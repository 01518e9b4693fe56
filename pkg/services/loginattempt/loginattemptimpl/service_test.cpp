/*
 * Runs the service against real stores with a clock moved by hand, so that both time boundaries
 * can be checked to the second.
 */
#include "pkg/services/loginattempt/loginattemptimpl/service.h"

#include "base/testkit/expect.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::loginattempt {
namespace {

class LoginAttemptsTest : public sqlstore::testkit::StoreTest {};
ON_ALL_DATABASES(LoginAttemptsTest);

TEST_P(LoginAttemptsTest, CountsByNameAndDeletesWhatIsOlder) {
  const std::unique_ptr<Service> attempts = ProvideService(store, around.Clock);
  const Time start = around.Clock.Now();
  const auto countSince = [&](Duration offset) {
    return MUST(attempts->GetUserLoginAttemptCount(ctx, {.Username = "ann", .Since = start + offset}));
  };
  EXPECT_EQ(MUST(attempts->DeleteOldLoginAttempts(ctx, {.OlderThan = start})), 0);

  // The rows fall at 0, 1, 2 and 3 seconds: ann, bob, ann, ann. From second 1 on ann has two, and
  // the deletion before second 2 takes one of hers and bob's.
  for (const char* name : {"ann", "bob", "ann", "ann"}) {
    const models::LoginAttempt stored = MUST(attempts->CreateLoginAttempt(
        ctx, {.Username = name, .IpAddress = "[2001:db8:1111:2222:3333:4444:5555:6666]:54321"}));
    // The address is cut after 30 characters, here just behind a colon.
    EXPECT_THAT(stored,
                testing::FieldsAre(testing::Gt(0), name, "[2001:db8:1111:2222:3333:4444:", around.Clock.Now().Unix()));
    around.Clock.Advance(1s);
  }
  EXPECT_EQ(countSince(0s), 3);
  EXPECT_EQ(countSince(1s), 2);

  EXPECT_EQ(MUST(attempts->DeleteOldLoginAttempts(ctx, {.OlderThan = start})), 0);
  EXPECT_EQ(MUST(attempts->DeleteOldLoginAttempts(ctx, {.OlderThan = start + 2s})), 2);
  EXPECT_EQ(countSince(0s), 2);
}

}  // namespace
}  // namespace lumeris::loginattempt
