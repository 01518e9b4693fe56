/*
 * Checks the quota service against real tables by changing settings and stored limits between
 * calls. The fixture's settings are the very object that the service reads, so a test can set a
 * limit and ask again without building a new service. Most questions are asked for the admin in
 * the main organisation, and rows in a second organisation separate the server's counts from those
 * of one organisation.
 */
#include "pkg/services/quota/quotaimpl/quota.h"

#include "pkg/models/errors.h"
#include "pkg/models/org.h"
#include "pkg/models/quotas.h"
#include "pkg/services/auth/authimpl/active_tokens.h"
#include "pkg/services/sqlstore/testkit/accounts.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::quota {
namespace {

using sqlstore::testkit::InsertRow;

class QuotasTest : public sqlstore::testkit::AccountsTest {
 protected:
  // With quotas off every question would be answered with false.
  QuotasTest() { limits.Enabled = true; }

  bool Reached(std::string_view target, std::optional<ScopeParameters> parameters = {{MainOrgID, AdminID}}) {
    return MUST(quotas->CheckQuotaReached(ctx, target, parameters));
  }

  bool Exceeded(std::string_view target) {
    return MUST(quotas->CheckQuotaExceeded(ctx, target, {{MainOrgID, AdminID}}));
  }

  /// So many rows in the main organisation, and one in another.
  void Fill(std::string_view table, int count) {
    // The loop runs once more than the count, and that last row goes to organisation 2. A count of
    // 4 makes five rows, four of them in the main organisation.
    for (int row = 0; row <= count; row++) {
      brelko::ValueMap values{{"org_id", row < count ? MainOrgID : 2}};
      // Rows for api_key go in without a uid; in the other tables the row number keeps the uids
      // distinct.
      if (table != "api_key") {
        values["uid"] = std::to_string(row);
      }
      InsertRow(store, table, values);
    }
  }

