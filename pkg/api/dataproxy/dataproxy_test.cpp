/*
 * Sends requests through a console to a real nginx that echoes what reached it, so the tests see
 * the forwarded path, headers and body from the far side. The fixture writes plug-in manifests,
 * starts the console on them and adds data sources whose uid is their type; tests then ask below
 * Root or the app's address. They cover paths and roles, credentials, templates, tokens,
 * streaming, client certificates and stopping. Where a secret could slip into an error, they read
 * the log or the answer as well.
 */
#include "base/http/testkit/nginx.h"
#include "base/http/testkit/raw_client.h"
#include "base/http/testkit/raw_server.h"
#include "base/json/json.h"
#include "base/json/reader.h"
#include "base/net/testkit/certificates.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/login/social/testkit/openid_provider.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/stop.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ContainsRegex;
using testing::Field;
using testing::HasSubstr;
using testing::Not;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

/// The routes of a plug-in that is installed for the test, by its id. The first two are data sources.
const std::map<std::string, std::string> Manifests{
    {"store", R"("type": "datasource", "routes": [
        {"path": "admin", "reqRole": "Admin"},
        {"path": "own", "url": "{{.JsonData.upstream}}/echo/",
         "urlParams": [{"name": "key", "content": "{{.SecureJsonData.key}}"}, {"name": "key", "content": "2"}],
         "headers": [{"name": "x-api-key",
                      "content": "{{.SecureJsonData.key}} {{.JsonData.none}} {{.JsonData.none | orEmpty}} {{.JsonData.n}}"}]},
        {"path": "body", "url": "{{.JsonData.upstream}}/body", "body": {"key": "{{.SecureJsonData.key}}"}},
        {"path": "null", "url": "{{.JsonData.upstream}}/body", "body": null},
        {"path": "token", "tokenAuth": {"url": "{{.JsonData.tokens}}/token", "params": {
            "grant_type": "{{.JsonData.grant}}", "client_id": "c", "client_secret": "{{.SecureJsonData.key}}"}}},
        {"path": "azure", "authType": "azure", "tokenAuth": {"url": "", "params": {
            "azure_cloud": "AzureCloud", "tenant_id": "t", "client_id": "c", "client_secret": "s"}}},
        {"path": "jwt", "authType": "jwt", "tokenAuth": {"url": ""}},
        {"path": "odd", "url": "http://{{.SecureJsonData.key}}:x"},
        {"path": "lost", "tokenAuth": {"url": "http://{{.SecureJsonData.key}}:x"}},
        {"path": "gone", "tokenAuth": {"url": "http://127.0.0.1:1/{{.SecureJsonData.key}}"}}])"},
    {"elasticsearch", R"("type": "datasource", "routes": [{"path": "x"}])"},
    {"influxdb", R"("type": "datasource")"},
    {"influxdb_08", R"("type": "datasource")"},
    {"shop", R"("type": "app", "routes": [
        {"path": "api/admin/*", "reqRole": "Admin", "url": "{{.JsonData.upstream}}/app"},
        {"path": "api/*", "url": "{{.JsonData.upstream}}/app",
         "headers": [{"name": "Authorization", "content": "Bearer {{.SecureJsonData.key}}"},
                     {"name": "Cookie", "content": "own=1"}]},
        {"path": "bad", "url": "{{.JsonData.upstream"},
        {"path": "odd", "url": "http://{{.SecureJsonData.key}}:x"}])"},
};

/// Tells what reached it.
constexpr std::string_view Upstream = R"(
client_max_body_size 0;
server {
  listen 127.0.0.1:%d;
  location / {
    default_type text/plain;
    add_header Set-Cookie upstream=1;
    add_header Content-Security-Policy "default-src *";
    return 200 "$request_method $request_uri
authorization: $http_authorization
cookie: $http_cookie
key: $http_x_api_key
user: $http_x_zephrin_user
agent: $http_user_agent
id token: $http_x_id_token
context: $http_x_zephrin_context
others: $http_x_ds_authorization$http_origin$http_referer$http_x_forwarded_host
";
  }
  location /body { proxy_pass http://127.0.0.1:%d/; proxy_set_header X-Api-Key $request_body; }
  location /refuses { return 401 "who are you"; }
  location /files/ { root .; dav_methods PUT; create_full_put_path on; }
})";

