/*
 * Sends requests to the service account routes as different callers and compares the status, the
 * message and chosen parts of the JSON. The fixture gives each test one Viewer account with a
 * single token, and an Admin to call as. The table of routes is walked by the tests about
 * permissions, so one row there covers a route for editors, keys and outsiders alike. Other tests
 * change the store, the clock or the tables directly between requests, and the order of those
 * steps matters. Two derived fixtures repeat the set-up under other settings.
 */
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/api/dtos/gravatar.h"
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/serviceaccounts/store.h"
#include "pkg/services/serviceaccounts/testkit/keys.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::serviceaccounts::api {
namespace {

using accesscontrol::Allow;
using accesscontrol::testkit::Grant;
using testing::HasSubstr;
using testing::Not;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::NewPlainKey;
using testkit::NewServiceAccount;
using testkit::NewToken;
using testkit::Says;

const std::string Root = "/api/serviceaccounts";

std::string Path(int64_t id, std::string_view rest = "") {
  // For example, Path(7, "/tokens") gives "/api/serviceaccounts/7/tokens"; `rest` may also be a
  // query such as "?accesscontrol=true".
  return text::Format("%s/%d%s", Root, id, rest);
}

/// Each route, with the action that it needs and what it answers to an Admin of another organisation. "{id}" stands
/// for an account and "{token}" for its token.
const struct Route {
  const char* method;
  // Relative to Root, so the empty path is the collection itself.
  const char* path;
  // A refusal must name this action: the text is looked up in the body of the 403 answer.
  std::string_view action;
  // Listing tokens only filters by organisation and account, so a foreign account gives 200 with
  // an empty list. Creating or deleting a token looks the account up first and gives 404.
  int statusForOutsider;
} Routes[] = {
    {"GET", "/search", "serviceaccounts:read", 200},
    {"POST", "", "serviceaccounts:create", 201},
    {"GET", "/{id}", "serviceaccounts:read", 404},
    {"PATCH", "/{id}", "serviceaccounts:write", 404},
    {"GET", "/{id}/tokens", "serviceaccounts:read", 200},
    {"POST", "/{id}/tokens", "serviceaccounts:write", 404},
    {"DELETE", "/{id}/tokens/{token}", "serviceaccounts:write", 404},
    {"GET", "/migrationstatus", "serviceaccounts:read", 200},
    {"POST", "/hideApiKeys", "serviceaccounts:create", 200},
    {"POST", "/migrate", "serviceaccounts:create", 200},
    {"POST", "/migrate/{token}", "serviceaccounts:create", 500},
    {"POST", "/{id}/revert/{token}", "serviceaccounts:delete", 500},
    {"DELETE", "/{id}", "serviceaccounts:delete", 500},
};

// The members are initialised in the order of their declaration: the account must exist before its
// token, and the Admin's user row comes after the account's. Tests that calculate ids depend on
// this order.
class ServiceAccountsAPITest : public testkit::ConsoleTest {
 protected:
  // The text is in the form of a settings file; derived fixtures use it to change a single
  // section.
  explicit ServiceAccountsAPITest(std::string settings = "") : ConsoleTest(std::move(settings)) {}

  // Fills in the ids of the fixture's account and token. Every route gets the same body: creating
  // an account and creating a token both need a name, and without one they would answer 400 before
  // showing what the test is after.
  Answer Call(Caller& caller, const Route& route) const {
    const std::string path = text::ReplaceAll(text::ReplaceAll(route.path, "{id}", std::to_string(bot)), "{token}",
                                              std::to_string(token.ID));
    return caller.Do(route.method, Root + path, R"({"name":"other"})");
  }

