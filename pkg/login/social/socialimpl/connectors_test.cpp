/*
 * Runs each provider's connector against a TLS server inside the test process and compares what it
 * reports about a user with one line of text. A test hands a provider and a table of cases to the
 * fixture, which for each case loads the scripted answers, builds a fresh service from the
 * settings and asks the connector for the user. The script and the expected authorization are
 * shared with the server's handler under a mutex. The log capture lasts for the whole test, so
 * checks made after the table see the lines of all its cases. Reading an ID token is also tested
 * alone, with payloads that Python compresses.
 */
#include "base/crypto/encoding.h"
#include "base/http/testkit/test_server.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/login/social/connector.h"
#include "pkg/login/social/socialimpl/id_token.h"
#include "pkg/login/social/socialimpl/service.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::social {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Encodes header and claims as they are, byte by byte, so the claims may also be compressed data.
// The last part is the same for every token; `Expect` searches the log for it to notice a token
// that was written there.
std::string Token(std::string_view claims, std::string_view header = R"({"alg":"RS256"})") {
  const auto encode = [](std::string_view part) { return crypto::Base64Encode(part, crypto::Base64::UrlUnpadded); };
  return text::Concat(encode(header), ".", encode(claims), ".c2lnbmF0dXJl");
}

// One answer of the server. `Serve` picks the first entry whose target equals the request's, so
// the order matters only between entries with the same target.
struct Scripted {
  /// The path with its query.
  std::string Target;
  std::string Body;
  int Status = http::StatusOK;
  // Sent as the "Link" field, which is how a list names its next page. It is set even when empty.
  std::string Link{};
};

/// "{host}" stands for the address of the provider in all texts.
struct Case {
  // Goes after the lines that `Outcome` writes for the provider's section. A case can therefore
  // add keys there, or open another section, as the AzureAD test does with "[users]".
  std::string Settings;
  /// The ID token's claims; when empty, there is no ID token.
  std::string Claims;
  // A request for a target that isn't listed gets status 404 and "nothing here". An outcome with
  // that text thus shows that an unlisted address was asked.
  std::vector<Scripted> Answers;
  /// "id|name|email|login|role|server administrator|groups", "error: text" or, for the user's eyes, "shown: text".
  testing::Matcher<std::string> Outcome;
};

class Connectors : public testing::Test {
 protected:
  // A case that doesn't match is reported with its settings and claims, and the next ones still
  // run.
  void Expect(std::string_view provider, std::initializer_list<Case> cases) {
    for (const Case& test : cases) {
      EXPECT_THAT(Outcome(provider, test), test.Outcome) << test.Settings << "\n" << test.Claims;
    }
    // Looks through all lines captured so far for the last part of the tokens from `Token`. A
    // connector that logs a whole ID or access token fails here, whatever its outcome.
    EXPECT_THAT(log.Lines(), testing::Not(testing::Contains(HasSubstr("c2lnbmF0dXJl"))));
  }

  // One capture serves all cases of a test, so the counts that tests take from it are sums over
  // their tables.
  const testkit::LogCapture log;
  // Has claims of its own because some cases read them: the generic connector can be told to take
  // it as the ID token, and AzureAD takes the tenant from it when the ID token names none.
  // `Script` and `Outcome` read it anew for each case, so a test may change it between two calls
  // of `Expect`.
  std::string accessToken = Token(R"({"tid":"of-access","email":"access@x"})");