// Members are initialised in the order of their declaration: the ports and the folder come first
// because nginx is started with them. The console and its administrator are optional because they
// can start only after the constructor has written the manifests.
class DataProxyTest : public testing::Test {
 protected:
  DataProxyTest() {
    std::string ids;
    for (const auto& [id, rest] : Manifests) {
      // The manifests have to be on disk before the console starts below, as it is given their
      // folder in its settings.
      folder.Write(text::Concat("plugins/", id, "/plugin.json"),
                   text::Format(R"({"id": "%s", "name": "%s", %s})", id, id, rest));
      ids += id + ",";
    }
    console.emplace(
        text::Format("app_mode = development\n[paths]\nplugins = %s/plugins\n"
                     "[plugins]\nallow_loading_unsigned_plugins = %s\n[dataproxy]\nsend_user_header = true\n"
                     "[security]\ndata_source_proxy_whitelist = 127.0.0.1:%d,localhost:%d\n%s",
                     folder.Path(), ids, port, tlsPort, logins.Settings()));
    admin.emplace(console->As(console->Admin()));
  }

  /// A data source at `path` of the upstream, whose uid is its type.
  int64_t Add(std::string_view type, std::string_view path = "", std::string_view more = "{}") {
    json::Value body = json::Value::Object(
        {{"name", type}, {"uid", type}, {"type", type}, {"access", "proxy"}, {"url", URL() + std::string(path)}});
    const json::Value members = MUST(json::Parse(more));
    // Members of `more` replace the defaults above, so a test can give another "url" or name and
    // keep the rest.
    for (const json::Member& member : members.Members()) {
      body.Set(member.Key(), member.GetValue());
    }
    const Answer added = admin->Post("/api/datasources", MUST(json::Marshal(body)));
    EXPECT_THAT(added, Answered(200));
    return added.Json()["id"].AsInt64().value_or(0);
  }

  std::string URL() const { return text::Format("http://127.0.0.1:%d", port); }

  const int port = testkit::FreePort();
  const int tlsPort = testkit::FreePort();
  const testkit::TempFolder folder;
  // The port is filled in twice: nginx listens on it, and /body passes requests back to the same
  // server with the body moved into X-Api-Key. That is how the echo's "key:" line comes to show a
  // body.
  const http::testkit::Nginx upstream{folder, text::Format(Upstream, port, port)};
  social::testkit::OpenIDProvider logins;
  std::optional<testkit::Console> console;
  std::optional<Caller> admin;
};

// Add makes the uid equal to the type, so Root + "store" is the address of the data source of type
// "store".
const std::string Root = "/api/datasources/proxy/uid/";

// The newline pins the end of the line: "GET /base/" doesn't match an echo of "GET /base/x", and
// "others: " matches only when nothing follows. `line` may span several lines, which then have to
// be neighbours in the echo.
testing::Matcher<Answer> Reached(std::string_view line) {
  return AllOf(Answered(200), Field(&Answer::Body, HasSubstr(text::Concat(line, "\n"))));
}

