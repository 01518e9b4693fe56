/*
 * Runs the alerting store against each database that the suite is set up for: admin
 * configurations, provenances, images and the versions of the Alertmanager configuration. The
 * tests call `store` directly, and use `database` beneath it to plant rows, count them or open a
 * transaction around a call. Time passes only when a test advances the console's clock, so expiry
 * is checked to the second. The tests of versions begin with an emptied table, since the server
 * writes a row there by itself.
 */
#include "pkg/services/ngalert/store/testkit/stores.h"

#include "base/crypto/hash.h"
#include "base/text/strings.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::ngalert::store {
namespace {

using models::AdminConfiguration;
using models::AlertmanagersChoice;
using models::Image;
using models::ProvenanceAPI;
using models::ProvenanceFile;
using models::ProvenanceNone;
using models::SaveAlertmanagerConfigurationCmd;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using testing::UnorderedElementsAre;

// Adds access to the database under the store to the console that each test gets.
class DBstoreTest : public testkit::StoresTest {
 protected:
  // The same database that `store` works on, so rows written here are seen by the store, and a
  // transaction begun here can enclose its calls.
  db::DB& database = *console.Services().SQLStore;
};
ON_ALL_DATABASES(DBstoreTest);

TEST_P(DBstoreTest, KeepsOneAdminConfigurationForAnOrganisation) {
  EXPECT_FAILS(store.GetAdminConfiguration(ctx, 1), ErrAdminConfigurationMissing);
  EXPECT_THAT(MUST(store.GetAdminConfigurations(ctx)), IsEmpty());
  // Organisation 2 is a bystander: the updates and deletions for organisation 1 must leave its row
  // alone.
  const AdminConfiguration other{.OrgID = 2, .Alertmanagers = {"http://other"}};
  EXPECT_OK(store.UpdateAdminConfiguration(ctx, other));
  EXPECT_OK(store.UpdateAdminConfiguration(
      ctx, {.OrgID = 1, .Alertmanagers = {"http://a", "http://b,c"}, .SendAlertsTo = AlertmanagersChoice::External}));
  const AdminConfiguration first = MUST(store.GetAdminConfiguration(ctx, 1));
  EXPECT_THAT(first.Alertmanagers, ElementsAre("http://a", "http://b,c"));
  EXPECT_EQ(first.SendAlertsTo, AlertmanagersChoice::External);

  // An update replaces the whole configuration. The fields left out here fall back to their
  // defaults instead of keeping the old values, while the ID and the creation time stay those of
  // the first save.
  EXPECT_OK(store.UpdateAdminConfiguration(ctx, {.OrgID = 1}));
  const AdminConfiguration second = MUST(store.GetAdminConfiguration(ctx, 1));
  EXPECT_THAT(second.Alertmanagers, IsEmpty());
  EXPECT_EQ(second.SendAlertsTo, AlertmanagersChoice::All);
  EXPECT_EQ(std::tie(second.ID, second.CreatedAt), std::tie(first.ID, first.CreatedAt));

  EXPECT_OK(store.DeleteAdminConfiguration(ctx, 1));
  // Deleting what is already gone succeeds.
  EXPECT_OK(store.DeleteAdminConfiguration(ctx, 1));
  EXPECT_THAT(MUST(store.GetAdminConfigurations(ctx)),
              ElementsAre(testing::Field(&AdminConfiguration::Alertmanagers, other.Alertmanagers)));
}

// A second type of resource in the same organisation, to show that its provenance is kept apart
// from that of the rules.
struct NotificationPolicies {
  static std::string_view ResourceType() { return "route"; }
  static std::string_view ResourceID() { return ""; }
};

TEST_P(DBstoreTest, RemembersWhoOwnsAResource) {
  const models::AlertRule rule{.UID = "a"};
  const models::AlertRule other{.UID = "b"};
  EXPECT_EQ(MUST(store.GetProvenance(ctx, rule, 1)), ProvenanceNone);
  EXPECT_OK(store.SetProvenance(ctx, rule, 1, ProvenanceAPI));
  // Setting it again overwrites the first value, so rule "a" ends as ProvenanceFile.
  EXPECT_OK(store.SetProvenance(ctx, rule, 1, ProvenanceFile));
  // An explicit ProvenanceNone is stored and listed by GetProvenances, unlike that of a rule never
  // set, which merely reads as ProvenanceNone.
  EXPECT_OK(store.SetProvenance(ctx, other, 1, ProvenanceNone));
  // The same uid in another organisation is a record of its own, and has to survive the deletion
  // in organisation 1 below.
  EXPECT_OK(store.SetProvenance(ctx, rule, 2, ProvenanceAPI));
  EXPECT_OK(store.SetProvenance(ctx, NotificationPolicies(), 1, ProvenanceAPI));
  EXPECT_EQ(MUST(store.GetProvenance(ctx, rule, 1)), ProvenanceFile);
  const std::map<std::string, models::Provenance> rules{{"a", ProvenanceFile}, {"b", ProvenanceNone}};
  EXPECT_EQ(MUST(store.GetProvenances(ctx, 1, "alertRule")), rules);
  EXPECT_THAT(MUST(store.GetProvenances(ctx, 1, "template")), IsEmpty());

  // A rule without a uid is nobody's, and must not stand for all of them.
  EXPECT_OK(store.DeleteProvenance(ctx, models::AlertRule(), 1));
  EXPECT_EQ(MUST(store.GetProvenances(ctx, 1, "alertRule")), rules);
  EXPECT_OK(store.DeleteProvenance(ctx, rule, 1));
  EXPECT_OK(store.DeleteProvenance(ctx, NotificationPolicies(), 1));
  EXPECT_EQ(MUST(store.GetProvenances(ctx, 1, "alertRule")).size(), 1);
  EXPECT_THAT(MUST(store.GetProvenances(ctx, 1, "route")), IsEmpty());
  EXPECT_EQ(MUST(store.GetProvenance(ctx, rule, 2)), ProvenanceAPI);

  // SetProvenance has to join the transaction that `within` carries. The error returned after it
  // rolls the change back, so "b" still reads as ProvenanceNone; a write outside the transaction
  // would leave ProvenanceAPI.
  EXPECT_FAILS(database.InTransaction(ctx,
                                      [&](const Context& within) -> Result<> {
                                        TRY(store.SetProvenance(within, other, 1, ProvenanceAPI));
                                        return models::ErrQuotaExceeded;
                                      }),
               models::ErrQuotaExceeded);
  EXPECT_EQ(MUST(store.GetProvenance(ctx, other, 1)), ProvenanceNone);
}

TEST_P(DBstoreTest, KeepsImagesForADay) {
  // The store gives a new image a token of its own: the result has 36 characters, not the four of
  // "mine".
  const Image image = MUST(store.SaveImage(ctx, {.Token = "mine", .Path = "a.png"}));
  EXPECT_EQ(image.Token.size(), 36);
  Image uploaded = MUST(store.GetImage(ctx, image.Token));
  EXPECT_EQ(std::tie(uploaded.ID, uploaded.Path, uploaded.CreatedAt), std::tie(image.ID, image.Path, image.CreatedAt));
  // An image that has an ID is updated in place, so the token already handed out now leads to the
  // URL too.
  uploaded.URL = "http://images/a.png";
  EXPECT_OK(store.SaveImage(ctx, uploaded));
  EXPECT_EQ(MUST(store.GetImage(ctx, image.Token)).URL, uploaded.URL);
  // An ID without a row is an error; the store doesn't insert the image as a new one.
  uploaded.ID = 99;
  EXPECT_FAILS(store.SaveImage(ctx, uploaded), models::ErrImageMissing);

  console.Clock.Advance(1h);
  const Image later = MUST(store.SaveImage(ctx, {}));
  const FoundImages all = MUST(store.GetImages(ctx, {image.Token, later.Token}));
  EXPECT_EQ(std::tuple(all.Images.size(), all.MissingTokens.size(), all.Complete), std::tuple(2, 0, true));
  const FoundImages some = MUST(store.GetImages(ctx, {"x", image.Token}));
  EXPECT_THAT(some.Images, ElementsAre(testing::Field(&Image::Token, image.Token)));
  EXPECT_THAT(some.MissingTokens, ElementsAre("x"));
  // One token asked for twice gives one image and no missing token, yet the result is not
  // Complete. An empty MissingTokens is therefore no proof of completeness.
  const FoundImages twice = MUST(store.GetImages(ctx, {image.Token, image.Token}));
  EXPECT_EQ(std::tuple(twice.Images.size(), twice.MissingTokens.size(), twice.Complete), std::tuple(1, 0, false));

  // With the hour above this makes 23:59:59 since the first save, the last second in which the
  // image can be read. At exactly 24 hours it is gone.
  console.Clock.Advance(23h - 1s);
  EXPECT_OK(store.GetImage(ctx, image.Token));
  console.Clock.Advance(1s);
  EXPECT_FAILS(store.GetImage(ctx, image.Token), models::ErrImageMissing);
  EXPECT_THAT(MUST(store.GetImages(ctx, {image.Token})).Images, IsEmpty());
  // Reading and deleting differ at the boundary: at exactly 24 hours the image is hidden but not
  // yet deleted, and one second later it is. `later`, an hour younger, stays.
  EXPECT_EQ(MUST(store.DeleteExpiredImages(ctx)), 0);
  console.Clock.Advance(1s);
  EXPECT_EQ(MUST(store.DeleteExpiredImages(ctx)), 1);
  EXPECT_OK(store.GetImage(ctx, later.Token));
}

class AlertConfigurationsTest : public DBstoreTest {
 protected:
  /// Without the configuration that the server has given its organisation.
  AlertConfigurationsTest() { MUST(database.NewSession(ctx).Exec("DELETE FROM alert_configuration")); }