 private:
  // The script has to be in place before the connector sends its first request. Service and
  // connector are made anew for each case and are gone at its end, so neither carries anything
  // over to the next.
  std::string Outcome(std::string_view provider, const Case& test) {
    Script(test.Answers);
    // The server's own root certificate is configured as the CA, for the connector's client has to
    // accept its TLS certificate. `Filled` runs over the finished text and so also reaches a
    // "{host}" in the settings of the case.
    const setting::Cfg cfg = testkit::LoadCfg(
        Filled(text::Format("[auth.%s]\nenabled = true\napi_url = https://{host}/api\ntls_client_ca = %s\n%s", provider,
                            roots, test.Settings)));
    const std::unique_ptr<Service> social = ProvideService(cfg, clock);
    const SocialConnector& connector = *MUST(social->GetConnector(provider));
    // Without claims the field is a number instead of being left out, so the connectors also have
    // to cope with an `id_token` that isn't a text.
    const json::Value idToken = test.Claims.empty() ? json::Value(7) : json::Value(Token(Filled(test.Claims)));
    // The access token is given twice: as the credential for requests, and among the extra fields,
    // where `id_token_attribute_name = access_token` finds it.
    const oauth2::Token token{.AccessToken = accessToken,
                              .Extra = json::Value::Object({{"id_token", idToken}, {"access_token", accessToken}})};
    const Result<BasicUserInfo> user =
        connector.UserInfo({}, connector.Authorized(MUST(social->GetOAuthHttpClient(provider)), token), token);
    // The prefix depends on the type of the error and not on its text. Missing team membership has
    // the same words for the generic connector and GitHub, but comes out as "error: " for the
    // first and "shown: " for the second.
    if (!user) {
      return text::Concat(user.Err().As<Error>() != nullptr ? "shown: " : "error: ", user.Err().Text());
    }
    // An absent administrator flag becomes an empty field, which differs from "false":
    // "||e|e|Admin||" leaves the flag open, while "||e|e|Super User|false|" denies it.
    return text::Join(
        {user->Id, user->Name, user->Email, user->Login, user->Role.String(),
         user->IsZephrinAdmin ? text::FormatBool(*user->IsZephrinAdmin) : "", text::Join(user->Groups, " ")},
        "|");
  }

  // Takes the lock because `Serve` reads the same members. The expected header is computed here,
  // so that it follows a changed `accessToken`.
  void Script(const std::vector<Scripted>& answers) {
    const std::scoped_lock lock(mutex);
    script = answers;
    authorization = "Bearer " + accessToken;
  }

  // Checks each request before answering it. A wrong header, method or body fails the test even if
  // the outcome of the case would match.
  void Serve(http::ResponseWriter& writer, const http::Request& request) {
    // The body is read before the lock is taken, so the mutex isn't held while waiting for the
    // client.
    const std::string body = request.Body ? MUST(io::ReadAll(*request.Body)) : "";
    const std::scoped_lock lock(mutex);
    EXPECT_EQ(request.Header.Get("Authorization"), authorization);
    // Joining method and body checks both at once: a GET must have no body, and a target that ends
    // in "Objects", as AzureAD's group queries do, needs a POST with exactly this JSON.
    EXPECT_EQ(request.Method + body,
              request.RequestURI.ends_with("Objects") ? R"(POST{"securityEnabledOnly":false})" : "GET");
    // The target is compared with its query. "/api/teams?per_page=100" is found only if the
    // connector asks for that page size.
    const auto found = std::ranges::find(script, request.RequestURI, &Scripted::Target);
    const Scripted answer = found != script.end() ? *found : Scripted{"", "nothing here", http::StatusNotFound};
    // The header fields precede the status, since they go out with it. The host is the one the
    // client asked for, so the next page leads back to this server.
    writer.Header().Set("Link", text::ReplaceAll(answer.Link, "{host}", request.Host));
    writer.WriteHeader(answer.Status);
    // The result of writing is dropped, for a client may stop reading a body that is too large,
    // and that isn't a failure of the test.
    writer.Write(answer.Body).Ignore();
  }

  std::string Filled(std::string_view text) const { return text::ReplaceAll(text, "{host}", peer.Address()); }

  const testkit::ManualClock clock;
  const testkit::TempFolder folder;
  std::mutex mutex;
  std::vector<Scripted> script;
  std::string authorization;
  // Declared after the mutex, the script and the authorization, which its handler uses. They exist
  // before the first request can come and are destroyed only after the server.
  const http::testkit::TestServer peer = http::testkit::TestServer::WithTLS(
      [this](http::ResponseWriter& writer, http::Request& request) { Serve(writer, request); });
  // Needs both the folder and the server, so it has to stay below them.
  const std::string roots = folder.Write("roots.pem", peer.Root());
};