  // A reference and not a copy, so that the service sees what a test changes.
  setting::QuotaSettings& limits = around.Cfg.Quota;
  // Must be declared before the quota service, which is built from it.
  const std::unique_ptr<models::ActiveTokenService> sessions =
      auth::ProvideActiveAuthTokenService(around.Cfg, store, around.Clock);
  const std::unique_ptr<Service> quotas = ProvideService(store, around.Cfg, *sessions);
};
ON_ALL_DATABASES(QuotasTest);

TEST_P(QuotasTest, EachSettingLimitsWhatItCounts) {
  around.Cfg.UnifiedAlerting.Enabled = true;
  const int64_t ann = NewUser("ann");
  NewUser("bob", {.OrgID = NewOrg("Second")});
  MUST(store.CreateOrgWithMember("Third", ann));
  Fill("dashboard", 1);
  Fill("data_source", 2);
  Fill("api_key", 3);
  Fill("alert_rule", 4);
  InsertRow(store, "file", {});

  // Each row holds a target, the setting that limits it, the number of items that setting should
  // count, and whether it is the server's. For dashboards that is 2 on the server and 1 in the
  // main organisation.
  const std::tuple<std::string_view, int64_t&, int64_t, bool> cases[] = {
      {"org", limits.Global.Org, 3, true},
      {"org", limits.User.Org, 2, false},
      {"user", limits.Global.User, 3, true},
      {"user", limits.Org.User, 2, false},
      {"dashboard", limits.Global.Dashboard, 2, true},
      {"dashboard", limits.Org.Dashboard, 1, false},
      {"data_source", limits.Global.DataSource, 3, true},
      {"data_source", limits.Org.DataSource, 2, false},
      {"api_key", limits.Global.ApiKey, 4, true},
      {"api_key", limits.Org.ApiKey, 3, false},
      {"alert_rule", limits.Global.AlertRule, 5, true},
      {"alert_rule", limits.Org.AlertRule, 4, false},
      {"file", limits.Global.File, 1, true},
  };
  // The settings are held by reference, so this switches off every limit in the table, and later
  // each case can set only its own.
  for (const auto& [target, limit, used, isGlobal] : cases) {
    limit = -1;
  }
  for (const auto& [target, limit, used, isGlobal] : cases) {
    SCOPED_TRACE(text::Format("%s, global: %v", target, isGlobal));
    EXPECT_FALSE(Reached(target));
    // For three items the limit goes from 4 to 3 to 2: not reached, then reached but not exceeded,
    // then exceeded.
    limit = used + 1;
    EXPECT_FALSE(Reached(target));
    limit = used;
    EXPECT_TRUE(Reached(target));
    // Without an organisation and user only the server's limits can still say yes.
    EXPECT_EQ(Reached(target, std::nullopt), isGlobal);
    EXPECT_FALSE(Exceeded(target));
    limit = used - 1;
    EXPECT_TRUE(Exceeded(target));
    // Lifts the limit again, as it would otherwise also answer for the next case with the same
    // target.
    limit = -1;
  }
}

TEST_P(QuotasTest, AStoredLimitOverridesTheSetting) {
  limits.Org.Dashboard = 0;
  // There is no dashboard yet, but with a limit of 0 none is already enough.
  EXPECT_TRUE(Reached("dashboard"));
  MUST(store.UpdateOrgQuota(ctx, {.Target = "dashboard", .Limit = 20, .OrgId = MainOrgID}));
  MUST(store.UpdateUserQuota(ctx, {.Target = "org_user", .Limit = 1, .UserId = AdminID}));
  // Organisation 2 has no stored limit, so the setting of 0 still holds for it.
  EXPECT_TRUE(Reached("dashboard", {{2, AdminID}}));
  EXPECT_TRUE(Reached("org"));

  // A stored -1 lifts the limit, just as it does in the settings.
  MUST(store.UpdateUserQuota(ctx, {.Target = "org_user", .Limit = -1, .UserId = AdminID}));
  EXPECT_FALSE(Reached("org"));
  EXPECT_FALSE(Reached("dashboard"));

  limits.User.Org = 0;
  // User 0 stands for nobody, so not even a limit of 0 applies.
  EXPECT_FALSE(Reached("org", {{MainOrgID, 0}}));
}

TEST_P(QuotasTest, SessionsAreRefusedOnlyBeyondTheLimit) {
  const int64_t now = around.Clock.Now().Unix();
  limits.Global.Session = 0;
  EXPECT_TRUE(Reached("session"));
  limits.Global.Session = 1;
  // The first session meets the limit of 1 exactly and is still admitted; only the second goes
  // beyond it.
  for (const bool expected : {false, true}) {
    InsertRow(store, "user_auth_token", {{"created_at", now}, {"rotated_at", now}, {"revoked_at", 0}});
    EXPECT_EQ(Reached("session"), expected);
  }
}

TEST_P(QuotasTest, ARequestCountsForItsCallerOnlyWhenSignedIn) {
  limits.User.Org = 1;
  // The caller's ids are set in both rounds, so only the flag can make the difference.
  for (const bool signedIn : {true, false}) {
    const web::Handler check = [&](models::ReqContext& c) { c.JSON(200, MUST(quotas->QuotaReached(c, "org"))); };
    const auto identify = [&](models::ReqContext& c) {
      c.IsSignedIn = signedIn;
      c.OrgID = 7;
      c.UserID = AdminID;
    };
    EXPECT_EQ(web::testkit::ServeThrough({web::testkit::WithReqContext(identify), check}, "/").Body,
              signedIn ? "true\n" : "false\n");
  }
}

TEST_P(QuotasTest, FailsForWhatItCannotCountUnlessSwitchedOff) {
  MUST(store.NewSession(ctx).DropTable("api_key"));
  // The table is gone, so the count fails, and that must come back as an error and not as an
  // answer.
  EXPECT_FALSE(quotas->CheckQuotaReached(ctx, "api_key", {{MainOrgID, AdminID}}).Ok());
  EXPECT_FAILS(quotas->CheckQuotaReached(ctx, "org_user", {}), models::ErrInvalidQuotaTarget);
  limits.Enabled = false;
  // Switched off, the service neither counts nor looks at the target, so both failures turn into
  // false.
  EXPECT_FALSE(Reached("api_key"));
  EXPECT_FALSE(Reached("org_user"));
}

}  // namespace
}  // namespace lumeris::quota
