/*
 * Tests the route tree with tables of routes and expected texts. Find builds a tree, numbers the
 * routes by their place in the list and writes the result as one string, which shows both the
 * route and its parameters. The second test adds routes that clash or are malformed, and compares
 * the whole message.
 */
#include "pkg/services/live/pipeline/tree/tree.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::tree {
namespace {

/// "number name=value ..." of what is found, or "nothing".
std::string Find(const std::vector<std::string>& routes, std::string_view path) {
  Node root;
  for (size_t i = 0; i < routes.size(); ++i) {
    EXPECT_OK(root.AddRoute(routes[i], i));
  }
  const NodeValue found = root.GetValue(path, /*unescape=*/true);
  std::string text = found.Handler ? std::to_string(*found.Handler) : "nothing";
  for (const Param& param : found.Params) {
    text += text::Concat(" ", param.Key, "=", param.Value);
    // Get returns the first parameter of a name, so a route in these cases must not use a name
    // twice.
    EXPECT_EQ(found.Params.Get(param.Key), param.Value);
  }
  return text;
}

// With "/:p/b/c" and "/a/:x", the path "/a/b/c" takes the fixed "a/" and then x=b. That leaves
// "/c" with nowhere to go, and ":p" isn't tried any more.
TEST(RouteTree, FindsTheRouteOfAPath) {
  const std::tuple<std::vector<std::string>, const char*, const char*> cases[] = {
      {{}, "/a", "nothing"},
      {{"/"}, "/", "0"},
      {{"/stream/:name", "/stream/abc"}, "/stream/abc", "1"},
      {{"/stream/:name", "/stream/abc"}, "/stream/abd", "0 name=abd"},
      {{"/stream/:name/x", "/stream/a/y"}, "/stream/a/x", "0 name=a"},
      {{"/stream/:name/x", "/stream/a/y"}, "/stream/a/z", "nothing"},
      {{"/stream/*rest"}, "/stream/a/b", "0 rest=/a/b"},
      {{"/stream/*rest"}, "/stream/", "0 rest=/"},
      {{"/stream/*rest"}, "/stream", "nothing"},
      {{"/a-:x/:y"}, "/a-1%2F2/b+c%", "0 x=1/2 y=b+c%"},
      {{"/:p/b/c", "/a/:x"}, "/a/b/c", "nothing"},
      {{"/abc", "/a:p", "/ab:q"}, "/abd", "2 q=d"},
      {{"/abc", "/a:p", "/ab:q/r"}, "/abc/s", "nothing"},
  };
  for (const auto& [routes, path, expected] : cases) {
    EXPECT_EQ(Find(routes, path), expected) << text::Join(routes, " ") << " for " << path;
  }
}

// The last route of a case is the one that must fail, so their order counts.
TEST(RouteTree, TellsWhichRoutesStandInEachOthersWay) {
  // The long route has 1026 bytes, and its message shows the first 100. "/a*x" is there twice
  // because a new tree finds the wildcard after the text "/a", while a tree that has "/a" finds it
  // at the start of the rest.
  const std::tuple<std::vector<std::string>, std::string> cases[] = {
      {{"/stream/a", "/stream/a"}, "handler are already registered for path '/stream/a'"},
      {{"/stream/:a", "/stream/:b"},
       "':b' in new path '/stream/:b' conflicts with existing wildcard ':a' in existing prefix '/stream/:a'"},
      {{"/s/*all", "/s/a/b"},
       "'/a/b' in new path '/s/a/b' conflicts with existing wildcard '/*all' in existing prefix '/s/*all'"},
      {{"/s/ab/c", "/s/*all"},
       "catch-all wildcard '*all' in new path '/s/*all' conflicts with existing path segment 'ab' in existing prefix "
       "'/s/ab'"},
      {{"/a/", "/a/*x"},
       "catch-all wildcard '*x' in new path '/a/*x' conflicts with existing path segment '' in existing prefix '/a/'"},
      {{"/a:b:c"}, "only one wildcard per path segment is allowed, has: ':b:c' in path '/a:b:c'"},
      {{"/a/:"}, "wildcards must be named with a non-empty name in path '/a/:'"},
      {{"/x/*"}, "wildcards must be named with a non-empty name in path '/x/*'"},
      {{"/a/*x/y"}, "catch-all routes are only allowed at the end of the path in path '/a/*x/y'"},
      {{"/a*x"}, "no / before catch-all in path '/a*x'"},
      {{"/a" + std::string(1024, 'a')},
       text::Concat("path is longer than 1024 bytes: '/", std::string(99, 'a'), "...'")},
      {{"/a", "/a*x"}, "no / before catch-all in path '/a*x'"},
  };
  for (const auto& [routes, expected] : cases) {
    Node root;
    Result<> added;
    for (const std::string& route : routes) {
      // This looks at the route before, so a failure ahead of the last route ends the test.
      ASSERT_OK(added);
      added = root.AddRoute(route, 0);
    }
    EXPECT_FAILS(added, expected);
  }
}

}  // namespace
}  // namespace lumeris::tree