const std::string NoValidRole = "error: user does not have a valid basic role";
const std::string NotInGroups = "shown: user not a member of one of the required groups";
// This and the other settings end with a line break, so that the tests can join them with "+".
const std::string MayAssignAdmin = "allow_assign_zephrin_admin = true\n";
const std::string Strict = "role_attribute_strict = true\n";

// Claims of the ID token go before the answer of `api_url`, field by field. In the second case the
// name "T" is the token's, but the id is "s2" from the answer because the token's `sub` is a
// number. A wrong type can also spoil the whole source: with `"email":7` the token's name is lost
// too.
TEST_F(Connectors, GenericTakesEachFieldFromTheFirstPlaceThatHasIt) {
  // The paths rank differently per field. The name's path beats a plain `name`, while a plain
  // `login` or `email` beats its path, which in turn beats `username` or `upn`.
  const std::string paths = "login_attribute_path = p.l\nname_attribute_path = p.n\nemail_attribute_path = p.e\n";
  // The letter takes two bytes in UTF-8, so these 190 characters are 380 bytes and show that the
  // limit for an id counts characters. With one more "x" the token's id is passed over, and the
  // answer's id with exactly 190 is taken.
  const std::string longest = text::Repeat("é", 190);
  Expect("generic_oauth",
         {
             {"",
              R"({"sub":"s1","SUB":"no","email":"t@x","preferred_username":"tp"})",
              {{"/api", R"({"sub":"s2","email":"a@x","login":"al","display_name":"A D"})"}},
              "s1|A D|t@x|tp|||"},
             {"",
              R"({"sub":7,"name":"T","display_name":"no"})",
              {{"/api", R"({"sub":"s2","email":"a@x"})"}},
              "s2|T|a@x|a@x|||"},
             {"",
              R"({"sub":")" + longest + R"(x"})",
              {{"/api", R"({"email":"a@x","sub":")" + longest + "\"}"}},
              longest + "||a@x|a@x|||"},
             {paths,
              R"({"name":"no","username":"no","upn":"no@x","p":{"l":"pl","n":"pn","e":"p@x"}})",
              {},
              "|pn|p@x|pl|||"},
             {paths, R"({"login":"l","email":"e@x","p":{"l":"no","n":1,"e":"no"}})", {}, "||e@x|l|||"},
             {"login_attribute_path = (\nname_attribute_path = (",
              R"({"name":"n","username":"u","preferred_username":"no","email":"e@x"})",
              {},
              "|n|e@x|u|||"},
             {"", R"({"attributes":{"email:primary":["1@x","2@x"]},"upn":"no@x"})", {}, "||1@x|1@x|||"},
             {"", R"({"attributes":{"email:primary":[]},"upn":"Ann <u@x>"})", {}, "||u@x|u@x|||"},
             {"", R"({"email":7,"name":"no"})", {{"/api", R"({"email":"a@x"})"}}, "||a@x|a@x|||"},
             {"id_token_attribute_name = access_token", R"({"email":"no@x"})", {}, "||access@x|access@x|||"},
             {"groups_attribute_path = g",
              R"({"email":"e@x","g":[]})",
              {{"/api", R"({"g":["a",1,"b"]})"}},
              "||e@x|e@x|||a b"},
         });
}

// The list of addresses is asked for when neither source gives one; a `upn` such as "DOMAIN\ann"
// doesn't count as an address. Of the four in the first case, 0@x isn't primary, 1@x is
// unverified, and 2@x comes before 3@x. An empty list leaves the email empty without an error. The
// last body is valid JSON, but two bytes above the limit.
TEST_F(Connectors, GenericAsksForAnAddressThatIsPrimaryAndNotUnverified) {
  Expect("generic_oauth",
         {
             {"",
              R"({"upn":"DOMAIN\\ann"})",
              {{"/api/emails", R"([{"email":"0@x"},{"email":"1@x","primary":true,"verified":false},
          {"email":"2@x","primary":true},{"email":"3@x","primary":true}])"}},
              "||2@x|2@x|||"},
             {"",
              "",
              {{"/api/emails", R"({"values":[{"email":"1@x","is_primary":true,"is_confirmed":false},
          {"email":"2@x","is_primary":true,"is_confirmed":true}]})"}},
              "||2@x|2@x|||"},
             {"", "", {{"/api", "<html>"}, {"/api/emails", "[]"}}, "||||||"},
             {"", "", {}, "error: Error getting email address: nothing here"},
             {"", "", {{"/api/emails", "7"}}, StartsWith("error: Error decoding email addresses response: ")},
             {"", "", {{"/api/emails", "[]" + std::string(oauth2::MaxAnswerSize, ' ')}}, HasSubstr("too large")},
         });
}

