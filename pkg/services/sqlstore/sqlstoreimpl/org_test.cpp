/*
 * Checks the organisation methods of the store on every database: creating, searching, changing
 * the address and deleting. Events are collected by listeners set up before the change under test,
 * then compared with the ids that were changed. The deletion tests give two organisations the same
 * kinds of rows, so they notice both what is left behind and what is deleted by mistake.
 */
#include "pkg/models/org.h"

#include "pkg/events/events.h"
#include "pkg/models/errors.h"
#include "pkg/models/user.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::sqlstore::testkit {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

class OrgStoreTest : public AccountsTest {
 protected:
  // For queries without a limit, compare the result regardless of order where names could sort
  // differently from one database to another.
  std::vector<std::string> Names(const models::SearchOrgsQuery& query) {
    return Pluck(MUST(store.SearchOrgs(ctx, query)), &models::OrgDTO::Name);
  }
};
ON_ALL_DATABASES(OrgStoreTest);

TEST_P(OrgStoreTest, CreatesAnOrganisationWithItsAdmin) {
  const auto created = Listen<events::OrgCreated>();
  const int64_t ann = NewUser("ann");
  const models::Org org = MUST(store.CreateOrg(ctx, {"Other", ann}));
  EXPECT_EQ(MUST(store.GetOrgById(ctx, {org.Id})).Name, "Other");
  EXPECT_EQ(MUST(store.GetOrgByName("Other")).Id, org.Id);

  // The failed attempt comes from another user, so a membership left over from it would show up as
  // a second row outside the main organisation. The listener likewise must have heard of one
  // creation only.
  EXPECT_FAILS(store.CreateOrg(ctx, {"Other", AdminID}), models::ErrOrganizationNameTaken);
  EXPECT_EQ(CountRows(store, "org_user", "org_id <> 1"), 1);
  EXPECT_EQ(CountRows(store, "org_user", "org_id = ? AND user_id = ? AND role = 'Admin'", {org.Id, ann}), 1);
  EXPECT_THAT(Pluck(*created, &events::OrgCreated::Id), ElementsAre(org.Id));

  EXPECT_FAILS(store.GetOrgById(ctx, {0}), models::ErrOrganizationNotFound);
  EXPECT_FAILS(store.GetOrgByNameHandler(ctx, {""}), models::ErrOrganizationNotFound);
}

TEST_P(OrgStoreTest, Searches) {
  // One name has the search text at its end and must not be found by it. The other has a
  // backslash, which LIKE may take for an escape character, so it must be searched for literally.
  const int64_t team = NewOrg("Team Main");
  NewOrg("Main\\land");
  EXPECT_THAT(Names({.Query = "Main"}), UnorderedElementsAre("Main Org.", "Main\\land"));
  EXPECT_THAT(Names({.Query = "Main\\"}), ElementsAre("Main\\land"));
  EXPECT_THAT(Names({.Name = "Main\\land"}), ElementsAre("Main\\land"));
  EXPECT_THAT(Names({.Ids = {team, MainOrgID}}), UnorderedElementsAre("Main Org.", "Team Main"));
  // There are three organisations, so the second page holds just one.
  EXPECT_EQ(Names({.Limit = 2, .Page = 0}).size(), 2);
  EXPECT_EQ(Names({.Limit = 2, .Page = 1}).size(), 1);
}

TEST_P(OrgStoreTest, UpdatesTheGivenPartsOfTheAddress) {
  const int64_t other = NewOrg("Other");
  const auto updated = Listen<events::OrgUpdated>();
  // Moves the time on so that `Updated` can be told from `Created`; both updates below happen at
  // the same moment.
  around.Clock.Advance(1h);
  ASSERT_OK(store.UpdateOrgAddress(ctx, {other, {"1 Way", "Rear", "Town", "123", "State", "Land"}}));
  // Gives only the city. The expected address has the new city among the parts from the first
  // call, which shows that empty parts don't erase anything.
  ASSERT_OK(store.UpdateOrgAddress(ctx, {other, {.City = "City"}}));
  const models::Org org = MUST(store.GetOrgById(ctx, {other}));
  EXPECT_EQ(std::tie(org.Name, org.Address1, org.Address2, org.City, org.ZipCode, org.State, org.Country),
            std::tuple("Other", "1 Way", "Rear", "City", "123", "State", "Land"));
  EXPECT_EQ(org.Updated, org.Created + 1h);
  // The main organisation must keep its empty city, or the update would have reached rows beyond
  // the given id.
  EXPECT_EQ(MUST(store.GetOrgById(ctx, {MainOrgID})).City, "");
  EXPECT_THAT(Pluck(*updated, &events::OrgUpdated::Id), ElementsAre(other, other));
}