  wiring::Graph& graph = console.Services();
  const int64_t bot = NewServiceAccount(console, "bot");
  const testkit::IssuedKey token = NewToken(console, bot, "bot token");
  Caller admin = console.As(console.NewUser("adam", "Admin"));
};
ON_ALL_DATABASES(ServiceAccountsAPITest);

TEST_P(ServiceAccountsAPITest, AnAccountIsCreatedChangedAndDeleted) {
  const Answer created = admin.Post(Root, R"({"name":"Night Shift","role":"editor","isDisabled":true})");
  // The fixture made bot first and adam second, both as rows of the user table, so the next id is
  // bot + 2.
  const int64_t id = bot + 2;
  EXPECT_EQ(created.Status, 201);
  // The whole body is compared as text here, including the order of its members. The request says
  // "editor", and the answer gives the role's proper spelling, "Editor".
  EXPECT_EQ(created.Body, text::Format(R"({"id":%d,"name":"Night Shift","login":"sa-night-shift","orgId":1,)"
                                       R"("isDisabled":true,"role":"Editor","tokens":0,"avatarUrl":""})",
                                       id));

  // Each change is applied on top of the one before, so a profile also shows that the fields left
  // out of the request kept their values. The second row shows that a new name leaves the login as
  // it was.
  const std::pair<std::string, std::string_view> changes[] = {
      {"{}", R"({"name":"Night Shift","role":"Editor","isDisabled":true})"},
      {R"({"name":"Day"})", R"({"name":"Day","login":"sa-night-shift","role":"Editor","isDisabled":true})"},
      {R"({"isDisabled":false})", R"({"name":"Day","role":"Editor","isDisabled":false})"},
      {R"({"role":"Admin"})", R"({"name":"Day","role":"Admin","isDisabled":false,"teams":null})"},
  };
  // The answer to the change is put together in memory, so a separate GET checks that the same
  // values were stored.
  for (const auto& [change, profile] : changes) {
    EXPECT_THAT(admin.Patch(Path(id), change),
                Answered(200, text::Format(R"({"message":"Service account updated","id":%d,"serviceaccount":%s})", id,
                                           profile)));
    EXPECT_THAT(admin.Get(Path(id)), Answered(200, profile));
  }
  // In a profile a count of zero is left out, though the answer to the creation shows it. The
  // permissions are left out unless the request asks for them.
  EXPECT_THAT(admin.Get(Path(id)).Body, testing::AllOf(Not(HasSubstr("tokens")), Not(HasSubstr("accessControl"))));
  // The clock has not been moved since the fixture was built, so the creation time of bot equals
  // the current time. Its one token makes the count appear.
  EXPECT_THAT(admin.Get(Path(bot, "?accesscontrol=true")),
              Answered(200, text::Format(R"({"role":"Viewer","tokens":1,"avatarUrl":"%s","createdAt":%s,)"
                                         R"("accessControl":{"serviceaccounts:delete":true}})",
                                         dtos::GetGravatarUrlWithDefault(*graph.Cfg, "", "bot"),
                                         MUST(json::Marshal(console.Clock.Now().Local())))));

  // The second request shows that the account is really gone, and not just that the deletion was
  // answered.
  EXPECT_THAT(admin.Delete(Path(id)), Says(200, "Service account deleted"));
  EXPECT_THAT(admin.Get(Path(id)), Says(404, "Failed to retrieve service account"));
}

TEST_P(ServiceAccountsAPITest, RefusesBadRequests) {
  const std::string tokens = Path(bot, "/tokens");
  const std::string named = R"({"name":"x"})";
  // An id that exists in the user table but is no service account. The routes must treat it like
  // an unknown id.
  const int64_t person = console.Admin().ID;
  // Some rows depend on the order of the checks. "BOT" leads to the login "sa-bot", which bot
  // already has, so a name in other letters is still a duplicate. "/x/revert/x" has two bad ids
  // and must complain of the key, while "/x/revert/1" gets as far as the account.
  const struct {
    const char* method;
    std::string path;
    std::string body;
    int status;
    std::string_view message;
  } cases[] = {
      {"POST", Root, "{}", 400, "Bad request data"},
      {"POST", Root, R"({"name":"x","role":"Boss"})", 400, "Bad request data"},
      {"POST", Root, R"({"name":"BOT"})", 400, "Failed to create service account"},
      {"GET", Root + "/x", "", 400, "Service Account ID is invalid"},
      {"GET", Path(person), "", 404, "Failed to retrieve service account"},
      {"GET", Path(std::numeric_limits<int64_t>::max()), "", 404, "Failed to retrieve service account"},
      {"PATCH", Root + "/x", named, 400, "Service Account ID is invalid"},
      {"PATCH", Path(bot), "[", 400, "Bad request data"},
      {"PATCH", Path(person), R"({"role":"Viewer"})", 404, "Failed to retrieve service account"},
      {"DELETE", Root + "/x", "", 400, "Service account ID is invalid"},
      {"DELETE", Path(person), "", 500, "Service account deletion error"},
      {"GET", Root + "/x/tokens", "", 400, "Service Account ID is invalid"},
      {"POST", Path(person, "/tokens"), named, 404, "Failed to retrieve service account"},
      {"POST", tokens, "{}", 400, "Bad request data"},
      {"POST", tokens, R"({"name":"x","secondsToLive":-1})", 400, "invalid SecondsToLive value"},
      {"POST", tokens, R"({"name":"bot token"})", 409,
       "service account token with given name already exists in the organization"},
      {"DELETE", tokens + "/x", "", 400, "Token ID is invalid"},
      {"DELETE", tokens + "/99", "", 404, "Failed to delete service account token"},
      {"POST", Root + "/migrate/x", "", 400, "Key ID is invalid"},
      {"POST", Root + "/migrate/1", "", 500, "Error converting API key"},
      {"POST", Root + "/x/revert/x", "", 400, "key ID is invalid"},
      {"POST", Root + "/x/revert/1", "", 400, "service account ID is invalid"},
      {"POST", Path(bot, "/revert/99"), "", 500, "error reverting to API key"},
  };
  // All rows share one console, so none may succeed in changing it: the conflict over "bot token",
  // for instance, needs the fixture's token to be there still.
  for (const auto& [method, path, body, status, message] : cases) {
    EXPECT_THAT(admin.Do(method, path, body), Says(status, message)) << method << " " << path << " " << body;
  }
}

TEST_P(ServiceAccountsAPITest, SearchesInPagesAndByFilters) {
  // "Robot" contains "bot", so a search for "BOT" must find this account too, whatever the case of
  // the letters.
  const int64_t stale = NewServiceAccount(console, "Stale Robot");
  NewToken(console, stale, "expired", 1);
  NewToken(console, stale, "lasting");
  NewToken(console, bot, "expires now", 2);
  ASSERT_THAT(admin.Post(Root, R"({"name":"asleep","isDisabled":true})"), Answered(201));
  // The name would match the search for "BOT", so the totals below also show that the other
  // organisation's accounts are left out.
  NewServiceAccount(console, "foreign bot", "Viewer", console.NewOrg("Other"));
  // After two seconds the token with a life of 1 is past its expiry, while the one with a life of
  // 2 expires at this very second. The store compares with "less than", so only Stale Robot counts
  // as having an expired token.
  console.Clock.Advance(2s);

  // With three accounts and two to a page, page 2 holds just the third, but the total stays 3. A
  // negative page is taken as the first, and the largest possible number gives an empty page
  // although its offset would not fit into 64 bits. When both filters are given, the one for
  // disabled accounts wins: asleep has no tokens at all.
  const std::pair<std::string, std::string_view> cases[] = {
      {"", R"({"totalCount":3,"page":1,"perPage":1000,"serviceAccounts":[{"name":"asleep","tokens":0,"isDisabled":true},
               {"name":"bot","login":"sa-bot","role":"Viewer","orgId":1},{"name":"Stale Robot","tokens":2}]})"},
      {"perpage=2&page=2", R"({"totalCount":3,"page":2,"perPage":2,"serviceAccounts":[{"name":"Stale Robot"}]})"},
      {"perpage=1&page=-4", R"({"page":1,"serviceAccounts":[{"name":"asleep"}]})"},
      {"page=9223372036854775807", R"({"totalCount":3,"serviceAccounts":[]})"},
      {"query=BOT", R"({"totalCount":2,"serviceAccounts":[{"name":"bot"},{"name":"Stale Robot"}]})"},
      {"expiredTokens=true", R"({"totalCount":1,"serviceAccounts":[{"name":"Stale Robot"}]})"},
      {"expiredTokens=true&disabled=true", R"({"totalCount":1,"serviceAccounts":[{"name":"asleep"}]})"},
      {"query=sa-bot&accesscontrol=true", R"({"serviceAccounts":[{"accessControl":{"serviceaccounts:write":true}}]})"},
  };
  for (const auto& [query, found] : cases) {
    EXPECT_THAT(admin.Get(Root + "/search?" + query), Answered(200, found)) << query;
  }
}

