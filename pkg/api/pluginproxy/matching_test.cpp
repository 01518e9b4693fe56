#include "pkg/api/pluginproxy/matching.h"

#include "base/testkit/expect.h"

namespace lumeris::pluginproxy {
namespace {

using roletype::RoleAdmin;
using roletype::RoleEditor;
using roletype::RoleViewer;

std::string Outcome(const Result<const plugins::Route*>& found) {
  if (!found) {
    return std::string(found.Err().Text());
  }
  return *found != nullptr ? (*found)->URL : "none";
}

std::string Outcome(const Result<AppRoute>& found) {
  return found ? found->Route->URL + " " + found->Captured : std::string(found.Err().Text());
}

TEST(FindRoute, GoesByWhereAPathLeads) {
  const std::string denied = "plugin proxy route access denied";
  const std::vector<plugins::Route> routes{
      {.Path = "admin", .ReqRole = RoleAdmin, .URL = "admin"},
      {.Path = "/edit//x/", .Method = "POST", .ReqRole = RoleEditor, .URL = "edit"},
      {.Path = "api", .Method = "GET", .URL = "get"},
      {.Path = "api", .Method = "*", .URL = "any"},
  };
  const struct {
    const char* method;
    const char* path;
    roletype::RoleType role;
    std::string expected;
  } cases[] = {
      {"GET", "admin/x", RoleAdmin, "admin"},       {"GET", "admin/x", RoleEditor, denied},
      {"GET", "administer", RoleEditor, denied},    {"GET", "%61dmin/x", RoleEditor, denied},
      {"GET", "/admin/x", RoleEditor, denied},      {"GET", "%2F/admin", RoleEditor, denied},
      {"GET", "x/../admin/x", RoleAdmin, denied},   {"GET", "x/%2e%2E/admin/x", RoleAdmin, denied},
      {"GET", "x%2F..%2Fadmin", RoleAdmin, denied}, {"GET", "./admin", RoleAdmin, denied},
      {"GET", "api../x", RoleAdmin, denied},        {"GET", "api%2E/x", RoleAdmin, denied},
      {"GET", "x/.../y..", RoleViewer, "none"},     {"GET", "%2561dmin", RoleViewer, "none"},
      {"POST", "edit/x/y", RoleEditor, "edit"},     {"POST", "edit%2f//x//y", RoleViewer, denied},
      {"GET", "edit/x/y", RoleViewer, "none"},      {"GET", "api/x", RoleViewer, "get"},
      {"POST", "apix", RoleViewer, "any"},          {"get", "", RoleViewer, "none"},
  };
  for (const auto& example : cases) {
    EXPECT_EQ(Outcome(FindRoute(routes, example.method, example.path, example.role)), example.expected)
        << example.method << " " << example.path;
  }
}

TEST(CutRoutePath, LeavesTheRestAsItIsWritten) {
  const struct {
    const char* path;
    const char* route;
    const char* rest;
  } cases[] = {
      {"api/a%20b/c%2Fd", "api", "/a%20b/c%2Fd"},
      {"%61pi/x", "/api/", "x"},
      {"//api//%2Fx", "api/", "x"},
      {"api//x", "api", "//x"},
      {"api", "api", ""},
      {"//x", "", "//x"},
  };
  for (const auto& example : cases) {
    EXPECT_EQ(CutRoutePath(example.path, example.route), example.rest) << example.path;
  }
  EXPECT_EQ(CutRoutePath("ap", "api"), std::nullopt);
}

TEST(FindAppRoute, MatchesLikeTheRouterAndNeverLeavesTheRoute) {
  const std::string denied = "plugin proxy route access denied";
  const std::string none = "plugin route match not found";
  const std::vector<plugins::Route> routes{
      {.Path = "api/admin/*", .ReqRole = RoleAdmin, .URL = "admin"},
      {.Path = "api/*", .Method = "POST", .URL = "post"},
      {.Path = "api/*", .URL = "api"},
      {.Path = "one", .URL = "one"},
  };
  const struct {
    const char* method;
    const char* path;
    roletype::RoleType role;
    std::string expected;
  } cases[] = {
      {"GET", "api/a/b%2Fc", RoleViewer, "api a/b/c"},
      {"POST", "/api/a", RoleViewer, "post a"},
      {"GET", "api", RoleViewer, none},
      {"GET", "one/", RoleViewer, "one "},
      {"GET", "one/x", RoleViewer, none},
      {"GET", "api/admin/x", RoleAdmin, "admin x"},
      {"GET", "api/admin/x", RoleEditor, denied},
      {"GET", "api//admin/x", RoleEditor, denied},
      {"GET", "api/admin%2Fx", RoleEditor, denied},
      {"GET", "api/%61dmin%2fx", RoleEditor, denied},
      {"GET", "api/admin%2Fx", RoleAdmin, "api admin/x"},
      {"GET", "api/../x", RoleAdmin, none},
      {"GET", "api/a/%2E%2e/%2e./x", RoleAdmin, none},
      {"GET", "api/a%2F..%2Fx", RoleAdmin, none},
  };
  for (const auto& example : cases) {
    EXPECT_EQ(Outcome(FindAppRoute(routes, example.method, example.path, example.role)), example.expected)
        << example.method << " " << example.path;
  }
  EXPECT_EQ(Outcome(FindAppRoute(std::vector<plugins::Route>{{.Path = "*", .URL = "all"}}, "GET", "", RoleViewer)),
            "all ");
}

}  // namespace
}  // namespace lumeris::pluginproxy