// A role is matched without regard to case, and an empty one lets the next source decide. An
// unknown role is kept as "Super User" unless the strict setting refuses it. Being server
// administrator also gives the role Admin, but the flag is set only where the settings allow it,
// and stays absent without a role.
TEST_F(Connectors, GenericFindsTheRole) {
  const std::string path = "role_attribute_path = role\n";
  const auto claiming = [](const std::string& role) { return R"({"email":"e","role":")" + role + "\"}"; };
  Expect("generic_oauth",
         {
             {path + Strict, claiming("eDITOR"), {{"/api", claiming("Admin")}}, "||e|e|Editor||"},
             {path + MayAssignAdmin, claiming(""), {{"/api", claiming("zephrinadmin")}}, "||e|e|Admin|true|"},
             {path, claiming("ZephrinAdmin"), {}, "||e|e|Admin||"},
             {path + MayAssignAdmin, claiming("super user"), {}, "||e|e|Super User|false|"},
             {path + MayAssignAdmin, claiming(""), {}, "||e|e|||"},
             {path + Strict, claiming("super user"), {}, NoValidRole},
             {Strict, claiming("Admin"), {}, NoValidRole},
         });
}

TEST_F(Connectors, TheLogTellsWhySomebodyHasNoRole) {
  const std::string claims = R"({"email":"e"})";
  Expect("generic_oauth",
         {
             {"", claims, {}, "||e|e|||"},
             {"role_attribute_path = role", claims, {}, "||e|e|||"},
             {"role_attribute_path = role ||", claims, {}, "||e|e|||"},
             {"role_attribute_path = role", R"({"email":"e","role":"administrator"})", {}, "||e|e|Administrator||"},
             // The search fails in a source without groups.
             {"role_attribute_path = contains(groups, 'a') && 'Admin'",
              claims,
              {{"/api", R"({"groups":["a"]})"}},
              "||e|e|Admin||"},
         });
  // Debug lines and those of other loggers are removed, because the comparison below demands
  // exactly these lines in this order. The third case gives two of them, for the syntax error and
  // for the missing role, and the last case gives none, since the second source has a role.
  std::vector<std::string> lines = log.Lines();
  std::erase_if(lines, [](const std::string& line) {
    return !line.starts_with("logger=oauth.generic_oauth ") || line.contains(" level=debug ");
  });
  const std::string noRole = R"( level=warn msg="No valid role found, skipping role sync. )";
  EXPECT_THAT(lines,
              testing::ElementsAre(
                  HasSubstr(noRole + "Set role_attribute_path"), HasSubstr(noRole + "role_attribute_path finds none."),
                  HasSubstr(R"( level=error msg="Invalid role_attribute_path" error="syntax error)"),
                  HasSubstr(noRole + "role_attribute_path finds none."),
                  HasSubstr(R"( level=warn msg="role_attribute_path finds an invalid role" role=administrator)")));
}

// "Viewer" must mean that somebody is no admin, and not that nobody could say.
const std::string ByGroup = "role_attribute_path = contains(groups[*], 'admins') && 'Admin' || 'Viewer'\n";

