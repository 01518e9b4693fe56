/*
 * Tests the service account store through its public interface against each of the two stores that
 * the test kit provides. The fixture offers a second organisation beside organisation 1, so that
 * most tests can show that a call for one leaves the other alone. Several tests change the schema
 * on purpose, by dropping or renaming a table or adding a unique index, to make a statement fail
 * in the middle of an operation. They then check that the steps before the failure were undone.
 */
#include "pkg/services/serviceaccounts/store.h"

#include "base/tasks/group.h"
#include "pkg/models/errors.h"
#include "pkg/server/testkit/both_stores.h"
#include "pkg/services/serviceaccounts/testkit/keys.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::serviceaccounts {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;
using testing::HasSubstr;
using testkit::NewPlainKey;
using testkit::NewServiceAccount;
using testkit::NewToken;

// The tests see results through the store's own methods, through the API key service and through
// direct counts of rows, so that a wrong row cannot hide behind a wrong reader.
class ServiceAccountStoreTest : public testkit::BothStoresTest {
 protected:
  /// Without the assignment, making a user would also found an organisation.
  ServiceAccountStoreTest() : BothStoresTest("", "[users]\nauto_assign_org = false") {}

  void Execute(std::string_view statement) { MUST(store.NewSession(ctx).Exec(statement)); }
  // Counts the accounts of all organisations together.
  int64_t CountAccounts() { return MUST(accounts.GetUsageMetrics(ctx)).ServiceAccounts; }
  // Ends the test if the key is gone, so a call to it also proves that the row still exists.
  apikey::APIKey Row(int64_t keyID) { return MUST(console.Services().APIKeys->GetApiKeyById(ctx, {keyID})); }

  std::vector<std::string> TokenNames(const GetSATokensQuery& query) {
    return Pluck(MUST(accounts.ListTokens(ctx, query)), &apikey::APIKey::Name);
  }

  Store& accounts = *console.Services().ServiceAccountStore;
  const int64_t otherOrg = console.NewOrg("Other");
};
ON_BOTH_STORES(ServiceAccountStoreTest);

// Names are unique within an organisation regardless of case, while logins are unique across all
// of them.
TEST_P(ServiceAccountStoreTest, CreatesAnAccountWholeOrNotAtAll) {
  const ServiceAccountDTO made = MUST(accounts.CreateServiceAccount(ctx, otherOrg, {.Name = "My Bot"}));
  EXPECT_EQ(std::tie(made.Name, made.Login, made.OrgId, made.Role, made.IsDisabled),
            std::tuple("My Bot", "sa-my-bot", otherOrg, "Viewer", false));
  EXPECT_EQ(MUST(accounts.RetrieveServiceAccountIdByName(ctx, otherOrg, "My Bot")), made.Id);
  EXPECT_FAILS(accounts.RetrieveServiceAccountIdByName(ctx, 1, "My Bot"), ErrServiceAccountNotFound);
  EXPECT_FAILS(accounts.RetrieveServiceAccountIdByName(ctx, 1, ""), ErrServiceAccountNotFound);

  // The other organisation already holds sa-my-bot, so the same name here gets a numbered login
  // instead of an error.
  EXPECT_EQ(MUST(accounts.CreateServiceAccount(ctx, 1, {.Name = "my bot"})).Login, "sa-my-bot-1");
  for (const int64_t org : {int64_t{1}, otherOrg}) {
    EXPECT_FAILS(accounts.CreateServiceAccount(ctx, org, {.Name = "MY BOT"}), ErrServiceAccountAlreadyExists);
  }
  // Organisation 99 does not exist. The count below is still 2, one account in each organisation,
  // so the failed attempt left no user row.
  EXPECT_FAILS(accounts.CreateServiceAccount(ctx, 99, {.Name = "stray"}),
               "failed to create service account: organization not found");
  EXPECT_EQ(CountAccounts(), 2);

  // By the pattern above this account takes a login that begins with sa-runner. It must not make
  // sa-runner itself look taken.
  EXPECT_OK(accounts.CreateServiceAccount(ctx, 1, {.Name = "runner 1"}));
  EXPECT_EQ(MUST(accounts.CreateServiceAccount(ctx, 1, {.Name = "runner"})).Login, "sa-runner");
}

