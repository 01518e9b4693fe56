#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testing::Not;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

const std::string Root = "/api/datasources";

struct Route {
  const char* method;
  const char* path;
  const char* action;
};

constexpr const char* Body = R"({"name":"metrics","type":"prometheus","access":"proxy","url":"http://db"})";

/// "{id}" stands for a data source's id; "shared" is its uid and "metrics" its name.
constexpr Route Routes[] = {
    {"GET", "/", "datasources:read"},
    {"POST", "/", "datasources:create"},
    {"GET", "/{id}", "datasources:read"},
    {"GET", "/uid/shared", "datasources:read"},
    {"GET", "/name/metrics", "datasources:read"},
    {"GET", "/id/metrics", "datasources.id:read"},
    {"PUT", "/{id}", "datasources:write"},
    {"PUT", "/uid/shared", "datasources:write"},
    {"DELETE", "/{id}", "datasources:delete"},
    {"DELETE", "/uid/shared", "datasources:delete"},
    {"DELETE", "/name/metrics", "datasources:delete"},
};

class DataSourceAPITest : public testkit::ConsoleTest {
 protected:
  using ConsoleTest::ConsoleTest;

  int64_t Add(std::string_view body) { return Add(admin, body); }

  static int64_t Add(Caller& caller, std::string_view body) {
    const Answer added = caller.Post(Root, std::string(body));
    EXPECT_THAT(added, Says(200, "Datasource added"));
    return added.Json()["id"].AsInt64().value_or(0);
  }

  static std::string Path(int64_t id) { return text::Format("%s/%d", Root, id); }

  static Answer Call(Caller& caller, const Route& route, int64_t id) {
    const std::string path = text::ReplaceAll(Root + route.path, "{id}", std::to_string(id));
    return caller.Do(route.method, path, route.method[0] == 'P' ? Body : "");
  }

  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*console.Services().SQLStore);
  Caller admin = console.As(console.Admin());
};
ON_ALL_DATABASES(DataSourceAPITest);

TEST_P(DataSourceAPITest, AddsListsUpdatesRenamesAndDeletes) {
  const int64_t id = Add(R"({"name":"beta","type":"mixed","access":"proxy","url":"http://db:9090","uid":"b",
                             "user":"ann","jsonData":{"n":1},"secureJsonData":{"password":"pw-one","empty":""}})");
  Add(R"({"name":"Alpha","type":"unknown","access":"direct"})");

  const std::string shown =
      text::Format(R"({"id":%d,"uid":"b","orgId":1,"name":"beta","type":"mixed","typeLogoUrl":"","access":"proxy",
                       "url":"http://db:9090","user":"ann","database":"","basicAuth":false,"basicAuthUser":"",
                       "withCredentials":false,"isDefault":false,"jsonData":{"n":1},
                       "secureJsonFields":{"password":true},"version":1,"readOnly":false})",
                   id);
  for (const std::string& path : {Path(id), Root + "/uid/b", Root + "/name/beta"}) {
    const Answer found = admin.Get(path);
    EXPECT_THAT(found, Answered(200, shown)) << path;
    EXPECT_THAT(found.Body, Not(HasSubstr("accessControl")));
    EXPECT_THAT(found.Body, Not(HasSubstr("empty")));
  }
  EXPECT_THAT(admin.Get(Path(id) + "?accesscontrol=true"),
              Answered(200, R"({"accessControl":{"datasources:write":true}})"));
  EXPECT_EQ(admin.Get(Root + "/id/beta").Body, text::Format(R"({"id":%d})", id));
  EXPECT_THAT(admin.Get(Root), Answered(200, R"([
      {"name":"Alpha","type":"unknown","typeName":"unknown","typeLogoUrl":"public/img/icn-datasource.svg"},
      {"name":"beta","type":"mixed","typeName":"-- Mixed --","jsonData":{"n":1}}])"));

  EXPECT_THAT(admin.Put(Path(id), R"({"name":"gamma","type":"prometheus","access":"proxy","url":"db","version":1})"),
              Answered(200, text::Format(R"({"message":"Datasource updated","id":%d,"name":"gamma",
                  "datasource":{"uid":"b","url":"db","user":"","version":2,"secureJsonFields":{"password":true}}})",
                                         id)));
  EXPECT_THAT(
      admin.Put(Root + "/uid/b", R"({"name":"gamma","type":"prometheus","access":"proxy","url":"db","uid":"c"})"),
      Answered(200, R"({"datasource":{"uid":"c","secureJsonFields":{"password":true}}})"));

  EXPECT_EQ(admin.Delete(Path(id)).Body, R"({"message":"Data source deleted"})");
  EXPECT_THAT(admin.Get(Path(id)), Says(404, "Data source not found"));
  for (const char* path : {"/uid/d", "/name/delta"}) {
    const int64_t next = Add(R"({"name":"delta","type":"x","access":"proxy","uid":"d"})");
    EXPECT_THAT(admin.Delete(Root + path),
                Answered(200, text::Format(R"({"message":"Data source deleted","id":%d})", next)));
  }
  EXPECT_EQ(sqlstore::testkit::CountRows(store, "secrets"), 1);
}

