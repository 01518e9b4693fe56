#include "pkg/services/accesscontrol/acimpl/accesscontrol.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/accesscontrol/evaluator.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::accesscontrol {
namespace {

class AccessControlTest : public testing::Test {
 protected:
  /// A book is on the shelf that has the number of the organisation.
  AccessControlTest() {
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
  const std::unique_ptr<AccessControl> accessControl = ProvideAccessControl(cfg, clock, metrics);
  const Evaluator readsAtlas{"read", "books:name:atlas"};
  int resolved = 0;
};

TEST_F(AccessControlTest, ResolvesScopesOnlyForASecondTry) {
  EXPECT_TRUE(MUST(Asks("books:*", readsAtlas)));
  EXPECT_EQ(resolved, 0);
  EXPECT_TRUE(MUST(Asks("shelves:id:1", readsAtlas)));
  EXPECT_FALSE(MUST(Asks("books:id:2", readsAtlas)));
  EXPECT_FALSE(MUST(Asks("books:id:1", EvalPermission("read", "books:name:atlas", "maps:id:1"))));

  const Result<bool> failed = Asks("books:id:1", {"read", "books:name:lost"});
  EXPECT_FAILS(failed, "could not resolve books:name:lost: invalid scope");
  EXPECT_FAILS(failed, ErrInvalidScope);

  EXPECT_EQ(metrics.AccessEvaluationCount.Read().Value, 5);
  EXPECT_EQ(metrics.AccessEvaluationDuration.Read().Count, 5U);
}

TEST_F(AccessControlTest, KeepsAResolutionForThirtySecondsInItsOrganisation) {
  EXPECT_TRUE(MUST(Asks("shelves:id:1", readsAtlas)));
  EXPECT_FALSE(MUST(Asks("shelves:id:1", readsAtlas, 2)));
  clock.Advance(29s);
  EXPECT_TRUE(MUST(Asks("shelves:id:1", readsAtlas)));
  EXPECT_EQ(resolved, 2);
  clock.Advance(2s);
  EXPECT_TRUE(MUST(Asks("shelves:id:1", readsAtlas)));
  EXPECT_EQ(resolved, 3);
}

TEST_F(AccessControlTest, GoesByTheCurrentOrganisationAlone) {
  const lumeris::testkit::LogCapture log;
  user::SignedInUser user{.OrgID = 2};
  EXPECT_FALSE(MUST(accessControl->Evaluate({}, user, EvalAll())));
  user.Permissions = {{0, {{"read", {"*"}}}}, {1, {{"read", {"*"}}}}};
  EXPECT_FALSE(MUST(accessControl->Evaluate({}, user, readsAtlas)));
  EXPECT_EQ(log.Find("no permissions set for user").size(), 1U);
}

}  // namespace
}  // namespace lumeris::accesscontrol
