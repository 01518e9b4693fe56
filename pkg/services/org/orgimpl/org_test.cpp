/*
 * Checks the organisation service against real tables, once for each database that the suite is
 * set up for. The tests steer it from outside: they change the settings and advance the clock that
 * the service refers to, then read back names, row counts, log entries and published events. Steps
 * within a test build on the rows left by earlier ones, so their order matters.
 */
#include "pkg/services/org/orgimpl/org.h"

#include "base/text/strings.h"
#include "pkg/events/events.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/errors.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::org {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;

class OrgsTest : public sqlstore::testkit::AccountsTest {
 protected:
  std::string NameOf(int64_t orgID) { return MUST(orgs->GetByID(ctx, {orgID})).Name; }

  // Refers to the fixture's settings and clock, so a test can alter either after the service is
  // made.
  const std::unique_ptr<Service> orgs = ProvideService(store, around.Cfg, around.Clock);
};
ON_ALL_DATABASES(OrgsTest);

TEST_P(OrgsTest, NewUsersJoinTheAssignedOrganisation) {
  const int64_t other = NewOrg("Other");
  // Skipping the setup wins over the organisation asked for: 99 does not exist, yet there is no
  // error.
  EXPECT_EQ(MUST(orgs->GetIDForNewUser(ctx, {.OrgID = 99, .SkipOrgSetup = true})), -1);
  // While users are assigned, a given name is ignored, even that of an existing organisation.
  EXPECT_EQ(MUST(orgs->GetIDForNewUser(ctx, {.OrgName = "Other"})), MainOrgID);
  EXPECT_FAILS(orgs->GetIDForNewUser(ctx, {.OrgID = 99}), ErrOrgNotFound);

  // No organisation has the id 7. An id in the command still works, but falling back on the
  // assigned one fails, is logged once and creates nothing.
  around.Cfg.AutoAssignOrgId = 7;
  const testkit::LogCapture capture;
  EXPECT_EQ(MUST(orgs->GetIDForNewUser(ctx, {.OrgID = other})), other);
  EXPECT_FAILS(orgs->GetOrCreate(ctx, "Research"), "could not create user: organization ID 7 does not exist");
  EXPECT_EQ(capture.Find("Could not create user: organization ID does not exist").size(), 1);
  EXPECT_EQ(CountRows(store, "org"), 2);

  around.Cfg.AutoAssignOrgId = MainOrgID;
  // With the main organisation gone, the next user brings it back under its old id and its
  // standard name, not "Research".
  MUST(orgs->Delete(ctx, {MainOrgID}));
  EXPECT_EQ(MUST(orgs->GetIDForNewUser(ctx, {.OrgName = "Research"})), MainOrgID);
  EXPECT_EQ(NameOf(MainOrgID), "Main Org.");
  // Recreating a row with a fixed low id must not set back the numbering of later ones.
  EXPECT_GT(NewOrg("Later"), other);
}

TEST_P(OrgsTest, WithoutAssignmentEachNewUserGetsAnOrganisation) {
  around.Cfg.AutoAssignOrg = false;
  const std::string longest = text::Repeat("ü", 190);
  // The name comes from OrgName, then Email, then Login, and OrgID has no effect here. The cases
  // share one database, so the repeated addresses get " (2)" and " (3)". The limit counts
  // characters, not bytes: 186 of them and the four of " (2)" make 190 again.
  const std::pair<GetOrgIDForNewUserCommand, std::string> cases[] = {
      {{.Email = "ann@example.org", .Login = "ann", .OrgID = MainOrgID, .OrgName = "Research"}, "Research"},
      {{.Email = "ann@example.org", .Login = "ann"}, "ann@example.org"},
      {{.Login = "ann"}, "ann"},
      {{.Email = "ann@example.org"}, "ann@example.org (2)"},
      {{.Email = "ann@example.org"}, "ann@example.org (3)"},
      {{.Email = longest}, longest},
      {{.Email = longest}, text::Repeat("ü", 186) + " (2)"},
  };
  for (const auto& [command, name] : cases) {
    EXPECT_EQ(NameOf(MUST(orgs->GetIDForNewUser(ctx, command))), name);
  }
  EXPECT_OK(orgs->GetIDForNewUser(ctx, {.Email = "Änn@example.org"})) << "taken on MySQL alone";
  // A name that was asked for is never numbered; if taken, it is refused.
  EXPECT_FAILS(orgs->GetIDForNewUser(ctx, {.Email = "bob@example.org", .OrgName = "Research"}),
               models::ErrOrganizationNameTaken);

  const auto created = Listen<events::OrgCreated>();
  // The call joins a transaction that is already open, and the event must still arrive exactly
  // once.
  MUST(store.InTransaction(ctx, [&](const Context& inside) { return orgs->GetOrCreate(inside, "Sales").Status(); }));
  EXPECT_THAT(Pluck(*created, &events::OrgCreated::Name), ElementsAre("Sales"));
}