// Six requests in each organisation compete for one name. After round 3, for example, there must
// be six accounts, two for each round.
TEST_P(ServiceAccountStoreTest, OfManyWhoTakeANameAtOnceOneInEachOrganisationGetsIt) {
  for (int round = 1; round <= 5; ++round) {
    const std::string name = text::Format("bot%d", round);
    tasks::Group requests;
    for (int request = 0; request < 12; ++request) {
      // The organisation is captured by value because the request number changes while the tasks
      // run. The name is captured by reference, which holds because Wait comes before the round
      // ends.
      requests.Start([&, org = request % 2 == 0 ? 1 : otherOrg](const Context&) -> Result<> {
        const Result<> made = accounts.CreateServiceAccount(ctx, org, {.Name = name}).Status();
        // Losing the race is the expected outcome for ten of the twelve. Any other error reaches
        // Wait and fails the test.
        return made.Is(ErrServiceAccountAlreadyExists) ? Result<>() : made;
      });
    }
    EXPECT_OK(requests.Wait());
    EXPECT_EQ(CountAccounts(), 2 * round);
  }
}

// Two accounts get the same kinds of rows, so that a deletion with too wide a condition shows up
// in the rows of the second.
TEST_P(ServiceAccountStoreTest, DeletesAnAccountWithAllItsRowsOrWithNone) {
  const int64_t gone = NewServiceAccount(console, "gone");
  const int64_t kept = NewServiceAccount(console, "kept");
  const char* const tables[] = {"star",      "dashboard_acl",   "preferences", "team_member",
                                "user_auth", "user_auth_token", "quota"};
  for (const int64_t id : {gone, kept}) {
    NewToken(console, id, std::to_string(id));
    for (const char* table : tables) {
      InsertRow(store, table, {{"user_id", id}});
    }
  }
  // The right id in the wrong organisation, and then an ordinary user in the right one.
  EXPECT_FAILS(accounts.DeleteServiceAccount(ctx, otherOrg, gone), ErrServiceAccountNotFound);
  EXPECT_FAILS(accounts.DeleteServiceAccount(ctx, 1, console.Admin().ID), ErrServiceAccountNotFound);

  ASSERT_OK(accounts.DeleteServiceAccount(ctx, 1, gone));
  for (const char* table : tables) {
    EXPECT_EQ(CountRows(store, table, "user_id = ?", {gone}), 0) << table;
    EXPECT_EQ(CountRows(store, table, "user_id = ?", {kept}), 1) << table;
  }
  EXPECT_EQ(CountRows(store, "org_user", "user_id = ?", {gone}), 0);

  // Without this table one of the deletions fails. The account and its token must both be there
  // afterwards, whatever was deleted before that point.
  Execute("DROP TABLE quota");
  EXPECT_FALSE(accounts.DeleteServiceAccount(ctx, 1, kept).Ok());
  const Stats left = MUST(accounts.GetUsageMetrics(ctx));
  EXPECT_EQ(std::tie(left.ServiceAccounts, left.Tokens), std::tuple(1, 1));
}

// The tokens are made in the order d, b, c, a, so that the sorted lists below cannot come from the
// order of insertion.
TEST_P(ServiceAccountStoreTest, TokensBelongToOneAccount) {
  const int64_t bot = NewServiceAccount(console, "bot");
  const int64_t peer = NewServiceAccount(console, "peer");
  const int64_t foreign = NewServiceAccount(console, "foreign", "Viewer", otherOrg);
  const int64_t token = NewToken(console, bot, "d").ID;
  NewToken(console, bot, "b");
  NewToken(console, peer, "c");
  NewToken(console, foreign, "a", 0, otherOrg);
  const int64_t plain = NewPlainKey(console, "plain").ID;

  const auto add = [&](int64_t id, const char* name, int64_t secondsToLive = 0) {
    return accounts.AddServiceAccountToken(ctx, id,
                                           {.Name = name, .OrgId = 1, .Key = "hash", .SecondsToLive = secondsToLive});
  };
  // Tokens share their names with the plain keys of the organisation, so the name of a plain key
  // is taken too.
  EXPECT_FAILS(add(bot, "plain"), ErrDuplicateToken);
  EXPECT_FAILS(add(bot, "new", -1), ErrInvalidTokenExpiration);
  EXPECT_FAILS(add(foreign, "new"), ErrServiceAccountNotFound);
  EXPECT_FAILS(add(console.Admin().ID, "new"), ErrServiceAccountNotFound);

  // Deleting and revoking must refuse the same three cases: another account's token, the wrong
  // organisation, and a plain key.
  for (const auto change : {&Store::DeleteServiceAccountToken, &Store::RevokeServiceAccountToken}) {
    EXPECT_FAILS((accounts.*change)(ctx, 1, peer, token), ErrServiceAccountTokenNotFound);
    EXPECT_FAILS((accounts.*change)(ctx, otherOrg, bot, token), ErrServiceAccountTokenNotFound);
    // A plain key has no owner, and account 0 must not pass for that.
    EXPECT_FAILS((accounts.*change)(ctx, 1, 0, plain), ErrServiceAccountTokenNotFound);
  }
  EXPECT_OK(accounts.RevokeServiceAccountToken(ctx, 1, bot, token));
  // The second call changes no value but still succeeds. The count of 1 shows that no other key
  // was revoked.
  EXPECT_OK(accounts.RevokeServiceAccountToken(ctx, 1, bot, token));
  EXPECT_EQ(CountRows(store, "api_key", "is_revoked = ?", {true}), 1);

  // The plain key is missing from each list, since it belongs to no account.
  EXPECT_THAT(TokenNames({}), ElementsAre("a", "b", "c", "d"));
  EXPECT_THAT(TokenNames({.OrgID = 1}), ElementsAre("b", "c", "d"));
  EXPECT_THAT(TokenNames({.OrgID = 1, .ServiceAccountID = bot}), ElementsAre("b", "d"));
  // The account exists, but in the other organisation, and the two conditions have to hold
  // together.
  EXPECT_THAT(TokenNames({.OrgID = 1, .ServiceAccountID = foreign}), ElementsAre());
}