TEST_F(DataProxyTest, PathsArriveAsTheyAreWrittenAndRolesHoldForAllTheirForms) {
  const int64_t id = Add("store", "/base/");
  Caller editor = console->As(console->NewUser("edna", "Editor"));
  // Slashes at the start shrink to one, while doubled slashes further in, escapes and the query
  // stay as written. The refused paths all lead to the route "admin" once %61 is read as "a", %2e
  // as a dot, %2F as a slash, and the dots are resolved.
  const struct {
    const char* path;
    const char* arrives;  // Null: refused.
  } cases[] = {
      {"", "/base/"},
      {"/a%20b/c%2Fd?x=1&&y", "/base/a%20b/c%2Fd?x=1&&y"},
      {"//a//b/", "/base/a//b/"},
      {"/admin/x", nullptr},
      {"/%61dmin/x", nullptr},
      {"//admin/x", nullptr},
      {"/x/../admin/x", nullptr},
      {"/x/%2e%2e/admin/x", nullptr},
      {"/x%2F..%2Fadmin", nullptr},
  };
  for (const auto& example : cases) {
    // The address by uid and the one by id have to behave alike.
    for (const std::string& root : {Root + "store", text::Format("/api/datasources/proxy/%d", id)}) {
      const Answer answer = editor.Get(root + example.path);
      if (example.arrives == nullptr) {
        EXPECT_THAT(answer, Says(403, "plugin proxy route access denied")) << example.path;
      } else {
        EXPECT_THAT(answer, Reached(text::Concat("GET ", example.arrives))) << example.path;
      }
    }
  }
  // The route "admin" has no url of its own, so the request goes to the data source's address and
  // keeps "admin" in its path.
  EXPECT_THAT(admin->Get(Root + "store/admin/x"), Reached("GET /base/admin/x"));
}

TEST_F(DataProxyTest, SendsTheStoredCredentialsAndNoneOfTheCallers) {
  // The session cookie is on the list of cookies to keep on purpose: it must be held back even so.
  Add("store", "", R"({"basicAuth":true,"basicAuthUser":"u","secureJsonData":{"basicAuthPassword":"p"},
                       "jsonData":{"keepCookies":["b","a","zephrin_session"]}})");
  const testkit::Account vera = console->NewUser("vera");
  // The caller claims to be "admin" and sends headers that must not travel on. The echo has to
  // name vera instead, and its line "others:" has to be empty.
  Caller viewer = console->As(vera)
                      .With("X-Zephrin-User", "admin")
                      .With("Origin", "http://" + console->Address())
                      .With("Referer", "http://b")
                      .With("X-Forwarded-Host", "c");
  viewer.Cookies["a"] = "1";
  viewer.Cookies["c"] = "2";
  // Signs in by the Authorization header, the same header that carries the data source's
  // credentials, so the caller's password must be replaced there.
  Caller withPassword = console->Stranger().WithBasicAuth(vera.Login, vera.Password);

  const Answer answer = viewer.Get(Root + "store");
  // Of the cookies only "a" arrives: "b" is on the list but wasn't sent, and "c" was sent but
  // isn't on the list.
  EXPECT_THAT(answer, Reached("authorization: Basic dTpw\ncookie: a=1\nkey: \nuser: vera"));
  EXPECT_THAT(answer, Reached("others: "));
  EXPECT_THAT(answer.Body, HasSubstr("agent: Zephrin/"));
  // The upstream sets a cookie and a policy of its own. The first must not reach the browser, and
  // the second is replaced by "sandbox".
  EXPECT_FALSE(answer.Header.Has("Set-Cookie"));
  EXPECT_EQ(answer.Header.Get("Content-Security-Policy"), "sandbox");
  EXPECT_THAT(withPassword.Get(Root + "store"), Reached("authorization: Basic dTpw\ncookie: "));
  // X-DS-Authorization is the caller's way to give credentials for the data source. It takes the
  // place of the stored ones and is not itself passed on.
  EXPECT_THAT(viewer.With("X-DS-Authorization", "Bearer mine").Get(Root + "store"),
              AllOf(Reached("authorization: Bearer mine"), Reached("others: ")));

  Add("influxdb", "/i", R"({"user":"u","secureJsonData":{"password":"p"}})");
  // The user and password arrive in the Authorization header although basicAuth isn't set, and the
  // query comes out sorted by name.
  EXPECT_THAT(withPassword.Get(Root + "influxdb/query?b=1&a=2"),
              Reached("GET /i/query?a=2&b=1\nauthorization: Basic dTpw"));
  // Here the credentials go into the query and the database into the path. Both need escaping:
  // "p&w" would otherwise end the parameter at "p", and "d/../e" would lead to another path.
  Add("influxdb_08", "/i", R"({"user":"u","database":"d/../e","secureJsonData":{"password":"p&w"}})");
  EXPECT_THAT(viewer.Get(Root + "influxdb_08/query?z=1"), Reached("GET /i/db/d%2F..%2Fe/query?p=p%26w&u=u&z=1"));
}

