/*
 * Holds both back ends of the API key service to the same promises, and pins down where they
 * differ. Each test runs on either store, and `isPlain` picks the expected value where the two
 * don't agree. Keys are made through `Add`, which numbers their hashes, and the clock moves only
 * when a test advances it, so that times can be compared exactly.
 */
#include "pkg/services/apikey/apikey.h"

#include "pkg/server/testkit/both_stores.h"
#include "pkg/services/serviceaccounts/testkit/keys.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::apikey {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;
using testing::ElementsAreArray;

class APIKeysTest : public testkit::BothStoresTest {
 protected:
  /// An Editor's, in organisation 1 unless the command names another.
  Result<APIKey> Add(const std::string& name, AddCommand command = {}) {
    // Name, role and hash are overwritten whatever the command holds. Only the organisation, the
    // time to live and the service account are the test's to choose.
    command.Name = name;
    command.Role = roletype::RoleEditor;
    command.OrgId = command.OrgId != 0 ? command.OrgId : 1;
    // The first call in a test stores "hash 1", the second "hash 2". A refused call uses up a
    // number too.
    command.Key = text::Format("hash %d", ++added);
    return keys.AddAPIKey(ctx, command);
  }

  static user::SignedInUser Reader(std::vector<std::string> scopes) {
    user::SignedInUser reader{.OrgID = 1};
    // Permissions are kept by organisation, so this reader has them in organisation 1 only.
    reader.Permissions[1] = user::ScopesByAction{{"apikeys:read", std::move(scopes)}};
    return reader;
  }

  static std::vector<std::string> Names(const Result<std::vector<APIKey>>& listed) {
    return Pluck(MUST(listed), &APIKey::Name);
  }

  Service& keys = *console.Services().APIKeys;
  // Read before the test can advance the clock, so it is the creation time of keys added at the
  // outset.
  const Time start = console.Clock.Now();
  int added = 0;
};
ON_BOTH_STORES(APIKeysTest);

TEST_P(APIKeysTest, EachLookUpFindsTheRowAsItWasAdded) {
  // The same name in organisation 1 shows that names are unique only within an organisation, and
  // gives the look-ups a wrong row to find.
  MUST(Add("ci"));
  const APIKey made = MUST(Add("ci", {.OrgId = 2, .SecondsToLive = 60, .ServiceAccountID = 7}));
  console.Clock.Advance(3s);
  ASSERT_OK(keys.UpdateAPIKeyLastUsedDate(ctx, made.Id));
  EXPECT_OK(keys.UpdateAPIKeyLastUsedDate(ctx, 99));

  for (const APIKey& key :
       {MUST(keys.GetApiKeyById(ctx, {made.Id})), MUST(keys.GetApiKeyByName(ctx, {.KeyName = "ci", .OrgId = 2})),
        MUST(keys.GetAPIKeyByHash(ctx, "hash 2"))}) {
    EXPECT_EQ(std::tie(key.Id, key.OrgId, key.Name, key.Key, key.Role),
              std::tuple(made.Id, 2, "ci", "hash 2", roletype::RoleEditor));
    // `Updated` stays at the start: marking a key as used doesn't count as a change of it.
    EXPECT_EQ(std::tie(key.Created, key.Updated, key.LastUsedAt), std::tuple(start, start, start + 3s));
    EXPECT_EQ(std::tie(key.Expires, key.ServiceAccountId, key.IsRevoked), std::tuple(start.Unix() + 60, 7, false));
  }
  const APIKey plain = MUST(keys.GetAPIKeyByHash(ctx, "hash 1"));
  EXPECT_FALSE(plain.LastUsedAt || plain.Expires || plain.ServiceAccountId);

  // Zero and empty arguments are compared like any others. They don't drop a condition and so find
  // some row.
  EXPECT_FAILS(keys.GetApiKeyById(ctx, {0}), ErrInvalid);
  EXPECT_FAILS(keys.GetApiKeyByName(ctx, {.KeyName = "ci", .OrgId = 0}), ErrInvalid);
  EXPECT_FAILS(keys.GetApiKeyByName(ctx, {.KeyName = "", .OrgId = 1}), ErrInvalid);
  EXPECT_FAILS(keys.GetAPIKeyByHash(ctx, ""), ErrInvalid);
}

TEST_P(APIKeysTest, OfTwoWhoTakeANameAtOnceOneGetsIt) {
  // Plays the rival, which inserts the name directly through the transaction that its context
  // carries.
  const auto take = [&](const Context& inside) {
    APIKey first{.OrgId = 1, .Name = "ci", .Key = "first", .Role = roletype::RoleViewer};
    first.Created = first.Updated = start;
    return db::CarriedTransaction(inside)->Insert(first).Status();
  };
  // `Add` has to report the lost race as `ErrDuplicate`, not as the database's own error.
  EXPECT_FAILS(sqlstore::testkit::Race(store, take, [&] { return Add("ci").Status(); }), ErrDuplicate);
}

TEST_P(APIKeysTest, AddingChecksTheNameAndTheTimeToLive) {
  // The account must really exist, or the token would be a leftover and give up its name.
  MUST(Add("token", {.ServiceAccountID = testkit::NewServiceAccount(console, "bot")}));
  EXPECT_FAILS(Add("token"), ErrDuplicate);
  EXPECT_FAILS(Add("new", {.SecondsToLive = -1}), ErrInvalidExpiration);
  // Both faults at once show which check comes first in each back end.
  EXPECT_FAILS(Add("token", {.SecondsToLive = -1}), isPlain ? Error(ErrInvalidExpiration) : Error(ErrDuplicate));
  // Only the token is there, so none of the refused calls left a row.
  EXPECT_EQ(CountRows(store, "api_key"), 1);

  const int64_t id = MUST(Add("lasting", {.SecondsToLive = std::numeric_limits<int64_t>::max()})).Id;
  EXPECT_EQ(MUST(keys.GetApiKeyById(ctx, {id})).Expires,
            Time::FromCivil({.Year = 9999, .Month = 1, .Day = 1}, Zone::UTC()).Unix());
}