TEST_P(ServiceAccountsAPITest, ListsTokensWithTheirExpiryAndWithoutTheirSecrets) {
  const std::string tokens = Path(bot, "/tokens");
  // The lifetimes lie on both sides of the seven days within which the remaining seconds are
  // given. The last one is the largest number there is, so adding it to the present time must not
  // wrap round into the past.
  for (const auto& [name, seconds] : {std::pair<const char*, int64_t>{"expired", 1},
                                      {"in 3 days", 3 * 86400},
                                      {"in 8 days", 8 * 86400},
                                      {"last", std::numeric_limits<int64_t>::max()}}) {
    const Answer made = admin.Post(tokens, text::Format(R"({"name":"%s","secondsToLive":%d})", name, seconds));
    EXPECT_THAT(made, Answered(200, text::Format(R"({"name":"%s"})", name)));
    // The answer to the creation has to carry the key's text, which the list further down must not
    // show.
    EXPECT_THAT(made.Body, testing::ContainsRegex(R"("key":"vxsa_[0-9A-Za-z]{32}_[0-9a-f]{8}")"));
  }
  // Taken before the clock moves, since the expiry is counted from the moment of creation.
  const std::string expiry = MUST(json::Marshal((console.Clock.Now() + 1s).Local()));
  // Revoking keeps the token in the list, marked as revoked, which deleting it would not.
  ASSERT_OK(graph.ServiceAccountStore->RevokeServiceAccountToken(ctx, 1, bot, token.ID));
  // One and a half seconds put the first token half a second past its expiry. Three days are
  // 259200 seconds, of which 259198.5 remain.
  console.Clock.Advance(1500ms);

  const Answer listed = admin.Get(tokens);
  EXPECT_THAT(listed, Answered(200, text::Format(R"([
      {"id":%d,"name":"bot token","lastUsedAt":null,"expiration":null,"secondsUntilExpiration":0,"isRevoked":true},
      {"name":"expired","expiration":%s,"secondsUntilExpiration":0,"hasExpired":true,"isRevoked":false},
      {"name":"in 3 days","secondsUntilExpiration":259198.5,"hasExpired":false},
      {"name":"in 8 days","secondsUntilExpiration":0,"hasExpired":false},
      {"name":"last","secondsUntilExpiration":0,"hasExpired":false}])",
                                                 token.ID, expiry)));
  // Looks for the bare word, so a member for the hash would fail here as well as one for the
  // secret.
  EXPECT_THAT(listed.Body, Not(HasSubstr("key")));
  // An account that doesn't exist has an empty list, not a 404.
  EXPECT_THAT(admin.Get(Path(99, "/tokens")), Answered(200, "[]"));
}

