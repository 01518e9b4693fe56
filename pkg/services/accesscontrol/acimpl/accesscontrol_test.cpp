/*
 * Exercises the permission evaluator through its interface, with a fake service, a manual clock
 * and a scope resolver that counts its calls. A test gives a user chosen permissions, asks a
 * question, and checks both the answer and what it took: resolutions, readings of the service, log
 * entries or metrics. The counts matter as much as the answers, because a kept result and a fresh
 * one can give the same answer.
 */
#include "pkg/services/accesscontrol/acimpl/accesscontrol.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/accesscontrol/evaluator.h"
#include "pkg/services/accesscontrol/fixed_roles.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::accesscontrol {
namespace {

/// Everybody now has the same permissions.
class PresentPermissions final : public Service {
 public:
  Result<user::PermissionSet> GetUserPermissions(const Context&, const user::SignedInUser&, Options options) override {
    // Without this option the service could answer with the same permissions that have just led to
    // a refusal.
    EXPECT_TRUE(options.OthersThanHeld);
    ++Readings;
    return Permissions;
  }

  void ClearUserPermissionCache(const user::SignedInUser&) override {}
  Result<> DeclareFixedRoles(std::vector<RoleRegistration>) override { return {}; }
  std::map<std::string, json::Value> GetUsageStats(const Context&) override { return {}; }
  bool IsDisabled() const override { return false; }

  Result<user::PermissionSet> Permissions;
  int Readings = 0;
};

class AccessControlTest : public testing::Test {
 protected:
  /// A book is on the shelf that has the number of the organisation.
  AccessControlTest() {
    // Any name becomes book 1 and the shelf numbered like the organisation: in organisation 2,
    // books:name:atlas gives books:id:1 and shelves:id:2.
    accessControl->RegisterScopeAttributeResolver(
        "books:name:",
        [this](const Context&, int64_t orgID, const std::string& scope) -> Result<std::vector<std::string>> {
          ++resolved;
          if (scope.ends_with("lost")) {
            return ErrInvalidScope;
          }
          return std::vector<std::string>{"books:id:1", text::Format("shelves:id:%d", orgID)};
        });
  }

  Result<bool> Asks(const std::string& held, const Evaluator& evaluator, int64_t orgID = 1) {
    return accessControl->Evaluate({}, {.OrgID = orgID, .Permissions = {{orgID, {{"read", {held}}}}}}, evaluator);
  }

  const setting::Cfg cfg;
  lumeris::testkit::ManualClock clock;
  prom::Registry registry;
  metrics::Catalogue metrics{registry};
  PresentPermissions service;
  // Built from references to the members above, so it must stay below them: members are
  // initialised in the order of their declaration.
  const std::unique_ptr<AccessControl> accessControl = ProvideAccessControl(cfg, service, clock, metrics);
  const Evaluator readsAtlas{"read", "books:name:atlas"};
  int resolved = 0;
};

TEST_F(AccessControlTest, ResolvesScopesOnlyForASecondTry) {
  // The wildcard matches the name as it stands, so the resolver stays idle.
  EXPECT_TRUE(MUST(Asks("books:*", readsAtlas)));
  EXPECT_EQ(resolved, 0);
  EXPECT_TRUE(MUST(Asks("shelves:id:1", readsAtlas)));
  EXPECT_FALSE(MUST(Asks("books:id:2", readsAtlas)));
  // books:id:1 covers the atlas once resolved, but not the map, and the expected answer is no.
  EXPECT_FALSE(MUST(Asks("books:id:1", EvalPermission("read", "books:name:atlas", "maps:id:1"))));

  const Result<bool> failed = Asks("books:id:1", {"read", "books:name:lost"});
  EXPECT_FAILS(failed, "could not resolve books:name:lost: invalid scope");
  EXPECT_FAILS(failed, ErrInvalidScope);

  // Five questions were asked, and the one that failed counts too.
  EXPECT_EQ(metrics.AccessEvaluationCount.Read().Value, 5);
  EXPECT_EQ(metrics.AccessEvaluationDuration.Read().Count, 5U);
}

TEST_F(AccessControlTest, KeepsAResolutionForThirtySecondsInItsOrganisation) {
  EXPECT_TRUE(MUST(Asks("shelves:id:1", readsAtlas)));
  // Here the atlas resolves to shelves:id:2. A resolution shared between organisations would grant
  // this.
  EXPECT_FALSE(MUST(Asks("shelves:id:1", readsAtlas, 2)));
  clock.Advance(29s);
  EXPECT_TRUE(MUST(Asks("shelves:id:1", readsAtlas)));
  EXPECT_EQ(resolved, 2);
  // Now 31 seconds have passed since the first resolution, so the resolver is called a third time.
  clock.Advance(2s);
  EXPECT_TRUE(MUST(Asks("shelves:id:1", readsAtlas)));
  EXPECT_EQ(resolved, 3);
}

TEST_F(AccessControlTest, GoesByTheCurrentOrganisationAlone) {
  const lumeris::testkit::LogCapture log;
  user::SignedInUser user{.OrgID = 2};
  // Without permissions in organisation 2, even a condition that demands nothing is refused.
  EXPECT_FALSE(MUST(accessControl->Evaluate({}, user, EvalAll())));
  user.Permissions = {{0, {{"read", {"*"}}}}, {1, {{"read", {"*"}}}}};
  EXPECT_FALSE(MUST(accessControl->Evaluate({}, user, readsAtlas)));
  EXPECT_EQ(log.Find("no permissions set for user").size(), 1U);
}

TEST_F(AccessControlTest, KeptPermissionsAreReadAnewBeforeTheyRefuse) {
  const user::PermissionSet atlas{{"read", {"books:id:1"}}};
  const user::PermissionSet none{{"read", {"books:id:2"}}};
  const struct {
    const char* Name;
    user::PermissionSet Held;
    // Becomes a Number of 1 or 0. With 0, a refusal stands without the service being asked.
    bool AreKept;
    Result<user::PermissionSet> Present;
    Result<bool> Answer;
    int Readings;
    // The user is in organisation 1, so 2 gives him a set that does not count there.
    int64_t HeldIn = 1;
  } cases[] = {
      {"granted meanwhile", none, true, atlas, true, 1},
      {"still refused", none, true, none, false, 1},
      {"held", atlas, true, none, true, 0},
      {"made up for this user", none, false, atlas, false, 0},
      {"of another organisation", none, true, atlas, false, 0, 2},
      {"unreadable", none, true, ErrInvalidScope, ErrInvalidScope, 1},
  };
  for (const auto& test : cases) {
    // Alert rules are evaluated as such an account: it has an identity, but no stored roles.
    user::SignedInUser user{
        .UserID = -1, .OrgID = 1, .IsServiceAccount = true, .Permissions = {{test.HeldIn, test.Held}}};
    user.Permissions[test.HeldIn].Number = test.AreKept ? 1 : 0;
    service.Permissions = test.Present;
    service.Readings = 0;
    const Result<bool> answer = accessControl->EvaluateAnew({}, user, readsAtlas);
    EXPECT_EQ(service.Readings, test.Readings) << test.Name;
    // Ends the test on a mismatch, because a failed result has no value to compare below.
    ASSERT_EQ(answer.Ok(), test.Answer.Ok()) << test.Name;
    if (answer.Ok()) {
      EXPECT_EQ(*answer, *test.Answer) << test.Name;
      // The rest of the request goes by the same permissions.
      EXPECT_EQ(MUST(accessControl->Evaluate({}, user, readsAtlas)), *answer) << test.Name;
    }
  }
}

}  // namespace
}  // namespace lumeris::accesscontrol