// An answer without groups, or a refusal such as 403, counts as having no groups, so the
// expression yields "Viewer". Status 429, 500 or 503 leaves the groups unknown, and then no role
// is reported. Groups in the token make the outage irrelevant, as in the last case.
TEST_F(Connectors, GenericTakesNoRoleFromMissingGroupsThatMayExist) {
  const std::string claims = R"({"email":"e"})";
  const std::string keepsRole = "||e|e|||";
  Expect("generic_oauth",
         {
             {ByGroup + MayAssignAdmin, claims, {{"/api", R"({"groups":["admins"]})"}}, "||e|e|Admin|false|"},
             {ByGroup, claims, {{"/api", "{}"}}, "||e|e|Viewer||"},
             {ByGroup, claims, {{"/api", "", 403}}, "||e|e|Viewer||"},
             {ByGroup + "api_url =\n", claims, {}, "||e|e|Viewer||"},
             {ByGroup + MayAssignAdmin, claims, {{"/api", "", 503}}, keepsRole},
             {ByGroup, claims, {{"/api", "", 429}}, keepsRole},
             {ByGroup + Strict, claims, {{"/api", "", 500}}, NoValidRole},
             {ByGroup, R"({"email":"e","groups":["admins"]})", {{"/api", "", 503}}, "||e|e|Admin||"},
         });
  // The three are the cases with 503, 429 and 500 and no groups in the token. The strict one warns
  // too, although it then fails.
  EXPECT_EQ(log.Find("The provider can't tell the user's groups now, skipping role sync").size(), 3U);
}

TEST_F(Connectors, GenericRequiresTeamsAndOrganisations) {
  const std::string claims = R"({"email":"e"})";
  const std::string admitted = "||e|e|||";
  const std::string noTeam = "error: user not a member of one of the required teams";
  const std::string noOrganization = "error: user not a member of one of the required organizations";
  // Splitting at commas gives the ids "7", "a b,c" and "d": the backslash keeps its comma in the
  // entry, and the spaces around an entry go.
  const std::string byURL = "teams_url = https://{host}/t\nteam_ids = 7, a b\\,c ,d\n";
  // Team ids are split at commas alone, so "1 2" is a single id that no team has, while "a b"
  // names two organisations. A path to the ids finds only texts, which is why the number 7 doesn't
  // match "7". With a `teams_url` but no path no team is found, even if the default address lists
  // one. Logins are compared with their case.
  Expect("generic_oauth",
         {
             {"team_ids = 1, 2", claims, {{"/api/teams", R"([{"id":3},{"id":2}])"}}, admitted},
             {"team_ids = 1 2", claims, {{"/api/teams", R"([{"id":1},{"id":2}])"}}, noTeam},
             {"team_ids = 1", claims, {{"/api/teams", R"([{"id":1}])", 500}}, noTeam},
             {byURL + "team_ids_attribute_path = [*].id", claims, {{"/t", R"([{"id":"a b,c"}])"}}, admitted},
             {byURL + "team_ids_attribute_path = [*].id", claims, {{"/t", R"([{"id":7},{"id":"c"}])"}}, noTeam},
             {byURL, claims, {{"/t", R"(["7"])"}, {"/api/teams", R"([{"id":7}])"}}, noTeam},
             {"allowed_organizations = a b", claims, {{"/api/orgs", R"([{"login":"b"}])"}}, admitted},
             {"allowed_organizations = a b", claims, {{"/api/orgs", R"([{"login":"B"}])"}}, noOrganization},
             {"allowed_organizations = a b", claims, {{"/api/orgs", "{}"}}, noOrganization},
         });
}

