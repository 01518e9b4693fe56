#include "pkg/api/org/orgs.h"

#include "pkg/server/testkit/console.h"

namespace lumeris::api {
namespace {

using testkit::Account;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;

constexpr const char* AccessControlOff = "[rbac]\nenabled = false\n";

class OrgsAPITest : public testing::TestWithParam<std::string_view> {};
ON_ALL_DATABASES(OrgsAPITest);

TEST_P(OrgsAPITest, AServerAdministratorManagesOrganisations) {
  for (const char* settings : {"", AccessControlOff}) {
    SCOPED_TRACE(settings);
    Console console({.Driver = GetParam(), .Settings = settings});
    Caller admin = console.As(console.Admin());

    const testkit::Answer created = admin.Post("/api/orgs", R"({"name":"Lab","id":1,"userId":99})");
    EXPECT_THAT(created, Answered(200, R"({"message":"Organization created"})"));
    const std::string lab = "/api/orgs/" + created.Json()["orgId"].String();
    EXPECT_THAT(admin.Post("/api/orgs", R"({"name":"Lab"})"),
                Answered(409, R"({"message":"Organization name taken"})"));
    EXPECT_THAT(admin.Get(lab + "/users"), Answered(200, R"([{"login":"admin","role":"Admin"}])"));

    EXPECT_THAT(admin.Put(lab, R"({"name":"Main Org."})"), Answered(400, R"({"message":"Organization name taken"})"));
    EXPECT_THAT(admin.Put(lab, R"({"name":"Lab"})"), Answered(200));
    EXPECT_THAT(admin.Put(lab, R"({"name":"Lab 2"})"), Answered(200, R"({"message":"Organization updated"})"));
    EXPECT_THAT(admin.Put(lab + "/address", R"({"city":"Bonn","zipcode":"53111"})"),
                Answered(200, R"({"message":"Address updated"})"));
    constexpr const char* details =
        R"({"name":"Lab 2","address":{"address1":"","address2":"","city":"Bonn","zipCode":"53111","state":"",
            "country":""}})";
    EXPECT_THAT(admin.Get(lab), Answered(200, details));
    EXPECT_THAT(admin.Get("/api/orgs/name/Lab%202"), Answered(200, details));
    EXPECT_THAT(admin.Get("/api/orgs/name/Lab"), Answered(404, R"({"message":"Organization not found"})"));
    EXPECT_THAT(admin.Put("/api/orgs/99", R"({"name":"Nowhere"})"),
                Answered(500, R"({"message":"Failed to update organization"})"));

    for (const auto& [query, found] :
         {std::pair("", R"([{"name":"Lab 2"},{"id":1,"name":"Main Org."}])"),
          std::pair("?query=La", R"([{"name":"Lab 2"}])"), std::pair("?name=La", "[]"),
          std::pair("?perpage=1&page=1", R"([{"id":1}])"), std::pair("?page=99999999999999999999", "[]")}) {
      EXPECT_THAT(admin.Get(std::string("/api/orgs") + query), Answered(200, found)) << query;
    }

    EXPECT_THAT(admin.Delete("/api/orgs/1"), Answered(400, R"({"message":"Can not delete org for current user"})"));
    EXPECT_THAT(admin.Delete(lab), Answered(200, R"({"message":"Organization deleted"})"));
    EXPECT_THAT(admin.Delete(lab), Answered(404, R"({"message":"Failed to delete organization. ID not found"})"));
  }
}