TEST_P(ServiceAccountsAPITest, EachRouteNeedsItsActionOnItsAccount) {
  // No account has this id, so the permissions granted on it must open none of the routes that
  // name an account.
  const std::string elsewhere = text::Format("serviceaccounts:id:%d", bot + 100);
  const testkit::Account near = console.NewUser("near");
  Grant(*graph.SQLStore, {.UserID = near.ID},
        Allow({"serviceaccounts:read", "serviceaccounts:write", "serviceaccounts:delete"}, elsewhere));
  Caller nearMiss = console.As(near);
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  Caller stranger = console.Stranger();

  // The editor has no grant for these actions, so a refusal of hers must also say which action was
  // missing.
  for (const Route& route : Routes) {
    SCOPED_TRACE(text::Format("%s %s", route.method, route.path));
    const Answer denied = Call(editor, route);
    EXPECT_THAT(denied, Answered(403));
    EXPECT_THAT(denied.Body, HasSubstr(std::string(route.action)));
    EXPECT_THAT(Call(stranger, route), Answered(403));
    // Only a route with an account in its path can tell one scope from another. The search, for
    // one, lets this caller in.
    if (std::string_view(route.path).contains("{id}")) {
      EXPECT_THAT(Call(nearMiss, route), Answered(403));
    }
  }
  // The scope works as a filter here: the caller may search, but bot isn't among the accounts that
  // she may read.
  EXPECT_THAT(nearMiss.Get(Root + "/search"), Answered(200, R"({"totalCount":0,"serviceAccounts":[]})"));
}

