#include "pkg/services/temp_user/tempuserimpl/temp_user.h"

#include "base/json/json.h"
#include "pkg/models/errors.h"
#include "pkg/models/user.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::tempuser {
namespace {

using models::TmpUserInvitePending;
using sqlstore::testkit::CountRows;
using testing::ElementsAre;

class TempUsersTest : public sqlstore::testkit::AccountsTest {
 protected:
  /// A second after the one before.
  void Add(const std::string& code, const char* status, int64_t orgID = 1, const std::string& email = "a@example.org") {
    around.Clock.Advance(1s);
    MUST(pending->CreateTempUser(ctx, {.Email = email, .OrgId = orgID, .Status = status, .Code = code}));
  }

  std::vector<std::string> Codes(const models::GetTempUsersQuery& query) {
    return sqlstore::testkit::Pluck(MUST(pending->GetTempUsersQuery(ctx, query)), &models::TempUserDTO::Code);
  }

  models::TempUserDTO ByCode(const std::string& code) { return MUST(pending->GetTempUserByCode(ctx, {code})); }

  const std::unique_ptr<Service> pending = ProvideService(store, around.Clock);
};
ON_ALL_DATABASES(TempUsersTest);

TEST_P(TempUsersTest, AnInvitationIsMadeSentAndUsed) {
  const int64_t inviter = NewUser("ivy", {.Name = "Ivy"});
  const int64_t start = around.Clock.Now().Unix();
  const models::TempUser made = MUST(pending->CreateTempUser(
      ctx, {"ann@example.org", "Ann", 3, inviter, TmpUserInvitePending, "secret", roletype::RoleEditor, "10.0.0.1"}));
  Add("other", TmpUserInvitePending);
  EXPECT_EQ(CountRows(store, "temp_user", "id = ? AND remote_addr = '10.0.0.1' AND updated = ?", {made.Id, start}), 1);

  models::TempUserDTO shown = ByCode("secret");
  shown.Created = shown.Created.UTC();
  shown.EmailSentOn = shown.EmailSentOn.UTC();
  EXPECT_EQ(MUST(json::Marshal(shown)),
            R"({"id":1,"orgId":3,"name":"Ann","email":"ann@example.org","role":"Editor","invitedByLogin":"ivy",)"
            R"("invitedByEmail":"ivy@example.org","invitedByName":"Ivy","code":"secret","status":"InvitePending",)"
            R"("url":"","emailSent":false,"emailSentOn":"2024-01-02T03:04:05Z","createdOn":"2024-01-02T03:04:05Z"})");

  for (const std::string code : {"secret", "unknown", ""}) {
    MUST(pending->UpdateTempUserWithEmailSent(ctx, {code}));
    MUST(pending->UpdateTempUserStatus(ctx, {code, models::TmpUserCompleted}));
  }
  MUST(store.DeleteUser(ctx, {inviter}));
  shown = ByCode("secret");
  EXPECT_TRUE(shown.EmailSent);
  EXPECT_EQ(shown.EmailSentOn.Unix(), start + 1);
  EXPECT_EQ(shown.Status, "Completed");
  EXPECT_EQ(shown.InvitedByLogin + shown.InvitedByEmail + shown.InvitedByName, "");
  EXPECT_FALSE(ByCode("other").EmailSent);
  EXPECT_EQ(ByCode("other").Status, "InvitePending");
  EXPECT_FAILS(pending->GetTempUserByCode(ctx, {""}), models::ErrUserNotFound);
}

TEST_P(TempUsersTest, ClosedOnesGoWithTheAccount) {
  Add("used", models::TmpUserCompleted, 1, "JÖRG@example.org");
  Add("by login", models::TmpUserExpired, 2, "Jörg");
  Add("open", TmpUserInvitePending, 2, "jörg@example.org");
  Add("signing up", models::TmpUserSignUpStarted, 0, "jörg@example.org");
  Add("another's", models::TmpUserCompleted, 1, "jorg@example.org");
  MUST(store.DeleteUser(ctx, {NewUser("jörg")}));
  EXPECT_EQ(CountRows(store, "temp_user"), 3);
  EXPECT_EQ(ByCode("open").Status, TmpUserInvitePending);
  EXPECT_EQ(ByCode("signing up").Status, "SignUpStarted");
  EXPECT_EQ(ByCode("another's").Status, "Completed");
}

TEST_P(TempUsersTest, ListsByStatusNewestFirst) {
  Add("a", TmpUserInvitePending);
  Add("b", TmpUserInvitePending, 2);
  Add("c", TmpUserInvitePending, 1, "c@example.org");
  Add("d", models::TmpUserRevoked);
  EXPECT_THAT(Codes({.Status = TmpUserInvitePending}), ElementsAre("c", "b", "a"));
  EXPECT_THAT(Codes({.OrgId = 1, .Status = TmpUserInvitePending}), ElementsAre("c", "a"));
  EXPECT_THAT(Codes({.Email = "a@example.org", .Status = TmpUserInvitePending}), ElementsAre("b", "a"));
  EXPECT_THAT(Codes({.OrgId = 1}), ElementsAre());
}

TEST_P(TempUsersTest, ExpiresTheOpenOnesUpToTheCutOff) {
  Add("used", models::TmpUserCompleted);
  Add("revoked", models::TmpUserRevoked);
  Add("sign-up", models::TmpUserSignUpStarted);
  Add("at the cut-off", TmpUserInvitePending);
  const Time cutOff = around.Clock.Now();
  Add("later", TmpUserInvitePending);
  around.Clock.Advance(1h);

  EXPECT_EQ(MUST(pending->ExpireOldUserInvites(ctx, {cutOff})), 2);
  EXPECT_THAT(Codes({.Status = "Expired"}), ElementsAre("at the cut-off", "sign-up"));
  EXPECT_EQ(CountRows(store, "temp_user", "updated = ?", {around.Clock.Now().Unix()}), 2);
}

}  // namespace
}  // namespace lumeris::tempuser
