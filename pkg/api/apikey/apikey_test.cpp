/*
 * Runs the key routes end to end against a console, on each database. The first fixture has access
 * control on and offers an editor and an admin; its tests follow a key from creation to deletion,
 * try bodies that must be refused, and check that keys stay within their organisation. The second
 * starts the console with access control off, a lifetime limit and a quota, settings it passes
 * through the first one's constructor.
 */
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/components/apikeygen/apikeygen.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/serviceaccounts/testkit/keys.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testing::Not;
using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

const std::string Root = "/api/auth/keys";

std::string Path(int64_t id) {
  return text::Format("%s/%d", Root, id);
}

class APIKeyAPITest : public testkit::ConsoleTest {
 protected:
  explicit APIKeyAPITest(std::string settings = "") : ConsoleTest(std::move(settings)) {}

  const Account edna = console.NewUser("edna", "Editor");
  Caller editor = console.As(edna);
  Caller admin = console.As(console.NewUser("adam", "Admin"));
};
ON_ALL_DATABASES(APIKeyAPITest);

TEST_P(APIKeyAPITest, AKeyOpensTheAPIUntilItExpiresOrIsDeleted) {
  const Answer made = admin.Post(Root, R"({"name":"robot","role":"Viewer"})");
  ASSERT_THAT(made, Answered(200, R"({"name":"robot"})"));
  const std::string secret = made.Json()["key"].String();
  const apikeygen::ApiKeyJson claims = MUST(apikeygen::Decode(secret));
  EXPECT_EQ(claims.Name, "robot");
  EXPECT_EQ(claims.OrgId, 1);
  Caller robot = console.Stranger().WithBearer(secret);
  EXPECT_THAT(robot.Get("/api/user/preferences"), Answered(200));
  EXPECT_THAT(robot.Get(Root), Answered(403));

  ASSERT_THAT(admin.Post(Root, R"({"name":"brief","role":"Editor","secondsToLive":60})"), Answered(200));
  // The test's clock stands still between calls to Advance, so the expiry can be worked out
  // exactly.
  const std::string expiration = MUST(json::Marshal((console.Clock.Now() + 60s).Local()));
  const Answer listed = admin.Get(Root);
  EXPECT_THAT(listed, Answered(200, text::Format(R"([{"name":"brief","role":"Editor","expiration":%s},
                                                     {"name":"robot","role":"Viewer"}])",
                                                 expiration)));
  // Answered lets extra fields pass, so what must be absent is looked for in the raw body.
  EXPECT_EQ(text::Count(listed.Body, "expiration"), 1U);
  EXPECT_THAT(listed.Body, Not(testing::AnyOf(HasSubstr("key"), HasSubstr("accessControl"))));
  // One second past the 60 that brief was given, so the plain list drops it.
  console.Clock.Advance(61s);
  EXPECT_THAT(admin.Get(Root + "?accesscontrol=true"),
              Answered(200, R"([{"name":"robot","accessControl":{"apikeys:read":true,"apikeys:delete":true}}])"));
  EXPECT_THAT(admin.Get(Root + "?includeExpired=true"), Answered(200, R"([{"name":"brief"},{"name":"robot"}])"));

  const int64_t id = made.Json()["id"].AsInt64().value();
  EXPECT_THAT(admin.Delete(Path(id)), Says(200, "API key deleted"));
  EXPECT_THAT(admin.Delete(Path(id)), Says(404, "Failed to delete API key"));
  EXPECT_THAT(admin.Delete(Root + "/x"), Says(400, "id is invalid"));
  EXPECT_THAT(robot.Get("/api/user/preferences"), Answered(401));
}