TEST_P(ServiceAccountsAPITest, ACreatorAdministersHerAccountButGivesNoHigherRole) {
  const testkit::Account edna = console.NewUser("edna", "Editor");
  // She may create accounts but holds nothing on any existing one, so whatever she can do with
  // hers below comes from creating it.
  Grant(*graph.SQLStore, {.UserID = edna.ID}, Allow({"serviceaccounts:create"}));
  Caller editor = console.As(edna);
  const std::string_view tooHigh = "can not assign a role higher than user's role";
  // The refusal must leave nothing behind, or the next request, with the same name, would be a
  // duplicate.
  EXPECT_THAT(editor.Post(Root, R"({"name":"hers","role":"Admin"})"), Says(403, tooHigh));
  ASSERT_THAT(editor.Post(Root, R"({"name":"hers","role":"Editor"})"), Answered(201));

  const int64_t hers = MUST(graph.ServiceAccountStore->RetrieveServiceAccountIdByName(ctx, 1, "hers"));
  // The total of 1 shows that she can read her own account but still not bot.
  EXPECT_THAT(editor.Get(Root + "/search"), Answered(200, R"({"totalCount":1,"serviceAccounts":[{"name":"hers"}]})"));
  // She may write to this account, so it is the check of the role that refuses, with the same
  // message as at creation.
  EXPECT_THAT(editor.Patch(Path(hers), R"({"role":"Admin"})"), Says(403, tooHigh));
  EXPECT_THAT(editor.Delete(Path(hers)), Answered(200));

  // A program is granted nothing on what it creates.
  const int64_t chief = NewServiceAccount(console, "chief", "Admin");
  // Runs once with an account's token and once with a plain key. The key's id serves as the new
  // account's name, which keeps the two names apart.
  for (const auto& key : {NewToken(console, chief, "chief"), NewPlainKey(console, "plain", "Admin")}) {
    const std::string name = std::to_string(key.ID);
    ASSERT_THAT(console.Stranger().WithBearer(key.Secret).Post(Root, R"({"name":")" + name + R"("})"), Answered(201));
    const int64_t made = MUST(graph.ServiceAccountStore->RetrieveServiceAccountIdByName(ctx, 1, name));
    // A grant to the creator would be a row with the scope of the new account, so there must be
    // none.
    EXPECT_EQ(MUST(graph.SQLStore->NewSession(ctx)
                       .Table("permission")
                       .Where("scope = ?", text::Format("serviceaccounts:id:%d", made))
                       .Count()),
              0);
  }
}

TEST_P(ServiceAccountsAPITest, WithoutItsCreatorsPermissionsNoAccountIsCreated) {
  // Without this table the permissions can't be set, which makes creation fail after the account's
  // rows have been written.
  MUST(graph.SQLStore->NewSession(ctx).Exec("ALTER TABLE team_role RENAME TO away"));
  EXPECT_THAT(admin.Post(Root, R"({"name":"new"})"),
              Says(500, "Failed to set permissions for service account creator"));
  MUST(graph.SQLStore->NewSession(ctx).Exec("ALTER TABLE away RENAME TO team_role"));
  // Only bot is counted, so the transaction took the half-made account back. The next request can
  // therefore use the same name.
  EXPECT_THAT(admin.Get(Root + "/search"), Answered(200, R"({"totalCount":1})"));
  EXPECT_THAT(admin.Post(Root, R"({"name":"new"})"), Answered(201));
}