TEST_P(DataSourceAPITest, RefusesWithTheReason) {
  const int64_t id = Add(R"({"name":"metrics","type":"prometheus","access":"proxy","url":"http://db","uid":"taken"})");
  ASSERT_THAT(admin.Put(Path(id), R"({"name":"metrics","type":"prometheus","access":"proxy","url":"db","version":1})"),
              Answered(200));
  const int64_t fixed = Add(R"({"name":"fixed","type":"x","access":"proxy","uid":"f"})");
  MUST(store.NewSession(ctx).Exec("UPDATE data_source SET read_only = ? WHERE id = ?", true, fixed));

  const struct {
    const char* method;
    std::string path;
    std::string body;
    int status;
    std::string_view message;
  } cases[] = {
      {"POST", "", "{", 400, "bad request data"},
      {"POST", "", R"({"name":"","type":"x","access":"proxy"})", 400, "bad request data"},
      {"POST", "", R"({"name":"n","type":"prometheus","access":"proxy","url":" "})", 400,
       "Validation error, invalid URL"},
      {"POST", "", R"({"name":"n","type":"x","access":"proxy","url":"http://a b"})", 400,
       "Validation error, invalid URL"},
      {"POST", "", Body, 409, "data source with the same name already exists"},
      {"POST", "", R"({"name":"n","type":"x","access":"proxy","uid":"taken"})", 409,
       "data source with the same uid already exists"},
      {"PUT", "/x", Body, 400, "id is invalid"},
      {"PUT", "/99", Body, 404, "Data source not found"},
      {"PUT", "/uid/x", Body, 404, "Data source not found"},
      {"PUT", text::Format("/%d", id), R"({"name":"n","type":"prometheus","access":"proxy"})", 400,
       "Validation error, invalid URL"},
      {"PUT", text::Format("/%d", id), R"({"name":"n","type":"x","access":"proxy","version":1})", 409,
       "Datasource has already been updated by someone else. Please reload and try again"},
      {"PUT", text::Format("/%d", id), R"({"name":"fixed","type":"x","access":"proxy","version":1})", 409,
       "Datasource has already been updated by someone else. Please reload and try again"},
      {"PUT", text::Format("/%d", id), R"({"name":"fixed","type":"x","access":"proxy"})", 409,
       "data source with the same name already exists"},
      {"PUT", "/uid/taken", R"({"name":"metrics","type":"x","access":"proxy","uid":"f"})", 409,
       "data source with the same uid already exists"},
      {"PUT", text::Format("/%d", fixed), Body, 403, "Cannot update read-only data source"},
      {"PUT", "/uid/f", Body, 403, "Cannot update read-only data source"},
      {"DELETE", text::Format("/%d", fixed), "", 403, "Cannot delete read-only data source"},
      {"DELETE", "/uid/f", "", 403, "Cannot delete read-only data source"},
      {"DELETE", "/name/fixed", "", 403, "Cannot delete read-only data source"},
      {"DELETE", "/abc", "", 400, "id is invalid"},
      {"DELETE", "/0", "", 400, "Missing valid datasource id"},
      {"DELETE", "/-3", "", 400, "Missing valid datasource id"},
      {"DELETE", "/99", "", 404, "Data source not found"},
      {"DELETE", "/name/x", "", 404, "Data source not found"},
      {"GET", "/abc", "", 400, "id is invalid"},
      {"GET", "/0", "", 400, "Datasource id is missing"},
      {"GET", "/id/x", "", 404, "Data source not found"},
  };
  for (const auto& [method, path, body, status, message] : cases) {
    EXPECT_THAT(admin.Do(method, Root + path, body), Says(status, message)) << method << " " << path << " " << body;
  }
  EXPECT_EQ(sqlstore::testkit::CountRows(store, "data_source", "name IN ('metrics', 'fixed')"), 2);

  MUST(store.NewSession(ctx).Exec("ALTER TABLE data_source RENAME TO out_of_reach"));
  EXPECT_THAT(admin.Get(Root), Says(500, "Failed to query datasources"));
  EXPECT_THAT(admin.Get(Root + "/uid/f"), Says(500, "Failed to query datasource"));
  EXPECT_THAT(admin.Delete(Root + "/uid/f"), Says(400, "Failed to delete datasource"));
  EXPECT_THAT(admin.Delete(Root + "/name/fixed"), Says(500, "Failed to delete datasource"));
}

TEST_P(DataSourceAPITest, SecretsAreShownNowhere) {
  const testkit::LogCapture log;
  const std::string body = R"({"name":"s","type":"x","access":"proxy","secureJsonData":{"password":"hush-%s"}})";
  Answer answers[] = {
      admin.Post(Root, text::ReplaceAll(body, "%s", "one")),
      admin.Put(Root + "/uid/" + std::string(admin.Get(Root + "/name/s").Json()["uid"].AsString().value()),
                text::ReplaceAll(body, "%s", "two")),
      admin.Get(Root),
      admin.Get(Root + "/name/s"),
      admin.Post(Root, R"({"name":"u","type":"x","access":"proxy","url":"http://ann:hush-three@db"})"),
      admin.Post(Root, R"({"name":"v","type":"x","access":"proxy","url":"http://ann:hush-four/x@db"})"),
      admin.Post(Root, R"({"name":"w","type":"mssql","access":"proxy","url":"sqlserver://ann:hush-five@db"})"),
  };
  EXPECT_THAT(answers[5], Says(400, "Validation error, invalid URL"));
  EXPECT_THAT(answers[6], Says(400, "Validation error, invalid URL"));
  answers[4].Body.clear();  // The URL is no secret from who may read the data source.
  for (const Answer& answer : answers) {
    EXPECT_THAT(answer.Body, Not(HasSubstr("hush")));
  }
  EXPECT_THAT(text::Join(log.Lines(), "\n"), AllOf(Not(HasSubstr("hush")), HasSubstr("ann:xxxxx@db")));
  testkit::ExpectKeptSecret({"hush-one", "hush-two"}, console, log);
}

TEST_P(DataSourceAPITest, EachRouteNeedsItsActionOnItsDataSource) {
  const int64_t id = Add(R"({"name":"metrics","type":"prometheus","access":"proxy","url":"http://db","uid":"shared"})");
  const testkit::Account nobody = console.NewUser("nora");
  const testkit::Account near = console.NewUser("near");
  const testkit::Account holder = console.NewUser("hope");
  for (const Route& route : Routes) {
    accesscontrol::testkit::Grant(store, {.UserID = near.ID},
                                  {{.Action = route.action, .Scope = "datasources:uid:other"}});
    accesscontrol::testkit::Grant(store, {.UserID = holder.ID},
                                  {{.Action = route.action, .Scope = "datasources:uid:shared"}});
  }
  // Without what Viewers may do anyway.
  MUST(store.NewSession(ctx).Exec("UPDATE org_user SET role = 'Nobody' WHERE role = 'Viewer'"));
  Caller stranger = console.Stranger();
  Caller powerless = console.As(nobody);
  Caller nearMiss = console.As(near);
  Caller allowed = console.As(holder);
  for (const Route& route : Routes) {
    SCOPED_TRACE(text::Format("%s %s", route.method, route.path));
    EXPECT_THAT(Call(stranger, route, id), Answered(401));
    EXPECT_THAT(Call(powerless, route, id), Answered(403));
    if (std::string_view(route.path) != "/") {
      EXPECT_THAT(Call(nearMiss, route, id), Answered(403));
    }
    if (std::string_view(route.method) == "GET" || std::string_view(route.method) == "PUT") {
      EXPECT_THAT(Call(allowed, route, id), Answered(200));
    }
  }
  EXPECT_THAT(allowed.Delete(Root + "/name/metrics"), Answered(200));
}

TEST_P(DataSourceAPITest, ANewUidKeepsItsPeopleAndTheOldOneLosesThem) {
  constexpr std::string_view body = R"({"name":"%s","type":"x","access":"proxy","uid":"%s"})";
  Add(text::Format(body, "metrics", "old"));
  const testkit::Account holder = console.NewUser("hope");
  accesscontrol::testkit::Grant(store, {.UserID = holder.ID},
                                {{.Action = "datasources:write", .Scope = "datasources:uid:old"}});
  Caller hope = console.As(holder);
  const std::string change = text::Format(body, "metrics", "new");
  EXPECT_THAT(hope.Put(Root + "/uid/old", change), Answered(200));
  EXPECT_THAT(hope.Put(Root + "/uid/new", change), Answered(200));
  const std::string next = text::Format(body, "next", "old");
  Add(next);
  EXPECT_THAT(hope.Put(Root + "/uid/old", next), Answered(403));
}

TEST_P(DataSourceAPITest, NoOrganisationReachesAnothersDataSource) {
  const int64_t id = Add(R"({"name":"metrics","type":"prometheus","access":"proxy","url":"http://db","uid":"shared"})");
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  Caller intruder = outsider.With("X-Zephrin-Org-Id", "1");
  for (const Route& route : Routes) {
    SCOPED_TRACE(text::Format("%s %s", route.method, route.path));
    EXPECT_THAT(Call(intruder, route, id), Answered(403));
    if (std::string_view(route.path) != "/") {
      EXPECT_THAT(Call(outsider, route, id), Answered(404));
    }
  }
  EXPECT_EQ(outsider.Get(Root).Body, "[]");
  // In another organisation, a data source of the same name and uid has secrets of its own.
  Add(outsider, R"({"name":"metrics","type":"x","access":"proxy","uid":"shared","secureJsonData":{"token":"t"}})");
  EXPECT_THAT(outsider.Delete(Root + "/uid/shared"), Answered(200));
  EXPECT_THAT(admin.Get(Root + "/uid/shared"), Answered(200, R"({"type":"prometheus","secureJsonFields":{}})"));
}

class BehindAuthProxyTest : public DataSourceAPITest {
 protected:
  BehindAuthProxyTest()
      : DataSourceAPITest(
            "[auth.proxy]\nenabled = true\nheader_name = X-Proxy-User\n[quota]\nenabled = true\n"
            "org_data_source = 1\n[rbac]\nenabled = false") {}
};
ON_ALL_DATABASES(BehindAuthProxyTest);

TEST_P(BehindAuthProxyTest, ItsHeaderCannotBeForgedNorTheQuotaExceeded) {
  const auto body = [](const std::string& header) {
    return R"({"name":"n","type":"x","access":"proxy","jsonData":{"httpHeaderName7":")" + header + R"("}})";
  };
  EXPECT_THAT(admin.Post(Root, body("x-proxy-user")), Says(400, "Failed to add datasource"));
  const int64_t id = Add(body("X-Mine"));
  EXPECT_THAT(admin.Put(Path(id), body("x-proxy-USER")), Says(400, "Failed to update datasource"));
  EXPECT_THAT(admin.Post(Root, body("X-Mine")), Says(403, "data_source Quota reached"));

  Caller editor = console.As(console.NewUser("edna", "Editor"));
  EXPECT_THAT(editor.Get(Root), Answered(403));
  EXPECT_THAT(editor.Get(Root + "/id/n"), Answered(200));
}

}  // namespace
}  // namespace lumeris::api