TEST_P(APIKeyAPITest, RefusesWhatCannotBe) {
  // The editor gets only the create permission, so the refusals below come from behind the route's
  // permission check.
  accesscontrol::testkit::Grant(*console.Services().SQLStore, {.UserID = edna.ID},
                                accesscontrol::Allow({"apikeys:create"}));
  // The order matters: the first case takes the name a, which makes the second a duplicate
  // although its role differs. An empty message means that only the status is checked. The last
  // lifetime is the largest int64_t; added to the current time it would overflow, yet the key must
  // be accepted and be listed as unexpired.
  const struct {
    const char* body;
    int status;
    const char* message;
  } cases[] = {
      {R"({"name":"a","role":"Editor"})", 200, ""},
      {R"({"name":"a","role":"Viewer"})", 409, "API key, organization ID and name must be unique"},
      {R"({"name":"b","role":"Admin"})", 403, "Cannot assign a role higher than user's role"},
      {R"({"name":"b","role":"None"})", 400, "bad request data"},
      {R"({"name":"b"})", 400, "bad request data"},
      {R"({"role":"Viewer"})", 400, "bad request data"},
      {R"({"name":"b","role":"Viewer","secondsToLive":-5})", 400, "negative value for SecondsToLive"},
      {R"({"name":"ever","role":"Viewer","secondsToLive":9223372036854775807})", 200, ""},
  };
  for (const auto& [body, status, message] : cases) {
    EXPECT_THAT(editor.Post(Root, body), *message == '\0' ? Answered(status) : Says(status, message)) << body;
  }
  EXPECT_THAT(admin.Get(Root), Answered(200, R"([{"name":"a"},{"name":"ever"}])"));
}

TEST_P(APIKeyAPITest, KeysBelongToTheAdminsOfTheirOrganisation) {
  const int64_t key = testkit::NewPlainKey(console, "key").ID;
  const int64_t token = testkit::NewToken(console, testkit::NewServiceAccount(console, "bot"), "token").ID;
  const std::tuple<const char*, std::string, const char*> routes[] = {
      {"GET", Root, "apikeys:read"}, {"POST", Root, "apikeys:create"}, {"DELETE", Path(key), "apikeys:delete"}};
  for (const auto& [method, path, action] : routes) {
    // The body {} is no valid key, but POST must answer 403 and not 400, since permission is
    // checked before the body is bound.
    const Answer denied = editor.Do(method, path, "{}");
    EXPECT_THAT(denied, Answered(403)) << action;
    EXPECT_THAT(denied.Body, HasSubstr(action));
    EXPECT_THAT(console.Stranger().Do(method, path, "{}"), Answered(401)) << action;
  }
  // An admin of another organisation passes the permission check there, so it is the organisation
  // in the lookup that hides the key.
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  EXPECT_THAT(outsider.Delete(Path(key)), Says(404, "Failed to delete API key"));
  EXPECT_EQ(outsider.Get(Root).Body, "[]");
  // A service account's token has an id too, but these routes neither delete nor list it.
  EXPECT_THAT(admin.Delete(Path(token)), Says(404, "Failed to delete API key"));
  EXPECT_THAT(admin.Get(Root), Answered(200, R"([{"name":"key"}])"));
}

class LegacyAPIKeysTest : public APIKeyAPITest {
 protected:
  LegacyAPIKeysTest()
      : APIKeyAPITest(
            "[rbac]\nenabled = false\n[auth]\napi_key_max_seconds_to_live = 3600\n"
            "[quota]\nenabled = true\norg_api_key = 1") {}
};
ON_ALL_DATABASES(LegacyAPIKeysTest);

TEST_P(LegacyAPIKeysTest, AdminsMakeKeysWithinTheLimits) {
  const auto create = [](Caller& caller, int seconds) {
    return caller.Post(Root, text::Format(R"({"name":"a","role":"Admin","secondsToLive":%d})", seconds));
  };
  EXPECT_THAT(create(editor, 1), Says(403, "Permission denied"));
  // Keys may go without an expiry only where no maximum is set.
  EXPECT_THAT(create(admin, 0), Says(400, "Number of seconds before expiration should be set"));
  EXPECT_THAT(create(admin, 3601), Says(400, "Number of seconds before expiration is greater than the global limit"));
  EXPECT_THAT(create(admin, -5), Says(400, "negative value for SecondsToLive"));
  // Exactly the maximum is allowed. This key also uses up the quota of one, and as the quota is
  // checked before the handler, the next attempt meets it rather than the duplicate name.
  EXPECT_THAT(create(admin, 3600), Answered(200));
  EXPECT_THAT(create(admin, 3600), Says(403, "api_key Quota reached"));
}

}  // namespace
}  // namespace lumeris::api
