/*
 * Tests the user search over HTTP on each configured database. The fixture mounts both handlers
 * behind a middleware that grants read permission from a request header, and creates bob and ann
 * beside the existing admin. The tests send requests through Get and compare the answers with JSON
 * that names just the fields of interest.
 */
#include "pkg/services/searchusers/searchusers.h"

#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/user/user.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::searchusers {
namespace {

using testkit::Answered;

class UserSearchTest : public testkit::ConsoleTest {
 protected:
  UserSearchTest() : ConsoleTest("[security]\ndisable_gravatar = false") {
    // The caller may read the users whom the header names.
    const web::Handler identify = web::testkit::WithReqContext([](models::ReqContext& c) {
      c.OrgID = testkit::MainOrgID;
      // An empty header grants nothing, which the last requests of PagesAndFilters use to make the
      // search fail.
      if (const std::string scope(c.Req().Header.Get("X-Readable")); !scope.empty()) {
        c.Permissions[c.OrgID] = user::ScopesByAction{{"users:read", {scope}}};
      }
    });
    graph.RouteRegister->Get("/found", identify, routing::Wrap(&*graph.UserSearch, &OSSService::SearchUsers));
    graph.RouteRegister->Get("/paged", identify, routing::Wrap(&*graph.UserSearch, &OSSService::SearchUsersWithPaging));
  }

  // The email contains "example", so that query finds bob and ann by email but not admin.
  int64_t NewUser(const std::string& login) {
    return MUST(graph.Users->Create(ctx, {.Email = login + "@example.org", .Login = login})).ID;
  }

  testkit::Answer Get(std::string_view target, std::string_view readable = "global.users:*") {
    return console.Stranger().With("X-Readable", readable).Get(target);
  }

  // Members are initialised in order of declaration: graph must come before bob and ann, since
  // NewUser reads it.
  wiring::Graph& graph = console.Services();
  const int64_t bob = NewUser("bob");
  const int64_t ann = NewUser("ann");
};
ON_ALL_DATABASES(UserSearchTest);

TEST_P(UserSearchTest, PagesAndFilters) {
  // Puts the two users on either side of the cutoff. Counted from bob's visit, ann is seen at 1 s
  // and the clock ends at 1 s + 720 h - 1 s = 720 h. The cutoff is then exactly bob's time, which
  // the strict comparison rejects, while ann is one second inside.
  MUST(graph.Users->UpdateLastSeenAt(ctx, {bob}));
  console.Clock.Advance(1s);
  MUST(graph.Users->UpdateLastSeenAt(ctx, {ann}));
  console.Clock.Advance(720h - 1s);

  const std::string all = R"({"totalCount":3,"users":[{"login":"admin"},{"login":"ann"},{"login":"bob"}],
                              "page":1,"perPage":1000})";
  // Unusable paging values fall back to page 1 with 1000 per page. With two per page in login
  // order, admin and ann fill the first page and bob is alone on the second.
  const std::pair<std::string, std::string> cases[] = {
      {"", all},
      {"perpage=-5&page=x", all},
      {"perpage=2&page=2", R"({"totalCount":3,"users":[{"login":"bob"}],"page":2,"perPage":2})"},
      {"query=example", R"({"totalCount":2,"users":[{"login":"ann"},{"login":"bob"}]})"},
      {"query=nobody", R"({"totalCount":0,"users":null})"},
      {"activeLast30Days=true&activeLast30Days=false", R"({"totalCount":1,"users":[{"login":"ann"}]})"},
      {"activeLast30Days=false", all},
      {"activeLast30Days=", all},
  };
  const testkit::LogCapture capture;
  for (const auto& [parameters, expected] : cases) {
    EXPECT_THAT(Get("/paged?" + parameters), Answered(200, expected)) << parameters;
  }
  // The warning comes from the empty activeLast30Days value alone; requests without the parameter
  // must not log one.
  EXPECT_EQ(capture.Find("Cannot initialise the filter.").size(), 1);

  // A scope for one user narrows the list to that user without an error.
  EXPECT_THAT(Get("/found", text::Format("global.users:id:%d", bob)), Answered(200, R"([{"login":"bob"}])"));
  EXPECT_EQ(Get("/found?query=nobody").Body, "null");
  for (const char* path : {"/found", "/paged"}) {
    EXPECT_THAT(Get(path, ""), Answered(500, R"({"message":"Failed to fetch users"})"));
  }
}

TEST_P(UserSearchTest, ShowsAvatarsAndHowUsersSignIn) {
  EXPECT_THAT(Get("/found?query=ann"),
              Answered(200, R"([{"authLabels":[],"avatarUrl":"/avatar/8b5a6a28fc840441be692d74a81ccd1a"}])"));

  // Each round adds a newer sign-in row and expects just its label, so the latest row decides.
  // Case matters: "oauth_github" gives "GitHub", but "oauth_GitHub" gives the general "OAuth".
  const std::pair<const char*, const char*> labels[] = {
      {"oauth_github", "GitHub"}, {"", "LDAP"}, {"oauth_catalog_portal", ""}, {"oauth_GitHub", "OAuth"}};
  for (const auto& [authModule, label] : labels) {
    // Gives each row a distinct creation time, so which one is latest is unambiguous.
    console.Clock.Advance(1s);
    sqlstore::testkit::InsertRow(dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore), "user_auth",
                                 {{"user_id", ann}, {"auth_module", authModule}, {"created", console.Clock.Now()}});
    EXPECT_THAT(Get("/found?query=ann"), Answered(200, text::Format(R"([{"authLabels":[%q]}])", label)));
  }
}

}  // namespace
}  // namespace lumeris::searchusers