TEST_P(ServiceAccountsAPITest, RevertingGivesAKeyNoRoleAboveTheCallers) {
  const testkit::IssuedKey key = NewPlainKey(console, "old", "Admin");
  // Turns the key into a token of a new account, whose name is made from the key's.
  ASSERT_THAT(admin.Post(Root + "/migrate"), Answered(200));
  const int64_t demoted = MUST(graph.ServiceAccountStore->RetrieveServiceAccountIdByName(ctx, 1, "sa-autogen-old"));
  // Lowers the account's role but not the one that the key was issued with.
  ASSERT_THAT(admin.Patch(Path(demoted), R"({"role":"Viewer"})"), Answered(200));
  const testkit::Account edna = console.NewUser("edna", "Editor");
  Grant(*graph.SQLStore, {.UserID = edna.ID}, Allow({"serviceaccounts:delete"}, "serviceaccounts:*"));
  Caller editor = console.As(edna);

  const std::string revert = Path(demoted, text::Format("/revert/%d", key.ID));
  // The account is only a Viewer by now, which an Editor could give. The refusal comes from the
  // Admin role that the key would get back.
  EXPECT_THAT(editor.Post(revert), Says(403, "can not assign a role higher than user's role"));
  // The refused request changed nothing: the key still acts for the demoted account, and a Viewer
  // may not search.
  EXPECT_THAT(console.Stranger().WithBearer(key.Secret).Get(Root + "/search"), Answered(403));
  // The same caller may revert a token of bot, whose role of Viewer is below her own.
  EXPECT_THAT(editor.Post(Path(bot, text::Format("/revert/%d", token.ID))), Answered(200));
  EXPECT_THAT(admin.Post(revert), Answered(200));
}

TEST_P(ServiceAccountsAPITest, AProgramHasOnlyItsRoleAndOnlyInItsOwnOrganisation) {
  const int64_t other = console.NewOrg("Other");
  // The header asks for the first organisation, whichever one the key belongs to.
  const auto asking = [&](const testkit::IssuedKey& key) {
    return console.Stranger().WithBearer(key.Secret).With("X-Zephrin-Org-Id", "1");
  };
  // The token is that of the very account that the routes name.
  Caller lowly[] = {asking(token), asking(NewPlainKey(console, "editor", "Editor"))};
  for (Caller& caller : lowly) {
    for (const Route& route : Routes) {
      EXPECT_THAT(Call(caller, route), Answered(403)) << route.method << " " << route.path;
    }
  }
  // Both have the highest role, but in the other organisation, so a refusal here can't be due to
  // the role.
  Caller foreign[] = {asking(NewToken(console, NewServiceAccount(console, "chief", "Admin", other), "chief", 0, other)),
                      asking(NewPlainKey(console, "plain", "Admin", 0, other))};
  for (Caller& caller : foreign) {
    // The account is looked up in the key's own organisation in spite of the header, so it isn't
    // found.
    EXPECT_THAT(caller.Post(Path(bot, "/tokens"), R"({"name":"mine"})"), Answered(404));
    // The answer comes from the other organisation, whose only account is chief.
    EXPECT_THAT(caller.Get(Root + "/search"), Answered(200, R"({"serviceAccounts":[{"name":"chief"}]})"));
  }
}

TEST_P(ServiceAccountsAPITest, AnAdminOfAnotherOrganisationGetsNothing) {
  // A key that "/migrate" would turn into a service account if it reached beyond the caller's
  // organisation.
  const int64_t plain = NewPlainKey(console, "plain").ID;
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  // The same person asking for an organisation that she isn't a member of: every route refuses,
  // whereas without the header some succeed in her own.
  Caller intruder = outsider.With("X-Zephrin-Org-Id", "1");
  for (const Route& route : Routes) {
    SCOPED_TRACE(text::Format("%s %s", route.method, route.path));
    const Answer answer = Call(outsider, route);
    EXPECT_THAT(answer, Answered(route.statusForOutsider));
    EXPECT_THAT(answer.Body, Not(HasSubstr("bot")));
    EXPECT_THAT(Call(intruder, route), Answered(403));
  }
  // The walk through the routes included deleting the account and its token, so both must still be
  // there. The outsider's migration must have set no flag for this organisation either.
  EXPECT_THAT(admin.Get(Path(bot)), Answered(200, R"({"name":"bot","tokens":1})"));
  EXPECT_THAT(admin.Get(Root + "/migrationstatus"), Answered(200, R"({"migrated":false})"));
  EXPECT_FALSE(MUST(graph.APIKeys->GetApiKeyById(ctx, {plain})).ServiceAccountId);
}

