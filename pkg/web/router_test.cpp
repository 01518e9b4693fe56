#include "pkg/web/router.h"

#include "base/errors/guard.h"
#include "base/testkit/expect.h"
#include "pkg/web/testkit/app.h"
#include "pkg/web/tree.h"

namespace lumeris::web {
namespace {

using testkit::App;
using testkit::Says;

/// Answers with the route's pattern and its parameters, sorted.
Handler Describes(std::string pattern) {
  return [pattern](Context& context) {
    const RouteParams& params = Params(context.Req());
    std::string answer = pattern;
    for (const auto& [name, value] : std::map<std::string, std::string>(params.begin(), params.end())) {
      answer += " " + name + "=" + value;
    }
    MUST(context.Resp().Write(answer));
  };
}

TEST(Router, MatchesPaths) {
  struct Case {
    std::vector<std::string> patterns;
    std::string path;
    std::string answer;
  };
  const std::string none = "404 page not found\n";
  const std::vector<std::string> allKinds = {"/k/*", "/k/:any", "/k/*.*", "/k/:id:int", "/k/7"};
  const Case cases[] = {
      {allKinds, "/k/7/", "/k/7"},
      {allKinds, "/k/8", "/k/:id:int :id=8"},
      {allKinds, "/k/x", "/k/*.* :path=x"},
      {allKinds, "/k/x/y", "/k/* *=x/y *0=x/y"},
      {{"/k/*", "/k/:first", "/k/:second"}, "/k/x", "/k/:first :first=x"},
      {{"/a/b/c", "/a/:x/d"}, "/a/b/d", "/a/:x/d :x=b"},
      {{"/"}, "/", "/"},
      {{"/api/search"}, "/api//search", none},
      {{"/api/users/:id"}, "/api/users//", "/api/users/:id :id="},
      {{"/api/users/:id"}, "/api/users/:id", "/api/users/:id :id=:id"},
      {{"/api/users/:id"}, "/api/users/1/2", none},
      {{"/a/:x/*"}, "/a/1/b/c", "/a/:x/* *=b/c *1=b/c :x=1"},
      {{"/a/*/c"}, "/a/b/c", "/a/*/c *=b *0=b"},
      {{"/files/*.*"}, "/files/a/b.tar.gz", "/files/*.* :ext=gz :path=a/b.tar"},
      {{"/n/:id([0-9]+)"}, "/n/abc123", "/n/:id([0-9]+) :id=123"},
      {{"/n/:id([0-9]+)", "/n/:name"}, "/n/abc", "/n/:name :name=abc"},
      {{"/v:major/:from-:to/:w:string"}, "/v2/a-b/c!", "/v:major/:from-:to/:w:string :from=a :major=2 :to=b :w=c"},
      {{"/user/?:id"}, "/user/7", "/user/?:id :id=7"},
      {{"/user/?:id"}, "/user", "/user/?:id"},
      {{"/?:id"}, "/", "/?:id"},
      {{"/api/:one"}, "/api/x%2Fy%20z", "/api/:one :one=x/y z"},
      {{"/api/:one"}, "/api/%2525", "/api/:one :one=%25"},
      {{"/api/:one", "/api/x/y"}, "/api/x%2Fy", "/api/x/y"},
      {{"/twice", "/twice/"}, "/twice/", "/twice"},
  };
  for (const Case& test : cases) {
    App app;
    for (const std::string& pattern : test.patterns) {
      app.Get(pattern, {Describes(pattern)});
    }
    EXPECT_EQ(app.Serve("GET", test.path).Body, test.answer) << test.path;
  }
}

TEST(Router, TellsMethodsApart) {
  App app;
  app.Get("/read", {Says("first")});
  app.Get("/read", {Says("second")});
  app.Handle("post", "/write", {Says("")});
  app.Any("/any", {Says("")});

  EXPECT_EQ(app.Serve("GET", "/read").Body, "first");
  const std::tuple<const char*, const char*, int> cases[] = {
      {"HEAD", "/read", 200},     {"get", "/read", 404},    {"POST", "/write", 200}, {"GET", "/write", 404},
      {"OPTIONS", "/write", 404}, {"OPTIONS", "/any", 200}, {"TRACE", "/any", 404},
  };
  for (const auto& [method, path, status] : cases) {
    EXPECT_EQ(app.Serve(method, path).Status, status) << method << " " << path;
  }
}

TEST(Router, GroupsLastOnlyWhileTheyAreOpen) {
  App app;
  app.Group("/a", [&] {
    app.Group("/b", [&] { app.Get("/c", {Says("route")}); }, {Says("guard")});
    app.Get("/d", {Says("unguarded")});
  });
  EXPECT_EQ(app.Serve("GET", "/a/b/c").Body, "guard");
  EXPECT_EQ(app.Serve("GET", "/a/d").Body, "unguarded");
}

TEST(Router, RefusesFaultyRoutes) {
  Router router;
  EXPECT_FAILS(errors::Guard([&] { router.Handle("brew", "/", {}); }), "unknown HTTP method: BREW");
  EXPECT_FAILS(errors::Guard([&] { router.Get("/:id([0-9]", {}); }), testing::HasSubstr("regexp"));
}

TEST(Leaf, BuildsPaths) {
  Tree tree;
  const http::Handler handle;
  const Leaf& leaf = tree.Add("/org/:org:int/:name([a-z]+)/*", handle);
  EXPECT_EQ(leaf.URLPath({{"org", "1"}, {":name", "n"}, {"*", "a/b"}}), "/org/1/n/a/b");
  EXPECT_FAILS(errors::Guard([&] { leaf.URLPath({{"org", "1"}, {"", "x"}}); }), "pair value cannot be empty: 2");
}

}  // namespace
}  // namespace lumeris::web