// Follows one organisation through a migration that fails halfway and is then repeated, while a
// key of the same name in organisation 1 stays plain.
TEST_P(ServiceAccountStoreTest, ConvertsKeysInTheirOwnOrganisationUntilOneFails) {
  const int64_t untouched = NewPlainKey(console, "a").ID;
  const int64_t first = NewPlainKey(console, "a", "Editor", 60, otherOrg).ID;
  const int64_t second = NewPlainKey(console, "b", "Viewer", 0, otherOrg).ID;
  // The organisation takes no second Viewer.
  const int64_t obstacle = NewServiceAccount(console, "obstacle", "Viewer", otherOrg);
  // The obstacle is already the Viewer of the other organisation. Key "a" is an Editor and
  // converts, and key "b" then fails as a second Viewer.
  Execute("CREATE UNIQUE INDEX one_of_each ON org_user (org_id, role)");
  const apikey::APIKey before = Row(first);
  const int64_t orgs = CountRows(store, "org");

  EXPECT_FAILS(accounts.MigrateApiKeysToServiceAccounts(ctx, apikey::AllOrganizations),
               models::ErrOrganizationNotFound);
  EXPECT_FAILS(accounts.MigrateApiKeysToServiceAccounts(ctx, otherOrg),
               HasSubstr("failed to create service account: "));
  EXPECT_FALSE(MUST(accounts.GetAPIKeysMigrationStatus(ctx, otherOrg)).Migrated);
  EXPECT_FALSE(Row(second).ServiceAccountId);

  // Conversion sets the owner and nothing else, so name, role, hash and expiry must be as before.
  // The new account takes over the key's role.
  const apikey::APIKey after = Row(first);
  EXPECT_EQ(std::tie(after.Name, after.Role, after.Key, after.Expires),
            std::tie(before.Name, before.Role, before.Key, before.Expires));
  const auto account = MUST(accounts.RetrieveServiceAccount(ctx, otherOrg, after.ServiceAccountId.value()));
  EXPECT_EQ(std::tie(account.Login, account.Name, account.Role),
            std::tuple(text::Format("sa-autogen-%d-a", otherOrg), "sa-autogen-a", "Editor"));

  // Frees the place of the Viewer. The second run finds only "b" still plain, and having no
  // failure it sets the flag.
  ASSERT_OK(accounts.DeleteServiceAccount(ctx, otherOrg, obstacle));
  ASSERT_OK(accounts.MigrateApiKeysToServiceAccounts(ctx, otherOrg));
  EXPECT_TRUE(Row(second).ServiceAccountId);
  EXPECT_TRUE(MUST(accounts.GetAPIKeysMigrationStatus(ctx, otherOrg)).Migrated);
  // No plain key is left in this organisation, which is an error.
  EXPECT_FAILS(accounts.MigrateApiKey(ctx, otherOrg, first), "no API keys to convert found");

  // Organisation 1 still has a plain key, only not this one, so the call succeeds and does
  // nothing.
  EXPECT_OK(accounts.MigrateApiKey(ctx, 1, first));
  EXPECT_FALSE(Row(untouched).ServiceAccountId);
  EXPECT_FALSE(MUST(accounts.GetAPIKeysMigrationStatus(ctx, 1)).Migrated);
  // The accounts of "a" and "b", as the obstacle is gone. The unchanged count of organisations
  // shows that making their users founded none.
  EXPECT_EQ(CountAccounts(), 2);
  EXPECT_EQ(CountRows(store, "org"), orgs);
}

