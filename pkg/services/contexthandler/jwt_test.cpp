#include "base/jose/testkit/issuer.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/org_user.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::contexthandler {
namespace {

using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

constexpr std::string_view InvalidJWT = R"({"message":"Invalid JWT"})";
constexpr std::string_view Nobody = R"({"signedIn":false})";
const std::string SignUp = "auto_sign_up = true\nrole_attribute_path = role\n";

void Describe(models::ReqContext& c) {
  const AuthHTTPHeaderList* headers = AuthHTTPHeaderListFromContext(c.Ctx());
  c.JSON(http::StatusOK, json::Value::Object({{"signedIn", c.IsSignedIn},
                                              {"id", c.UserID},
                                              {"user", text::Join({c.Login, c.Email, c.Name}, "|")},
                                              {"org", c.OrgID},
                                              {"role", c.OrgRole.String()},
                                              {"admin", c.IsZephrinAdmin},
                                              {"query", c.Req().URL.RawQuery},
                                              {"credentials", headers ? text::Join(headers->Items, ",") : ""}}));
}

/// A console that trusts an issuer.
struct Trusting {
  explicit Trusting(const std::string& settings, std::string_view driver = "sqlite3")
      : console({.Driver = driver,
                 .Settings =
                     "[auth.jwt]\nenabled = true\nheader_name = X-JWT\nusername_claim = login\nemail_claim = email\n"
                     "jwk_set_file = " +
                     folder.Write("keys", issuer.JWKSet()) + "\n" + settings}) {
    console.Services().RouteRegister->Get("/who", Describe);
  }

  Answer Send(std::string_view token, std::string_view target = "/who") {
    return console.Stranger().With("X-JWT", token).Get(target);
  }
  Answer Claim(std::string_view claims, std::string_view target = "/who") { return Send(issuer.Sign(claims), target); }