TEST(IDToken, IsInflatedWithinALimit) {
  // Takes a Python expression, not the bytes themselves, so 10 MiB of blanks needn't pass through
  // the command line.
  const auto deflated = [](const std::string& expression) {
    return testkit::Run({.Arguments = {"python3", "-c",
                                       "import sys, zlib; sys.stdout.buffer.write(zlib.compress(" + expression + "))"}})
        .Output;
  };
  const std::string zipped = R"({"zip":"DEF"})";
  const std::string claims = deflated("b'{}'");
  EXPECT_EQ(ReadIDTokenPayload(Token(claims, zipped), log::New("test")), "{}");

  // Each token breaks one step of reading, and the message tells which. The first inflates to 10 *
  // 2**20 + 1 bytes, one above the limit. Cutting the compressed claims to four bytes keeps the
  // two of the zlib header, so that fails while inflating, whereas "{}" already fails as a header.
  // A `zip` that is null is refused and not taken as absent.
  const std::pair<std::string, std::string> refused[] = {
      {Token(deflated("b' ' * (10 * 2**20 + 1)"), zipped), "Error decompressing payload"},
      {Token(claims.substr(0, 4), zipped), "Error decompressing payload"},
      {Token("{}", zipped), "Error creating zlib reader"},
      {Token(claims, R"({"zip":"LZW"})"), "Unknown compression algorithm"},
      {Token("{}", R"({"zip":null})"), "Unknown compression algorithm"},
      {Token("{}", "[]"), "Error deserializing header"},
      {"e30.e30=.c2ln", "Error base64 decoding id_token"},
      {"e.e30.c2ln", "Error base64 decoding header"},
      {"e30.e30.", "id_token is not in JWT format"},
  };
  for (const auto& [token, message] : refused) {
    // A new capture for each token, since exactly one line is expected.
    const testkit::LogCapture log;
    EXPECT_EQ(ReadIDTokenPayload(token, log::New("test")), std::nullopt) << message;
    EXPECT_THAT(log.Lines(), testing::ElementsAre(HasSubstr(message)));
  }
}

TEST_F(Connectors, GitHub) {
  const Scripted user{"/api", R"({"id":5,"login":"ann","email":"a@x","name":null})"};
  const Scripted unlisted{"/api", R"({"id":5,"login":"ann","name":"Ann"})"};
  const std::string teams = "/api/teams?per_page=100";
  const Scripted none{teams, "[]"};
  // The middle page is empty but names a next one, so only a missing "next" link may end the walk.
  // It also lists "prev" first, which means that the relation has to be read and not just the
  // first address.
  const std::vector<Scripted> threePages{
      user,
      {teams, R"([{"id":1,"slug":"lone","html_url":"u1"}])", 200, R"(<https://{host}/2>; rel="next")"},
      {"/2", "[]", 200, R"(<https://{host}/1>; rel="prev", <https://{host}/3>; rel="next")"},
      {"/3", R"([{"id":16,"slug":"ops","html_url":"u2","organization":{"login":"o"}}])", 200,
       R"(<https://{host}/2>; rel="prev")"}};
  const std::string byGroup = "role_attribute_path = contains(groups[*], '@o/ops') && 'Editor'\n";
  // The id "0x10" is read as 16 and matches the team on the last page, the "x" beside it does no
  // harm, and "10" stays ten. A team gives its address as a group, and "@o/ops" too if it has an
  // organisation. Unlike the generic connector, this one passes over 1@x, whose entry doesn't say
  // whether it is verified. In the last case the page names itself as the next, and the limit of
  // pages ends the loop.
  Expect("github",
         {
             {byGroup + "team_ids = x, 0x10", "", threePages, "5|ann|a@x|ann|Editor||u1 u2 @o/ops"},
             {"team_ids = 10", "", threePages, "shown: user not a member of one of the required teams"},
             {byGroup + MayAssignAdmin, "", {user, none}, "5|ann|a@x|ann||false|"},
             {byGroup + Strict, "", {user, none}, NoValidRole},
             {"allowed_organizations = o", "", {user, none, {"/api/orgs", R"([{"login":"o"}])"}}, "5|ann|a@x|ann|||"},
             {"allowed_organizations = o",
              "",
              {user, none},
              "shown: user not a member of one of the required organizations"},
             {"",
              "",
              {unlisted,
               none,
               {"/api/emails", R"([{"email":"1@x","primary":true},{"email":"2@x","primary":true,"verified":true},
          {"email":"3@x","primary":true,"verified":false},{"email":"4@x"}])"}},
              "5|Ann|2@x|ann|||"},
             {"", "", {unlisted, none}, "error: Error getting email address: nothing here"},
             {"", "", {}, "error: error getting user info: nothing here"},
             {"", "", {{"/api", R"({"id":"5"})"}}, StartsWith("error: error unmarshalling user info: ")},
             {"",
              "",
              {user, {teams, "[]", 200, "<https://{host}" + teams + R"(>; rel="next")"}},
              "error: error getting user teams: Error getting team memberships: the list has more than 100 pages"},
         });
}