TEST_F(DataProxyTest, SendsTheUsersOwnTokenWhereTheDataSourceWantsIt) {
  // The provider needs the console's address, which is known only now, while its own settings went
  // into the console's configuration in the constructor.
  logins.Start(console->Services().Cfg->AppURL);
  logins.SetAccount("id-1", R"({"email":"ann@example.org"})");
  Caller ann = console->Stranger();
  ASSERT_THAT(ann.Get(logins.Authorize(ann, "id-1")), Answered(302));
  Add("store", "", R"({"jsonData":{"oauthPassThru":true}})");
  EXPECT_THAT(ann.Get(Root + "store").Body, ContainsRegex("authorization: Bearer [^ ]+\n"));
  EXPECT_THAT(ann.Get(Root + "store").Body, ContainsRegex("id token: ey"));
  // The administrator didn't sign in at the provider, so there is no token to send, and the
  // request goes out without one.
  EXPECT_THAT(admin->Get(Root + "store"), Reached("authorization: "));
}

TEST_F(DataProxyTest, RefusesWhatADataSourceMustNotBeAsked) {
  for (const char* type : {"elasticsearch", "prometheus"}) {
    Add(type);
  }
  // Port 1 isn't on the whitelist. The replaced url is accepted when the data source is added and
  // refused only when it is asked.
  Add("store", "", R"({"url":"http://127.0.0.1:1"})");
  // Adding a data source doesn't require its plug-in to be there; asking it does.
  Add("unknown");
  Caller viewer = console->As(console->NewUser("vera"));
  // For elasticsearch the path has to be exactly _msearch, and a slash behind it is enough for a
  // refusal. The message is not looked at where the status is 200.
  const struct {
    const char* method;
    const char* path;
    int status;
    const char* message;
  } cases[] = {
      {"POST", "elasticsearch/_msearch", 200, ""},
      {"POST", "elasticsearch/_msearch/", 403,
       "posts not allowed on proxied Elasticsearch datasource except on /_msearch"},
      {"PUT", "elasticsearch/x", 403, "puts not allowed on proxied Elasticsearch datasource"},
      {"DELETE", "elasticsearch/x", 403, "deletes not allowed on proxied Elasticsearch datasource"},
      {"GET", "prometheus/x", 200, ""},
      {"POST", "prometheus/api/v1/query_range", 200, ""},
      {"POST", "prometheus/x", 403, "non allow-listed POSTs not allowed on proxied Prometheus datasource"},
      {"DELETE", "prometheus/x", 403, "non allow-listed DELETEs not allowed on proxied Prometheus datasource"},
      {"DELETE", "prometheus/rules/a", 403, "plugin proxy route access denied"},
      {"GET", "store", 403, "Data proxy hostname and ip are not included in whitelist"},
      {"GET", "unknown", 404, "Unable to find datasource plugin"},
      {"GET", "missing", 404, "Unable to find datasource"},
      {"GET", "a.b", 400, "UID is invalid"},
  };
  for (const auto& example : cases) {
    const Answer answer = viewer.Do(example.method, Root + example.path);
    EXPECT_THAT(answer, example.status == 200 ? Answered(200) : Says(example.status, example.message))
        << example.method << " " << example.path;
  }
  EXPECT_THAT(viewer.Get("/api/datasources/proxy/x/y"), Says(400, "id is invalid"));
  EXPECT_THAT(console->Stranger().Get(Root + "prometheus"), Answered(401));
  const int64_t otherOrg = console->NewOrg("other");
  // To another organisation's administrator the data source looks as if it didn't exist, with the
  // same answer as for "missing".
  EXPECT_THAT(console->As(console->NewUser("olga", "Admin", otherOrg)).Get(Root + "prometheus"),
              Says(404, "Unable to find datasource"));
}

TEST_F(DataProxyTest, FillsInTheTemplatesOfARoute) {
  // The data source's own address ends in /base, which must not show in the requests below, as a
  // route's url replaces it.
  Add("store", "/base",
      text::Format(R"({"jsonData":{"upstream":"%s","n":1.50},"secureJsonData":{"key":"k+1"}})", URL()));
  // The name of the route is cut off and the rest stays escaped. The caller's key=0 remains in the
  // query, followed by both of the route's values, but his header X-Api-Key is replaced. In the
  // "key:" line the missing value gives "<no value>", orEmpty turns it into nothing, which leaves
  // two spaces, and 1.50 keeps its zero.
  EXPECT_THAT(admin->With("X-Api-Key", "0").Get(Root + "store/own/a%20b%2Fc?key=0&b=1"),
              AllOf(Reached("GET /echo/a%20b%2Fc?b=1&key=0&key=k%2B1&key=2"), Reached("key: k+1 <no value>  1.50")));
  // The route's body takes the place of the caller's. A null in the manifest is a body too and
  // arrives as the text "null".
  EXPECT_THAT(admin->Post(Root + "store/body", "the caller's"), Reached(R"(key: {"key": "k+1"})"));
  EXPECT_THAT(admin->Post(Root + "store/null", "the caller's"), Reached("key: null"));
}

TEST_F(DataProxyTest, AddsTokensAndRenewsThem) {
  const std::string tokenPort = std::to_string(testkit::FreePort());
  testkit::Process tokens(
      {{"node", "node_modules/oauth2-mock-server/dist/oauth2-mock-server.mjs", "-a", "127.0.0.1", "-p", tokenPort}});
  // Waits until the token server is up, or the first request for a token could come too early.
  tokens.AwaitOutput("listening");
  // Filled in two steps: Format puts in the address and the port and turns %%s into %s, which is
  // then replaced by the grant, so the same text serves for adding and for updating.
  const std::string settings = text::Format(
      R"({"name":"store","type":"store","access":"proxy","url":"%s","secureJsonData":{"key":"the-secret"},
          "jsonData":{"tokens":"http://127.0.0.1:%s","grant":"%%s"}})",
      URL(), tokenPort);
  const int64_t id = Add("store", "", text::ReplaceAll(settings, "%s", "client_credentials"));
  const testkit::LogCapture capture;
  // Counts over the whole test, since the capture isn't emptied; the numbers expected below
  // therefore add up.
  const auto count = [&](std::string_view message) {
    return std::ranges::count_if(capture.Lines(), [&](const std::string& line) { return line.contains(message); });
  };
  const auto reached = [&](std::string_view path) { return admin->Get(Root + std::string(path)).Body; };

  EXPECT_THAT(reached("store/token"), HasSubstr("authorization: Bearer ey"));
  // Another path below the same route makes do with the token of the request before.
  EXPECT_THAT(reached("store/token/x"), HasSubstr("authorization: Bearer ey"));
  EXPECT_EQ(count("Got new access token"), 1);
  EXPECT_EQ(count("Using token from cache"), 1);
  // Nine seconds short of an hour the cached token is already replaced by a new one.
  console->Clock.Advance(1h - 9s);
  EXPECT_THAT(reached("store/token"), HasSubstr("authorization: Bearer ey"));
  EXPECT_EQ(count("Got new access token"), 2);

  // The token server doesn't know this grant and answers 400. The token fetched a moment ago must
  // not be used for the changed settings.
  ASSERT_THAT(admin->Put(text::Format("/api/datasources/%d", id), text::ReplaceAll(settings, "%s", "unheard")),
              Answered(200));
  console->Clock.Advance(6s);
  // Failing to get a token doesn't fail the request: it goes on without an Authorization header,
  // and only the log tells why.
  EXPECT_THAT(reached("store/token"), HasSubstr("authorization: \n"));
  EXPECT_THAT(capture.Lines(), Contains(AllOf(HasSubstr("Failed to get access token"), HasSubstr("400"))));
  // In the manifest this route has no scopes, and the next one, "jwt", lacks jwtTokenAuth, so both
  // fail before a token server is asked.
  EXPECT_THAT(reached("store/azure"), HasSubstr("authorization: \n"));
  EXPECT_THAT(capture.Lines(), Contains(HasSubstr("parameter 'scopes' cannot be nil")));
  EXPECT_THAT(reached("store/jwt"), HasSubstr("authorization: \n"));
  EXPECT_THAT(capture.Lines(), Contains(HasSubstr("'jwtTokenAuth' not configured for authentication type 'jwt'")));

  // The secret is part of their addresses.
  for (const char* path : {"store/odd", "store/lost", "store/gone"}) {
    // "odd" and "lost" have "x" for a port and can't be parsed, and "gone" names a port where
    // nothing answers. Errors of this kind like to quote the address, so the last check searches
    // the log for the secret.
    EXPECT_THAT(reached(path), HasSubstr("authorization: \n")) << path;
  }
  EXPECT_EQ(count("Error parsing plugin route url"), 1);
  EXPECT_EQ(count("Failed to get access token"), 4);
  EXPECT_THAT(capture.Lines(), Not(Contains(HasSubstr("the-secret"))));
}