TEST_P(ServiceAccountsAPITest, TheFlagsAreWrittenOrTheAnswerIsAFailure) {
  EXPECT_THAT(admin.Post(Root + "/hideApiKeys"), Says(200, "API keys hidden"));
  // The flag is kept per organisation, as the text "1".
  EXPECT_EQ(MUST(graph.KVStore->Get(ctx, 1, "serviceaccounts", "hideApiKeys")), "1");
  // Hiding the tab and migrating the keys are recorded separately, so the first must not look like
  // the second.
  EXPECT_THAT(admin.Get(Root + "/migrationstatus"), Answered(200, R"({"migrated":false})"));
  EXPECT_THAT(admin.Post(Root + "/migrate"), Says(200, "API keys migrated to service accounts"));
  EXPECT_THAT(admin.Get(Root + "/migrationstatus"), Answered(200, R"({"migrated":true})"));

  // Makes each reading and writing of a flag fail. It comes last because the table isn't restored.
  MUST(graph.SQLStore->NewSession(ctx).Exec("DROP TABLE kv_store"));
  EXPECT_THAT(admin.Post(Root + "/hideApiKeys"), Says(500, "Internal server error"));
  EXPECT_THAT(admin.Post(Root + "/migrate"), Says(500, "Internal server error"));
  EXPECT_THAT(admin.Get(Root + "/migrationstatus"), Says(500, "Internal server error"));
}

// The same set-up with a limit of 3600 seconds, one hour, on the life of a key.
class LimitedTokensTest : public ServiceAccountsAPITest {
 protected:
  LimitedTokensTest() : ServiceAccountsAPITest("[auth]\napi_key_max_seconds_to_live = 3600") {}
};
ON_ALL_DATABASES(LimitedTokensTest);

TEST_P(LimitedTokensTest, ATokenMustExpireWithinTheLimit) {
  const auto create = [&](int seconds) {
    return admin.Post(Path(bot, "/tokens"), text::Format(R"({"name":"x","secondsToLive":%d})", seconds));
  };
  // Without a limit, 0 stands for a token that never expires. With one it has to be refused.
  EXPECT_THAT(create(0), Says(400, "Number of seconds before expiration should be set"));
  EXPECT_THAT(create(3601), Says(400, "Number of seconds before expiration is greater than the global limit"));
  EXPECT_THAT(create(-1), Says(400, "invalid SecondsToLive value"));
  // The limit itself is allowed: 3600 passes, and 3601 is one second too many.
  EXPECT_THAT(create(3600), Answered(200));
}

// The same set-up with access control switched off, so that the guards go by the caller's role
// alone.
class LegacyGuardsTest : public ServiceAccountsAPITest {
 protected:
  LegacyGuardsTest() : ServiceAccountsAPITest("[rbac]\nenabled = false") {}
};
ON_ALL_DATABASES(LegacyGuardsTest);

TEST_P(LegacyGuardsTest, TheRoleInTheOrganisationDecides) {
  const testkit::Account edna = console.NewUser("edna", "Editor");
  // These grants would open several of the routes if access control were on. Here they must make
  // no difference.
  Grant(*graph.SQLStore, {.UserID = edna.ID},
        Allow({"serviceaccounts:read", "serviceaccounts:write"}, "serviceaccounts:*"));
  Caller editor = console.As(edna);
  Caller viewer = console.Stranger().WithBearer(token.Secret);
  for (const Route& route : Routes) {
    SCOPED_TRACE(text::Format("%s %s", route.method, route.path));
    EXPECT_THAT(Call(editor, route), Answered(403));
    EXPECT_THAT(Call(viewer, route), Answered(403));
  }

  // A program with the role of Admin passes the same guard as a person.
  Caller chief =
      console.Stranger().WithBearer(NewToken(console, NewServiceAccount(console, "chief", "Admin"), "chief").Secret);
  EXPECT_THAT(admin.Post(Root, R"({"name":"new"})"), Answered(201));
  const Answer found = chief.Get(Root + "/search?accesscontrol=true");
  // The three are bot, chief and the account just created.
  EXPECT_THAT(found, Answered(200, R"({"totalCount":3})"));
  // The request asks for the permissions, but there are none to tell of in this mode.
  EXPECT_THAT(found.Body, Not(HasSubstr("accessControl")));
}

}  // namespace
}  // namespace lumeris::serviceaccounts::api