TEST_F(Connectors, GitLab) {
  const Scripted user{"/api/user", R"({"id":5,"username":"ann","email":"a@x","name":"Ann","state":"active"})"};
  const Scripted first{"/api/groups", R"([{"full_path":"a/b"}])", 200, R"(<https://{host}/2>; rel="next")"};
  const Scripted second{"/2", R"([{"full_path":"c"}])"};
  // When the second page is unreadable or gives 502, the groups found so far are reported but no
  // role, since "admins" might have been on it. A 403 is an answer, so the role becomes "Viewer".
  Expect("gitlab",
         {
             {"allowed_groups = c\nrole_attribute_path = groups[1] == 'c' && 'ZephrinAdmin'\n" + MayAssignAdmin,
              "",
              {user, first, second},
              "5|Ann|a@x|ann|Admin|true|a/b c"},
             {ByGroup + MayAssignAdmin, "", {user, first, {"/2", "{}"}}, "5|Ann|a@x|ann|||a/b"},
             {ByGroup + MayAssignAdmin, "", {user, first, {"/2", "", 502}}, "5|Ann|a@x|ann|||a/b"},
             {ByGroup + MayAssignAdmin, "", {user, first, {"/2", "", 403}}, "5|Ann|a@x|ann|Viewer|false|a/b"},
             {"allowed_groups = c", "", {user, first}, NotInGroups},
             {Strict, "", {user}, NoValidRole},
             {"", "", {{"/api/user", R"({"username":"ann","state":"blocked"})"}}, "error: user ann is inactive"},
             {"", "", {}, "error: Error getting user info: nothing here"},
         });
  EXPECT_EQ(log.Find("Error parsing JSON from GitLab API").size(), 1U);
  // The four are the pages with 502 and 403 and two that the script lacks: "/2" in the case with
  // only `first`, and "/api/groups" in the strict case.
  EXPECT_EQ(log.Find("Error getting groups from GitLab API").size(), 4U);
}

// The domain is taken from `hd` and compared without regard to case; "*" accepts whichever domain
// is there but still needs one. An address at corp.org isn't enough, as the refused personal
// account shows. The role settings have no effect here: a strict setting doesn't fail a user
// without a role.
TEST_F(Connectors, Google) {
  const Scripted personal{"/api", R"({"id":"5","name":"Ann","email":"a@corp.org"})"};
  const Scripted hosted{"/api", R"({"id":"5","name":"Ann","email":"a@corp.org","hd":"Corp.org"})"};
  const std::string admitted = "5|Ann|a@corp.org|a@corp.org|||";
  const std::string refused = "shown: required email domain not fulfilled";
  Expect("google", {
                       {Strict + MayAssignAdmin, "", {personal}, admitted},
                       {"hosted_domain = corp.ORG", "", {hosted}, admitted},
                       {"hosted_domain = *", "", {hosted}, admitted},
                       {"hosted_domain = other.org", "", {hosted}, refused},
                       {"hosted_domain = corp.org", "", {personal}, refused},
                       {"hosted_domain = *", "", {personal}, refused},
                       {"", "", {{"/api", "[]"}}, StartsWith("error: Error getting user info: ")},
                   });
}

// Name, id and email come from the ID token, groups and role from the answer, and both are
// required. `preferred_username` stands in for a missing email. A group given as a plain text
// instead of a list is an error.
TEST_F(Connectors, Okta) {
  const std::string claims = R"({"sub":"s","name":"Ann","preferred_username":"p@x"})";
  const Scripted member{"/api", R"({"name":"no","groups":["g"],"role":"viewer"})"};
  Expect("okta",
         {
             {"allowed_groups = g\nrole_attribute_path = role\n" + MayAssignAdmin,
              claims,
              {member},
              "s|Ann|p@x|p@x|Viewer|false|g"},
             {"", R"({"email":"e@x","preferred_username":"no"})", {{"/api", "{}"}}, "||e@x|e@x|||"},
             {"allowed_groups = h", claims, {member}, NotInGroups},
             {Strict, claims, {member}, NoValidRole},
             {"", claims, {}, "error: error getting user info response: nothing here"},
             {"", claims, {{"/api", R"({"groups":"g"})"}}, StartsWith("error: error decoding user info response: ")},
             {"", "", {member}, "error: no id_token found"},
             {"", "{}", {member}, "error: error getting user info: no email found in access token"},
         });
}