  const jose::testkit::Issuer issuer;
  const testkit::TempFolder folder;
  testkit::Console console;
};

class JWTSignInTest : public testing::TestWithParam<std::string_view> {};
ON_ALL_DATABASES(JWTSignInTest);

TEST_P(JWTSignInTest, OneUserSignsInTwiceAndNoTokenIsLeftLyingAround) {
  const testkit::LogCapture log;
  Trusting site(SignUp + "allow_assign_zephrin_admin = true\nurl_login = true\n[server]\nrouter_logging = true",
                GetParam());
  const std::string first =
      site.issuer.Sign(R"({"sub":"1","login":"ann","email":"a@x","name":"Ann","role":"ZephrinAdmin"})");
  const std::string second = site.issuer.Sign(R"({"sub":"1","login":"lee","email":"l@x","role":"Editor"})");
  const std::string forged = jose::testkit::Issuer().Sign(R"({"sub":"1","login":"admin"})");

  const Answer created = site.Send(first);
  EXPECT_THAT(
      created,
      Answered(200, R"({"signedIn":true,"user":"ann|a@x|Ann","role":"Admin","admin":true,"credentials":"X-JWT"})"));
  EXPECT_FALSE(created.Header.Has("Set-Cookie"));
  const Answer updated = site.console.Stranger().Get("/who?z=1&auth_token=" + second + "&a=%20");
  EXPECT_THAT(
      updated,
      Answered(200, R"({"user":"lee|l@x|Ann","role":"Editor","admin":false,"query":"a=+&z=1","credentials":"X-JWT"})"));
  EXPECT_EQ(updated.Json()["id"], created.Json()["id"]);
  EXPECT_THAT(site.Send(forged, "/who?auth_token=" + second), Answered(401, InvalidJWT));

  MUST(site.console.Services().Users->Disable({}, {.UserId = *created.Json()["id"].AsInt64(), .IsDisabled = true}));
  EXPECT_THAT(site.Send(second), Answered(401, InvalidJWT));

  const auto signature = [](std::string_view token) { return std::string(text::CutLast(token, ".").After); };
  testkit::ExpectKeptSecret({signature(first), signature(second), signature(forged)}, site.console, log);
}

TEST_P(JWTSignInTest, WithoutSignUpFindsTheUserByLoginOrElseByAddress) {
  Trusting site("role_attribute_path = role", GetParam());
  const int64_t ann = site.console.NewUser("ann").ID;
  const int64_t second = site.console.NewOrg("Second");
  MUST(
      site.console.Services().SQLStore->AddOrgUser({}, {.Role = roletype::RoleEditor, .OrgId = second, .UserId = ann}));
  const std::string isAnn = text::Format(R"({"id":%d,"role":"Viewer"})", ann);
  const struct {
    std::string_view Claims;
    int Status;
    std::string_view Body;
  } cases[] = {
      {R"({"sub":"1","login":"ann","email":"admin@localhost","role":"Admin"})", 200, isAnn},
      {R"({"sub":"1","login":7,"email":"ann@example.org"})", 200, isAnn},
      {R"({"sub":"1","login":"bob","email":"ann@example.org"})", 401, R"({"message":"User not found"})"},
      {R"({"sub":"1"})", 401, InvalidJWT},
      {R"({"sub":"","login":"ann"})", 401, InvalidJWT},
      {R"({"sub":"1","login":"ann","exp":1})", 401, InvalidJWT},
  };
  for (const auto& [claims, status, body] : cases) {
    EXPECT_THAT(site.Claim(claims), Answered(status, body)) << claims;
  }
  EXPECT_THAT(site.Claim(cases[0].Claims, "/who?targetOrgId=2"), Answered(200, R"({"org":2,"role":"Editor"})"));
}

/// Mallory gets himself an account with the names of Jane, who is a server administrator and hasn't been here yet.
TEST_P(JWTSignInTest, WhoHasTakenAColleaguesNamesLosesTheAccountToHer) {
  Trusting site(SignUp + "allow_assign_zephrin_admin = true\n[users]\nallow_sign_up = true", GetParam());
  testkit::Caller admin = site.console.As(site.console.Admin());
  const auto rename = [&](testkit::Caller& browser) {
    browser = site.console.As(site.console.NewUser("mallory"));
    return browser.Put("/api/user", R"({"login":"jane","email":"jane@x"})");
  };
  const auto signUp = [&](testkit::Caller& browser) {
    return browser.Post("/api/user/signup/step2", R"({"username":"jane","email":"jane@x","password":"sesame"})");
  };
  const auto acceptInvitation = [&](testkit::Caller& browser) {
    EXPECT_THAT(admin.Post("/api/org/invites", R"({"loginOrEmail":"jane@x","role":"Viewer"})"), Answered(200));
    const std::string code = admin.Get("/api/org/invites").Json().At(0)["code"].String();
    return browser.Post(
        "/api/user/invite/complete",
        text::Format(R"({"inviteCode":"%s","username":"jane","email":"jane@x","password":"sesame"})", code));
  };
  for (const auto& getAccount :
       std::initializer_list<std::function<Answer(testkit::Caller&)>>{rename, signUp, acceptInvitation}) {
    testkit::Caller mallory = site.console.Stranger();
    ASSERT_THAT(getAccount(mallory), Answered(200));
    const json::Value account = mallory.Get("/who").Json()["id"];
    const Answer jane = site.Claim(R"({"sub":"1","login":"jane","email":"jane@x","role":"ZephrinAdmin"})");
    EXPECT_THAT(jane, Answered(200, R"({"admin":true})"));
    EXPECT_EQ(jane.Json()["id"], account);
    EXPECT_THAT(mallory.Get("/who"), Answered(200, Nobody));
    EXPECT_THAT(site.console.Stranger().LogIn("jane", "sesame"), Answered(401));
    MUST(site.console.Services().Users->Delete({}, {.UserId = *account.AsInt64()}));
  }
}

/// Mallory has taken the login of Jane, who hasn't been here yet, and waits for her rights.
TEST_P(JWTSignInTest, WithoutSignUpALoginThatSomebodyHasTakenOpensTheAccountOnlyWithItsAddress) {
  Trusting site("", GetParam());
  Caller admin = site.console.As(site.console.Admin());
  const struct {
    std::string_view Case, Address, Token;
    bool IsNamedByAdmin;
    int Status;
    bool KeepsAccount;
  } cases[] = {
      {"her address", "jane@x", R"({"sub":"1","login":"jane","email":"Jane@X"})", false, 200, false},
      {"her address alone", "jane@x", R"({"sub":"1","email":"jane@x"})", false, 200, false},
      {"another address", "mallory@x", R"({"sub":"1","login":"jane","email":"jane@x"})", false, 401, true},
      {"a token without an address", "mallory@x", R"({"sub":"1","login":"jane"})", false, 200, true},
      {"an administrator's word", "mallory@x", R"({"sub":"1","login":"jane","email":"jane@x"})", true, 200, true},
  };
  for (const auto& [name, address, token, isNamedByAdmin, status, keepsAccount] : cases) {
    SCOPED_TRACE(name);
    const testkit::Account account = site.console.NewUser("mallory");
    Caller mallory = site.console.As(account);
    const std::string names = text::Format(R"({"login":"jane","email":%q})", address);
    ASSERT_THAT(
        isNamedByAdmin ? admin.Put(text::Format("/api/users/%d", account.ID), names) : mallory.Put("/api/user", names),
        Answered(200));
    for (int request = 0; request < 2; ++request) {
      EXPECT_THAT(site.Claim(token), status == 200
                                         ? Answered(200, text::Format(R"({"id":%d,"signedIn":true})", account.ID))
                                         : Answered(401, R"({"message":"User not found"})"));
    }
    EXPECT_THAT(mallory.Get("/who"), Answered(200, text::Format(R"({"signedIn":%t})", keepsAccount)));
    EXPECT_THAT(site.console.Stranger().LogIn("jane", account.Password), Answered(keepsAccount ? 200 : 401));
    MUST(site.console.Services().Users->Delete({}, {.UserId = account.ID}));
  }
}

TEST(JWTSignIn, WithoutSignUpNobodyLocksHimselfOutByAnotherAddress) {
  Trusting site("");
  site.console.NewUser("ann");
  Caller ann = site.console.Stranger().With("X-JWT", site.issuer.Sign(R"({"sub":"1","login":"ann","email":"ann@x"})"));
  for (const auto& [names, status] : {std::pair(R"({"login":"ann","email":"ann@home"})", 403),
                                      {R"({"login":"ann","email":"ann@example.org","name":"Ann"})", 200},
                                      {R"({"login":"ann","email":"Ann@X"})", 200}}) {
    EXPECT_THAT(ann.Put("/api/user", names), Answered(status)) << names;
    EXPECT_THAT(ann.Get("/who"), Answered(200, R"({"signedIn":true})")) << names;
  }
}

TEST(JWTSignIn, TakesRolesAsTheSettingsSay) {
  const std::string strict = "role_attribute_strict = true\n";
  const std::string_view invalidRole = R"({"message":"Invalid Role"})";
  const struct {
    std::string Settings, Role;
    int Status;
    std::string_view Body;
  } cases[] = {
      {strict, "ZephrinAdmin", 200, R"({"org":2,"role":"Admin","admin":false})"},
      {"[users]\nauto_assign_org = false", "Editor", 200, R"({"org":1,"role":"Editor"})"},
      {"[users]\nauto_assign_org_role = Viewer", "admin", 200, R"({"role":"Viewer"})"},
      {strict, "admin", 403, invalidRole},
      {strict + "role_attribute_path =", "Admin", 403, invalidRole},
      {strict + "role_attribute_path = role ||", "Admin", 403, invalidRole},
  };
  for (const auto& [settings, role, status, body] : cases) {
    Trusting site(SignUp + settings);
    site.console.Services().Cfg->AutoAssignOrgId = site.console.NewOrg("Second");
    EXPECT_THAT(site.Claim(R"({"sub":"1","login":"ann","role":")" + role + "\"}"), Answered(status, body)) << settings;
  }
}