TEST_P(OrgsTest, RenamesToAFreeName) {
  const int64_t other = NewOrg("Other");
  const auto updated = Listen<events::OrgUpdated>();
  // None of these three refusals may publish an event, which the lists at the end confirm.
  EXPECT_FAILS(orgs->UpdateOrg(ctx, {"Main Org.", other}), models::ErrOrganizationNameTaken);
  EXPECT_FAILS(orgs->UpdateOrg(ctx, {"Free", 99}), models::ErrOrganizationNotFound);
  EXPECT_FAILS(orgs->UpdateOrg(ctx, {"Free", 0}), models::ErrOrganizationNotFound);

  // The clock stands still, so the first of these rewrites the row as it is.
  EXPECT_OK(orgs->UpdateOrg(ctx, {"Other", other}));
  around.Clock.Advance(1min);
  EXPECT_OK(orgs->UpdateOrg(ctx, {"Renamed", other}));
  EXPECT_EQ(MUST(orgs->GetByName("Renamed")).Updated.Unix(), around.Clock.Now().Unix());
  EXPECT_EQ(NameOf(MainOrgID), "Main Org.");
  EXPECT_THAT(Pluck(*updated, &events::OrgUpdated::Name), ElementsAre("Other", "Renamed"));
  EXPECT_THAT(Pluck(*updated, &events::OrgUpdated::Id), testing::Each(other));
}

TEST_P(OrgsTest, MembersComeAndGo) {
  const int64_t ann = NewUser("ann");
  const int64_t lab = MUST(orgs->CreateWithMember(ctx, {"lab", AdminID})).Id;
  const Time now = around.Clock.Now();
  const models::OrgUser membership{0, lab, ann, roletype::RoleEditor, now, now};
  EXPECT_EQ(MUST(orgs->InsertOrgUser(ctx, membership)), 1);
  // The same membership again must break the unique constraint, in whatever form the database
  // reports it.
  EXPECT_TRUE(store.GetDialect().IsUniqueConstraintViolation(orgs->InsertOrgUser(ctx, membership).Err()));
  // "lab" comes first although capitals precede small letters in byte order.
  EXPECT_THAT(Pluck(MUST(orgs->GetUserOrgList(ctx, {ann})), &models::UserOrgDTO::Name),
              ElementsAre("lab", "Main Org."));
  // Ann is only an editor, so the admin is the last one in the lab and has to stay.
  EXPECT_FAILS(orgs->RemoveOrgUser(ctx, {AdminID, lab}), models::ErrLastOrganizationAdmin);

  MUST(orgs->RemoveOrgUser(ctx, {ann, lab}));
  MUST(orgs->RemoveOrgUser(ctx, {ann, MainOrgID}));
  EXPECT_EQ(CountRows(store, "org_user", "user_id = ?", {ann}), 0);
  EXPECT_EQ(CountRows(store, "org_user"), 2);
}

}  // namespace
}  // namespace lumeris::org