  // `fetched` is the text that the editor started from, and is passed on as its MD5 hash.
  // Command("two", "one") thus asks for "two" on condition that "one" is still the latest version.
  static SaveAlertmanagerConfigurationCmd Command(std::string document, std::string_view fetched = "") {
    return {.AlertmanagerConfiguration = std::move(document),
            .FetchedConfigurationHash = fetched.empty() ? "" : crypto::Md5Hex(fetched),
            .ConfigurationVersion = "v1",
            .OrgID = 1};
  }

  Result<> Save(std::string document, const AlertingStore::SaveCallback& callback = {}) {
    return store.SaveAlertmanagerConfigurationWithCallback(ctx, Command(std::move(document)), callback);
  }

  std::string Latest() { return MUST(store.GetLatestAlertmanagerConfiguration(ctx, 1)).AlertmanagerConfiguration; }

  /// Puts rows into the history without going through the store.
  void Fill(int count) {
    // One transaction holds all the rows, so an insert that fails undoes those before it.
    MUST(database.WithTransactionalDbSession(ctx, [&](db::DBSession& session) -> Result<> {
      for (int i = 0; i < count; ++i) {
        models::AlertConfiguration row{
            .AlertmanagerConfiguration = text::Format("%d", i), .ConfigurationVersion = "v1", .OrgID = 1};
        TRY(session.Insert(row));
      }
      return {};
    }));
  }