TEST_P(APIKeysTest, ATokenWhoseAccountIsGoneGivesUpItsName) {
  constexpr int64_t gone = 99;
  const std::optional<int64_t> bot = testkit::NewServiceAccount(console, "bot");
  // Has the same name and a missing account too, but in another organisation, so it must survive
  // both rounds.
  const int64_t foreign = MUST(Add("key", {.OrgId = 2, .ServiceAccountID = gone})).Id;
  // In the first round a plain key takes over the name, in the second a token of an account that
  // exists.
  for (const auto& [name, account] : {std::pair("key", std::optional<int64_t>()), std::pair("token", bot)}) {
    const int64_t leftover = MUST(Add(name, {.ServiceAccountID = gone})).Id;
    // A leftover doesn't count as a holder of the name, so here both back ends complain about the
    // time to live.
    EXPECT_FAILS(Add(name, {.SecondsToLive = -1}), ErrInvalidExpiration);
    MUST(Add(name, {.ServiceAccountID = account}));
    EXPECT_FAILS(keys.GetApiKeyById(ctx, {leftover}), ErrInvalid);
    // Now the name has a rightful holder, and the same call is refused.
    EXPECT_FAILS(Add(name), ErrDuplicate);
  }
  EXPECT_OK(keys.GetApiKeyById(ctx, {foreign}));
}

TEST_P(APIKeysTest, ListsThePlainKeysThatTheUserMayRead) {
  // The names begin with letters that run against the order of insertion, so the expected lists
  // also prove the sorting.
  const std::string forEver = text::Format("apikeys:id:%d", MUST(Add("c for ever")).Id);
  MUST(Add("b expires now", {.SecondsToLive = 2}));
  MUST(Add("a expired", {.SecondsToLive = 1}));
  MUST(Add("token", {.ServiceAccountID = 7}));
  const std::string foreign = text::Format("apikeys:id:%d", MUST(Add("b foreign", {.OrgId = 2})).Id);
  // Puts the clock on the very second in which "b expires now" expires, one second after the end
  // of "a expired".
  console.Clock.Advance(2s);

  // In the third case the reader holds a scope for the foreign key, yet the organisation of the
  // query still keeps it out.
  const struct {
    std::vector<std::string> scopes;
    bool includeExpired;
    std::vector<std::string> names;
  } cases[] = {
      {{"apikeys:*"}, true, {"a expired", "b expires now", "c for ever"}},
      {{"apikeys:*"}, false, {"b expires now", "c for ever"}},
      {{forEver, foreign}, false, {"c for ever"}},
      {{"teams:*"}, true, {}},
  };
  for (const auto& [scopes, includeExpired, names] : cases) {
    const user::SignedInUser reader = Reader(scopes);
    EXPECT_THAT(Names(keys.GetAPIKeys(ctx, {.OrgId = 1, .IncludeExpired = includeExpired, .User = &reader})),
                ElementsAreArray(names));
  }
  // With access control on, a query without a user fails. Once it is off, the same kind of query
  // lists everything in the organisation.
  EXPECT_FALSE(keys.GetAPIKeys(ctx, {.OrgId = 1}).Ok());
  console.Services().Cfg->RBACEnabled = false;
  EXPECT_THAT(Names(keys.GetAPIKeys(ctx, {.OrgId = 2})), ElementsAre("b foreign"));

  EXPECT_THAT(Names(keys.GetAllAPIKeys(ctx, 2)), ElementsAre("b foreign"));
  EXPECT_THAT(Names(keys.GetAllAPIKeys(ctx, AllOrganizations)),
              ElementsAre("a expired", "b expires now", "b foreign", "c for ever"));
}

TEST_P(APIKeysTest, OnlyThePlainBackEndStopsAtAHundredKeys) {
  // Makes 101 keys from "200" down to "100". All have three digits, so sorting by text gives the
  // order of the numbers, and a cut at 100 drops just "200".
  for (int number = 200; number >= 100; --number) {
    MUST(Add(std::to_string(number)));
  }
  const user::SignedInUser reader = Reader({"*"});
  EXPECT_EQ(Names(keys.GetAPIKeys(ctx, {.OrgId = 1, .User = &reader})).back(), isPlain ? "199" : "200");
  EXPECT_EQ(Names(keys.GetAllAPIKeys(ctx, 1)).size(), 101);
}

TEST_P(APIKeysTest, DeletesOnlyAPlainKeyOfTheOrganisation) {
  const int64_t plain = MUST(Add("plain")).Id;
  const int64_t token = MUST(Add("token", {.ServiceAccountID = 7})).Id;
  EXPECT_FAILS(keys.DeleteApiKey(ctx, {.Id = token, .OrgId = 1}), ErrNotFound);
  EXPECT_FAILS(keys.DeleteApiKey(ctx, {.Id = plain, .OrgId = 2}), ErrNotFound);
  EXPECT_OK(keys.DeleteApiKey(ctx, {.Id = plain, .OrgId = 1}));
  EXPECT_FAILS(keys.GetApiKeyById(ctx, {plain}), ErrInvalid);
  // The refused deletion must have left the token in place.
  EXPECT_OK(keys.GetApiKeyById(ctx, {token}));
}

}  // namespace
}  // namespace lumeris::apikey