// The order in the list doesn't matter and unknown roles are skipped: "Viewer", "editor" and
// "other" give Editor. If nothing known remains, the configured default applies, but the strict
// setting refuses an empty list.
TEST_F(Connectors, AzureADTakesTheHighestRole) {
  const auto claiming = [](const std::string& roles) {
    return R"({"oid":"o","name":"Ann","preferred_username":"e","roles":)" + roles + "}";
  };
  Expect("azuread",
         {
             {Strict + MayAssignAdmin, claiming(R"(["Viewer","editor","other"])"), {}, "o|Ann|e|e|Editor|false|"},
             {MayAssignAdmin, claiming(R"(["Admin","zephrinadmin"])"), {}, "o|Ann|e|e|Admin|true|"},
             {"[users]\nauto_assign_org_role = Editor", claiming(R"(["other"])"), {}, "o|Ann|e|e|Editor||"},
             {Strict, claiming("[]"), {}, NoValidRole},
             {"", claiming("7"), {}, StartsWith("error: error getting claims from id token: ")},
             {"", "", {}, "error: id_token not found"},
             {"", "{}", {}, "error: error getting user info: no email found in access token"},
         });
}

TEST_F(Connectors, AzureADAsksTheGraphForGroupsThatTheTokenLacks) {
  const std::string graph = "graph_host = {host}\n";
  const std::string forced = graph + "force_use_graph_api = true\n";
  const auto claiming = [](const std::string& more) {
    return R"({"oid":"o","email":"e","roles":["Viewer"],)" + more + "}";
  };
  const std::string withGroups = claiming(R"("tid":"t","groups":["claimed"])");
  // Claims that hold no groups but name an endpoint where they can be had.
  const auto referringTo = [&](const std::string& endpoint) {
    return claiming(R"("_claim_names":{"groups":"src"},"_claim_sources":{"src":{"endpoint":")" + endpoint + "\"}}");
  };
  // Made of the tenant and the user's `oid`, here "t" and "o".
  const std::string built = "/v1.0/t/users/o/getMemberObjects";
  const std::string groups = R"({"value":["g1","g2"]})";
  // Groups in the token are used without asking the graph, unless that is forced. An endpoint at
  // graph.windows.net isn't called: the address is built instead, with the tenant "of-access" from
  // the access token, as the claims have none. Status 403 or 500 leaves the user without groups,
  // which then fails `allowed_groups`, while an unreadable answer is an error.
  Expect("azuread",
         {
             {graph + "allowed_groups = claimed", withGroups, {{built, groups}}, "o||e|e|Viewer||claimed"},
             {forced, withGroups, {{built, groups}}, "o||e|e|Viewer||g1 g2"},
             {graph, referringTo("https://{host}/ownObjects"), {{"/ownObjects", groups}}, "o||e|e|Viewer||g1 g2"},
             {graph,
              referringTo("https://graph.windows.net/t"),
              {{"/v1.0/of-access/users/o/getMemberObjects", groups}},
              "o||e|e|Viewer||g1 g2"},
             {forced, withGroups, {{built, groups, 403}}, "o||e|e|Viewer||"},
             {forced + "allowed_groups = g1", withGroups, {{built, groups, 500}}, NotInGroups},
             {forced, withGroups, {{built, "<html>"}}, StartsWith("error: failed to extract groups: ")},
         });
  // Now the access token has no claims to read. With an empty endpoint and no `tid` in the ID
  // token there is no tenant to build the address from, so the user is refused before any request
  // to the graph.
  accessToken = "opaque";
  Expect("azuread",
         {{graph, referringTo(""), {}, StartsWith("error: failed to extract groups: error parsing access token: ")}});
}

}  // namespace
}  // namespace lumeris::social