TEST_P(OrgStoreTest, WhoWorkedInADeletedOrganisationGoesOnInAnother) {
  const int64_t doomed = NewOrg("Doomed");
  const int64_t ann = NewUser("ann");
  const int64_t bob = NewUser("bob", {.OrgID = doomed});
  ASSERT_OK(store.AddOrgUser(ctx, {.Role = roletype::RoleViewer, .OrgId = doomed, .UserId = ann}));
  // Joining alone isn't enough for this test: the doomed organisation must also be the one that
  // ann is working in. She has another to fall back on, while bob belongs to no other and ends
  // with 0.
  ASSERT_OK(store.SetUsingOrg(ctx, {.UserId = ann, .OrgId = doomed}));
  ASSERT_OK(store.DeleteOrg(ctx, {doomed}));
  EXPECT_EQ(MUST(store.GetUserById(ctx, {.Id = ann})).OrgID, MainOrgID);
  EXPECT_EQ(MUST(store.GetUserById(ctx, {.Id = bob})).OrgID, 0);
}

TEST_P(OrgStoreTest, DeletesWhatBelongsToTheOrganisationAndNothingElse) {
  // The dashboard, the alert and the group of comments of each organisation have its id.
  const std::pair<std::string_view, std::string> belongings[] = {
      {"api_key", "org_id"},
      {"data_source", "org_id"},
      {"temp_user", "org_id"},
      {"ngalert_configuration", "org_id"},
      {"alert_configuration", "org_id"},
      {"alert_instance", "rule_org_id"},
      {"alert_notification", "org_id"},
      {"alert_notification_state", "org_id"},
      {"alert_rule", "org_id"},
      {"alert_rule_version", "rule_org_id"},
      {"annotation", "org_id"},
      {"kv_store", "org_id"},
      {"dashboard_public", "org_id"},
      {"comment", "group_id"},
      {"dashboard_version", "dashboard_id"},
      {"star", "dashboard_id"},
      {"dashboard_tag", "dashboard_id"},
      {"alert_rule_tag", "alert_id"},
  };
  // The tables for comments are made by a migration only while this feature is on, so the switch
  // must be set before migrating again.
  around.Cfg.IsFeatureToggleEnabled = [](std::string_view name) { return name == "dashboardComments"; };
  MUST(store.Migrate(/*locking=*/false));
  const int64_t doomed = NewOrg("Doomed");
  // Using the organisation's id for its dashboard, alert and group lets one loop fill every table,
  // whether its column refers to the organisation or to one of these three.
  for (const int64_t org : {MainOrgID, doomed}) {
    InsertRow(store, "dashboard", {{"id", org}, {"org_id", org}});
    InsertRow(store, "alert", {{"id", org}, {"org_id", org}});
    InsertRow(store, "comment_group", {{"id", org}, {"org_id", org}});
    for (const auto& [table, column] : belongings) {
      InsertRow(store, table, {{column, org}});
    }
  }

  // Kept out of the list above because here the type matters too. Of three rows only the doomed
  // organisation's "datasource" secret may go, which leaves one of that type and two in all.
  for (const int64_t org : {MainOrgID, doomed}) {
    InsertRow(store, "secrets", {{"org_id", org}, {"namespace", "shop"}, {"type", "datasource"}});
  }
  InsertRow(store, "secrets", {{"org_id", doomed}, {"namespace", "shop"}, {"type", "other"}});

  const auto deleted = Listen<events::DataSourceDeleted>();
  ASSERT_OK(store.DeleteOrg(ctx, {doomed}));
  EXPECT_THAT(Pluck(*deleted, &events::DataSourceDeleted::OrgID), ElementsAre(doomed));
  EXPECT_FAILS(store.DeleteOrg(ctx, {doomed}), models::ErrOrganizationNotFound);
  EXPECT_EQ(CountRows(store, "secrets", "type = 'datasource'"), 1);
  EXPECT_EQ(CountRows(store, "secrets"), 2) << "others may still need theirs";
  // Looking only for the doomed rows would miss a deletion without a proper condition, so the main
  // organisation's single row must still be there as well.
  const auto expectOnlyMainOrg = [&](std::string_view table, const std::string& column) {
    EXPECT_EQ(CountRows(store, table, column + " = ?", {doomed}), 0) << table;
    EXPECT_EQ(CountRows(store, table, column + " = ?", {MainOrgID}), 1) << table;
  };
  // The rows of org_user were not inserted above; they come from the creation of the
  // organisations, which gives each its first member.
  for (const std::string_view table : {"dashboard", "alert", "comment_group", "org_user"}) {
    expectOnlyMainOrg(table, "org_id");
  }
  for (const auto& [table, column] : belongings) {
    expectOnlyMainOrg(table, column);
  }
}

}  // namespace
}  // namespace lumeris::sqlstore::testkit