// Each round deletes the token but keeps its account, so the next key can be called "ci" again
// while the accounts' names are taken. The third key finds two taken and gets number 3. The flag
// set in the first round does not stop the later ones.
TEST_P(ServiceAccountStoreTest, ConvertsKeysThatHaveTheNamesOfEarlierOnes) {
  for (const std::string number : {"", "-2", "-3"}) {
    const int64_t key = NewPlainKey(console, "ci").ID;
    ASSERT_OK(accounts.MigrateApiKeysToServiceAccounts(ctx, 1));
    const int64_t id = Row(key).ServiceAccountId.value();
    const ServiceAccountProfileDTO account = MUST(accounts.RetrieveServiceAccount(ctx, 1, id));
    EXPECT_EQ(account.Login, "sa-autogen-1-ci" + number);
    EXPECT_EQ(account.Name, "sa-autogen-ci" + number);
    ASSERT_OK(accounts.DeleteServiceAccountToken(ctx, 1, id, key));
  }
}

// Both calls must succeed though only one of them makes an account. The later one finds the key
// owned already, and must not go on to make an account for "ci-2".
TEST_P(ServiceAccountStoreTest, TwoMayConvertTheKeysAtOnce) {
  NewPlainKey(console, "ci");
  const auto first = [&](const Context& inside) { return accounts.MigrateApiKeysToServiceAccounts(inside, 1); };
  EXPECT_OK(sqlstore::testkit::Race(store, first, [&] { return accounts.MigrateApiKeysToServiceAccounts(ctx, 1); }));
  EXPECT_EQ(CountAccounts(), 1);
}

TEST_P(ServiceAccountStoreTest, AConversionThatCannotLinkItsKeyLeavesNoAccount) {
  const int64_t key = NewPlainKey(console, "ci").ID;
  // The next accounts' ids are taken in a column that now must be unique.
  const int64_t bot = NewServiceAccount(console, "bot");
  for (const int64_t next : {bot + 1, bot + 2}) {
    InsertRow(store, "api_key", {{"service_account_id", next}});
  }
  // From here on, linking the key to its new account breaks the index, after the account has been
  // inserted.
  Execute("CREATE UNIQUE INDEX one_token_each ON api_key (service_account_id)");

  EXPECT_FAILS(accounts.MigrateApiKey(ctx, 1, key), HasSubstr("failed to migrate API key to service account token: "));
  // Only the bot is left, so the account made for the key was rolled back.
  EXPECT_EQ(CountAccounts(), 1);
  EXPECT_FALSE(Row(key).ServiceAccountId);
}

// The refusals come in the order in which RevertApiKey checks: the key, its organisation, its
// owner, and last the number of tokens.
TEST_P(ServiceAccountStoreTest, RevertsOnlyTheOneTokenOfTheNamedAccount) {
  const int64_t plain = NewPlainKey(console, "plain").ID;
  const int64_t bot = NewServiceAccount(console, "bot");
  const int64_t token = NewToken(console, bot, "first").ID;
  const int64_t extra = NewToken(console, bot, "second").ID;

  EXPECT_FAILS(accounts.RevertApiKey(ctx, 1, bot, 99), apikey::ErrInvalid);
  EXPECT_FAILS(accounts.RevertApiKey(ctx, otherOrg, bot, token), apikey::ErrInvalid);
  EXPECT_FAILS(accounts.RevertApiKey(ctx, 1, bot, plain), "API key is not service account token");
  EXPECT_FAILS(accounts.RevertApiKey(ctx, 1, bot + 1, token), ErrServiceAccountAndTokenMismatch);
  EXPECT_FAILS(accounts.RevertApiKey(ctx, 1, bot, token),
               "cannot revert token: service account contains more than one token");
  ASSERT_OK(accounts.DeleteServiceAccountToken(ctx, 1, bot, extra));

  // Makes the deletion of the account fail after the key was detached. Renaming, unlike dropping,
  // can be taken back for the successful attempt below.
  Execute("ALTER TABLE quota RENAME TO away");
  EXPECT_FAILS(accounts.RevertApiKey(ctx, 1, bot, token), HasSubstr("cannot revert token to API key: "));
  // The key has its owner again, so detaching was undone together with the deletion.
  EXPECT_EQ(Row(token).ServiceAccountId, bot);
  Execute("ALTER TABLE away RENAME TO quota");

  ASSERT_OK(accounts.RevertApiKey(ctx, 1, bot, token));
  // The key outlives its account and is plain again.
  EXPECT_FALSE(Row(token).ServiceAccountId);
  EXPECT_EQ(CountAccounts(), 0);
}

}  // namespace
}  // namespace lumeris::serviceaccounts