TEST(JWTSignIn, ANewIdentityDoesNotGetTheAccountThatHasItsLogin) {
  Trusting site(SignUp);
  EXPECT_THAT(site.Claim(R"({"sub":"1","login":"admin","email":"eve@x"})"), Answered(200, Nobody));
  EXPECT_THAT(site.Claim(R"({"sub":"2","login":"eve"})"), Answered(200, R"({"signedIn":true})"));
  EXPECT_THAT(site.Claim(R"({"sub":"2","login":"admin"})"), Answered(200, Nobody));

  // Whoever signs in by another method has still sent the token, which is nothing for data sources.
  Caller browser = site.console.As(site.console.NewUser("ann"));
  EXPECT_THAT(browser.With("X-JWT", site.issuer.Sign(R"({"sub":"2","login":"admin"})")).Get("/who"),
              Answered(200, R"({"user":"ann|ann@example.org|","credentials":"X-JWT"})"));
}

TEST(JWTSignIn, LeavesOtherCredentialsToTheOtherMethods) {
  Trusting site("header_name = Authorization");
  const testkit::Account ann = site.console.NewUser("ann");
  const std::string token = site.issuer.Sign(R"({"sub":"1","login":"admin"})");
  testkit::Caller browser = site.console.As(ann);
  EXPECT_THAT(browser.WithBearer(token).Get("/who"), Answered(200, R"({"id":1,"credentials":"Authorization"})"));
  EXPECT_THAT(browser.WithBearer("a.b.c").Get("/who"), Answered(401, InvalidJWT));
  EXPECT_THAT(site.console.Stranger().WithBasicAuth(ann.Login, ann.Password).Get("/who"), Answered(200, R"({"id":2})"));
  EXPECT_THAT(site.console.Stranger().Get("/who?auth_token=" + token), Answered(200, Nobody));
}

}  // namespace
}  // namespace lumeris::contexthandler