TEST_F(DataProxyTest, StreamsBothWaysAndHidesARefusal) {
  Add("store");
  // 16 bytes times 2 << 20, or 2097152, make 32 MiB.
  const std::string large = text::Repeat("0123456789abcdef", 2 << 20);
  EXPECT_THAT(admin->Put(Root + "store/files/a/large", large), Answered(201));
  EXPECT_EQ(admin->Get(Root + "store/files/a/large").Body, large);
  const testkit::LogCapture log;
  const Answer refused =
      admin->With("Referer", "http://h/d/cpu?from=now-1h&auth_token=secret").Get(Root + "store/refuses");
  // The upstream's 401 becomes 400 with a fixed text, so the browser doesn't take it for a refusal
  // by the console, and "who are you" stays hidden.
  EXPECT_EQ(refused.Status, 400);
  EXPECT_EQ(refused.Body, "Authentication to data source failed");
  // The entry is found by the same text that the caller got. Its referer has lost auth_token but
  // kept the rest of the query.
  EXPECT_EQ(log.Find(refused.Body).at(0).at("referer"), "http://h/d/cpu?from=now-1h");
}

TEST_F(DataProxyTest, ShowsItsCertificateToAnUpstreamThatAsks) {
  const net::testkit::Authority authority;
  // The same authority signs both certificates, so one root lets the console check the server and
  // nginx check the console.
  const net::testkit::Credentials server = authority.Issue();
  const net::testkit::Credentials own = authority.Issue();
  const testkit::TempFolder keys;
  keys.Write("root.pem", authority.Root());
  keys.Write("server.pem", server.Certificate);
  keys.Write("server.key", server.Key);
  // nginx gives SUCCESS for $ssl_client_verify only if the client showed a certificate that this
  // root vouches for.
  const http::testkit::Nginx secured(keys, text::Format(R"(server {
    listen 127.0.0.1:%d ssl;
    ssl_certificate server.pem; ssl_certificate_key server.key;
    ssl_client_certificate root.pem; ssl_verify_client on;
    location / { return 200 "$ssl_client_verify\n"; }
  })",
                                                        tlsPort));
  const json::Value secrets = json::Value::Object(
      {{"tlsCACert", authority.Root()}, {"tlsClientCert", own.Certificate}, {"tlsClientKey", own.Key}});
  Add("store", "",
      text::Format(R"({"url":"https://localhost:%d","jsonData":{"tlsAuth":true,"tlsAuthWithCACert":true},
                       "secureJsonData":%s})",
                   tlsPort, MUST(json::Marshal(secrets))));
  EXPECT_THAT(admin->Get(Root + "store"), Reached("SUCCESS"));
  // The same server without the TLS settings: this data source neither knows the authority nor has
  // a certificate to show, so the request ends in 502.
  Add("prometheus", "", text::Format(R"({"url":"https://localhost:%d"})", tlsPort));
  EXPECT_THAT(admin->Get(Root + "prometheus"), Answered(502));
}

TEST_F(DataProxyTest, LeadsToTheRoutesOfApps) {
  const std::string root = "/api/plugin-proxy/shop";
  // The app is installed but has no settings in this organisation yet. They follow below, and with
  // them the values for its templates.
  EXPECT_THAT(admin->Get(root + "/api/x"), Says(500, "Failed to fetch plugin settings"));
  MUST(console->Services().PluginSettings->UpdatePluginSetting(
      {}, {.Enabled = true,
           .JSONData = MUST(simplejson::NewJson(text::Format(R"({"upstream":"%s"})", URL()))),
           .SecureJSONData = {{"key", "app-key"}},
           .PluginID = "shop",
           .OrgID = testkit::MainOrgID}));
  Caller viewer = console->As(console->NewUser("vera"));
  viewer.Cookies["a"] = "1";

  const Answer answer = viewer.Get(root + "/api/a%20b/c%2Fd?x=1");
  // The part matched by the star is put behind the route's url. Unlike with data sources, %2F
  // arrives here as a plain slash. The route's own Cookie header replaces the caller's a=1.
  EXPECT_THAT(answer,
              Reached("GET /app/a%20b/c/d?x=1\nauthorization: Bearer app-key\ncookie: own=1\nkey: \nuser: vera"));
  EXPECT_THAT(answer.Body, HasSubstr(R"("OrgRole":"Viewer")"));
  EXPECT_FALSE(answer.Header.Has("Set-Cookie"));
  // A doubled or escaped slash doesn't lead around the route for administrators. The dots in the
  // fourth path climb out of "api" to "x", for which there is no route. "bad" has a template that
  // isn't closed, and "odd" puts the secret into an address that can't be parsed, hence the search
  // for it in the answers.
  const struct {
    std::string path;
    int status;
    const char* message;
  } cases[] = {
      {root + "/api/admin/x", 403, "plugin proxy route access denied"},
      {root + "/api//admin/x", 403, "plugin proxy route access denied"},
      {root + "/api/admin%2Fx", 403, "plugin proxy route access denied"},
      {root + "/api/a/%2e%2e/%2e%2e/x", 404, "plugin route match not found"},
      {root, 404, "plugin route match not found"},
      {root + "/bad", 500, "Could not interpolate plugin route url"},
      {root + "/odd", 500, "Could not parse url"},
      {"/api/plugin-proxy/none/api/x", 404, "Plugin not found, no installed plugin with that id"},
  };
  for (const auto& example : cases) {
    const Answer refusal = viewer.Get(example.path);
    EXPECT_THAT(refusal, Says(example.status, example.message)) << example.path;
    EXPECT_THAT(refusal.Body, Not(HasSubstr("app-key")));
  }
}

TEST_F(DataProxyTest, AnExchangeOfTokensHoldsUpNoStop) {
  http::testkit::RawServer silent;
  Add("store", "", text::Format(R"({"jsonData":{"tokens":%q}})", silent.URL()));
  // A raw client sends the request without waiting for an answer, which will not come while the
  // token server is silent.
  http::testkit::RawClient client(console->Address());
  client.Send(text::Format("GET %sstore/token HTTP/1.1\r\nHost: a\r\nCookie: zephrin_session=%s\r\n\r\n", Root,
                           admin->Cookies.at("zephrin_session")));
  // Returns once the console has connected to ask for a token, so the stop below falls into the
  // middle of the exchange. `peer` keeps the connection open until the test ends.
  const auto peer = silent.Accept();
  testkit::Stop(*console);
}

}  // namespace
}  // namespace lumeris::api