  int64_t CountVersions() {
    return MUST(database.NewSession(ctx).Table("alert_configuration").Where("org_id = 1").Count());
  }
};
ON_ALL_DATABASES(AlertConfigurationsTest);

TEST_P(AlertConfigurationsTest, AreSavedAsVersions) {
  EXPECT_FAILS(store.GetLatestAlertmanagerConfiguration(ctx, 1), ErrAlertmanagerConfigurationNotFound);
  // With no version saved yet there is nothing that the hash could match, so an update can't
  // create the first one.
  EXPECT_FAILS(store.UpdateAlertmanagerConfiguration(ctx, Command("{}")), ErrConfigurationHashMismatch);
  EXPECT_OK(Save("one"));
  // Saving the same text again still adds a version.
  EXPECT_OK(Save("one"));
  EXPECT_EQ(CountVersions(), 2);

  SaveAlertmanagerConfigurationCmd update = Command("two", "one");
  update.Default = true;
  EXPECT_OK(store.UpdateAlertmanagerConfiguration(ctx, update));
  // The same command fails the second time, because the latest version is now "two" and the
  // command still carries the hash of "one".
  EXPECT_FAILS(store.UpdateAlertmanagerConfiguration(ctx, update), ErrConfigurationHashMismatch);
  const models::AlertConfiguration latest = MUST(store.GetLatestAlertmanagerConfiguration(ctx, 1));
  EXPECT_EQ(std::tie(latest.AlertmanagerConfiguration, latest.ConfigurationHash, latest.ConfigurationVersion),
            std::tuple("two", crypto::Md5Hex("two"), "v1"));
  EXPECT_TRUE(latest.Default);
  EXPECT_GT(latest.CreatedAt, 0);

  // An error from the callback reaches the caller and takes the new version back with it.
  EXPECT_FAILS(Save("three", []() -> Result<> { return models::ErrQuotaExceeded; }), models::ErrQuotaExceeded);
  EXPECT_EQ(Latest(), "two");

  SaveAlertmanagerConfigurationCmd other = Command("other");
  other.OrgID = 2;
  EXPECT_OK(store.SaveAlertmanagerConfigurationWithCallback(ctx, other, {}));
  const auto document = [](std::string text) {
    return testing::Field(&models::AlertConfiguration::AlertmanagerConfiguration, std::move(text));
  };
  EXPECT_THAT(MUST(store.GetAllLatestAlertmanagerConfiguration(ctx)),
              UnorderedElementsAre(document("two"), document("other")));
}

TEST_P(AlertConfigurationsTest, KeepTheSecondOfTwoEditorsOut) {
  EXPECT_OK(Save("one"));
  // Both editors start from "one". The update that comes second finds "two" as the latest version
  // and must fail, although both write the same text.
  const auto update = [&](const Context& within) {
    return store.UpdateAlertmanagerConfiguration(within, Command("two", "one"));
  };
  EXPECT_FAILS(sqlstore::testkit::Race(database, update, [&] { return update(ctx); }), ErrConfigurationHashMismatch);
  // A plain save checks no hash, but an update racing with it must still notice it: that update
  // expects "two" and finds "three".
  const auto save = [&](const Context& within) {
    return store.SaveAlertmanagerConfigurationWithCallback(within, Command("three"), {});
  };
  EXPECT_FAILS(sqlstore::testkit::Race(
                   database, save, [&] { return store.UpdateAlertmanagerConfiguration(ctx, Command("four", "two")); }),
               ErrConfigurationHashMismatch);
  EXPECT_EQ(Latest(), "three");
}

TEST_P(AlertConfigurationsTest, KeepAboutAHundredVersions) {
  Fill(150);
  EXPECT_OK(Save("new"));
  // Of 150 + 1 rows, 50 are deleted by the save, and the new one is not among them.
  EXPECT_EQ(CountVersions(), 101);
  EXPECT_EQ(Latest(), "new");
}

TEST_P(AlertConfigurationsTest, AreSavedAlsoWhenOldOnesCannotBeDeleted) {
  Fill(150);
  // Deletion is blocked in two ways: by a trigger that aborts it in SQLite, and elsewhere by a
  // foreign key that refers to a row.
  const bool isSQLite = database.GetDialect().DriverName() == migrator::SQLite;
  MUST(database.NewSession(ctx).Exec(
      isSQLite ? "CREATE TRIGGER keep BEFORE DELETE ON alert_configuration BEGIN SELECT RAISE(ABORT, 'kept'); END"
               : "CREATE TABLE keeper (id BIGINT REFERENCES alert_configuration (id))"));
  if (!isSQLite) {
    // The oldest row is the one to pin, since trimming the history has to include it.
    MUST(database.NewSession(ctx).Exec("INSERT INTO keeper SELECT MIN(id) FROM alert_configuration"));
  }
  EXPECT_OK(Save("new"));
  EXPECT_OK(store.UpdateAlertmanagerConfiguration(ctx, Command("newer", "new")));
  // 150 rows, one save and one update make 152: nothing was deleted, and the failed deletions
  // undid neither write.
  EXPECT_EQ(CountVersions(), 152);
  EXPECT_EQ(Latest(), "newer");
}

}  // namespace
}  // namespace lumeris::ngalert::store