TEST_P(OrgsAPITest, OthersReachTheOrganisationsThatTheyAdminister) {
  for (const char* settings : {"", AccessControlOff}) {
    SCOPED_TRACE(settings);
    Console console({.Driver = GetParam(), .Settings = settings});
    const std::string lab = "/api/orgs/" + std::to_string(console.NewOrg("Lab"));
    Caller viewer = console.As(console.NewUser("vera"));
    Caller chief = console.As(console.NewUser("adam", "Admin"));

    for (Caller* caller : {&viewer, &chief}) {
      EXPECT_THAT(caller->Get("/api/org"), Answered(200, R"({"id":1,"name":"Main Org."})"));
      EXPECT_THAT(caller->Get("/api/orgs"), Answered(403));
      EXPECT_THAT(caller->Get("/api/orgs/name/Lab"), Answered(403));
      EXPECT_THAT(caller->Get(lab), Answered(403));
      EXPECT_THAT(caller->Put(lab, R"({"name":"Mine"})"), Answered(403));
      EXPECT_THAT(caller->Put(lab + "/address", R"({"city":"Mine"})"), Answered(403));
      EXPECT_THAT(caller->Delete(lab), Answered(403));
    }
    EXPECT_THAT(viewer.Put("/api/org", R"({"name":"Ours"})"), Answered(403));
    EXPECT_THAT(viewer.Put("/api/org/address", R"({"city":"Bonn"})"), Answered(403));
    EXPECT_THAT(chief.Put("/api/org", R"({"name":"Ours"})"), Answered(200));
    EXPECT_THAT(chief.Put("/api/org/address", R"({"city":"Bonn"})"), Answered(200));
    EXPECT_THAT(viewer.Get("/api/org"), Answered(200, R"({"name":"Ours","address":{"city":"Bonn"}})"));
    EXPECT_THAT(console.Stranger().Get("/api/org"), Answered(401));
  }
}

TEST(OrgsAPI, WhoMayCreateOne) {
  const struct {
    const char* settings;
    int asAdmin;
    int asViewer;
  } cases[] = {
      {"[users]\nallow_org_create = false\n", 200, 403},
      {"[users]\nallow_org_create = true\n", 200, 403},
      {"[rbac]\nenabled = false\n[users]\nallow_org_create = false\n", 200, 403},
      {"[rbac]\nenabled = false\n[users]\nallow_org_create = true\n", 200, 200},
      {"[quota]\nenabled = true\nglobal_org = 1\n", 403, 403},
  };
  for (const auto& [settings, asAdmin, asViewer] : cases) {
    SCOPED_TRACE(settings);
    Console console(settings);
    EXPECT_THAT(console.As(console.Admin()).Post("/api/orgs", R"({"name":"a"})"), Answered(asAdmin));
    EXPECT_THAT(console.As(console.NewUser("vera")).Post("/api/orgs", R"({"name":"b"})"), Answered(asViewer));
  }
}

TEST(OrgsAPI, OnlySomebodyWithAnAccountMakesOne) {
  Console console("[rbac]\nenabled = false\n[users]\nallow_org_create = true\n[auth.anonymous]\nenabled = true\n");
  Caller admin = console.As(console.Admin());
  const std::string key = admin.Post("/api/auth/keys", R"({"name":"k","role":"Admin"})").Json()["key"].String();
  for (Caller caller : {console.Stranger(), console.Stranger().WithBearer(key)}) {
    EXPECT_THAT(caller.Get("/api/org"), Answered(200));
    EXPECT_THAT(caller.Post("/api/orgs", R"({"name":"a"})"), Answered(403, R"({"message":"Access denied"})"));
  }
  EXPECT_THAT(admin.Get("/api/orgs"), Answered(200, R"([{"name":"Main Org."}])"));
}

TEST(OrgsAPI, RefusesWhatItCannotRead) {
  Console console(AccessControlOff);
  Caller admin = console.As(console.Admin());
  for (const char* body : {"", "[", R"({"name":""})", R"({"name":7})", R"({"name":null})"}) {
    SCOPED_TRACE(body);
    EXPECT_THAT(admin.Post("/api/orgs", body), Answered(400, R"({"message":"bad request data"})"));
    EXPECT_THAT(admin.Put("/api/orgs/1", body), Answered(400, R"({"message":"bad request data"})"));
    EXPECT_THAT(admin.Put("/api/org", body), Answered(400, R"({"message":"bad request data"})"));
  }
  EXPECT_THAT(admin.With("Content-Type", "text/plain").Post("/api/orgs", R"({"name":"a"})"), Answered(400));
  for (const char* id : {"x", "9223372036854775808"}) {
    const std::string org = std::string("/api/orgs/") + id;
    EXPECT_THAT(admin.Get(org), Answered(400, R"({"message":"orgId is invalid"})"));
    EXPECT_THAT(admin.Put(org, R"({"name":"a"})"), Answered(400, R"({"message":"orgId is invalid"})"));
    EXPECT_THAT(admin.Delete(org), Answered(400, R"({"message":"orgId is invalid"})"));
  }
}

}  // namespace
}  // namespace lumeris::api
