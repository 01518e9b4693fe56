// How long the router takes to find a handler among 317 routes shaped like the API's, beside a plain hash table of the
// same paths, which can't tell parameters. The target is under 2 microseconds.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <unordered_set>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/web/router.h"

namespace lumeris {
namespace {

// Registers 317 made-up patterns in one router, builds a matching URL for each, and times lookups
// in three groups: plain paths, paths with parameters and paths with a trailing wildcard. A group
// is first checked to reach real routes; only then is the router timed against a hash set of the
// same paths. The router is filled before the first comparison, so each group is searched among
// all the routes.
constexpr size_t RouteCount = 317;
constexpr int Rounds = 20;
constexpr int Passes = 100;

constexpr std::string_view Resources[] = {
    "admin/users",   "admin/ldap",  "alert-notifications",
    "alerts",        "annotations", "auth/keys",
    "comments",      "dashboards",  "datasources",
    "folders",       "gnet",        "library-elements",
    "live",          "org/invites", "org/users",
    "orgs",          "playlists",   "plugin-proxy",
    "plugins",       "preferences", "provisioning",
    "query-history", "search",      "serviceaccounts",
    "short-urls",    "snapshots",   "stars",
    "storage",       "teams",       "user/orgs",
    "users",         "v1/rules",
};

constexpr std::string_view Operations[] = {
    "",
    "/search",
    "/tags",
    "/:id",
    "/uid/:uid",
    "/name/:name",
    "/:id/permissions",
    "/:id/members/:userId",
    "/uid/:uid/versions/:version",
    "/:id/resources/*",
};

std::vector<std::string> Patterns() {
  std::vector<std::string> patterns;
  for (const std::string_view resource : Resources) {
    for (const std::string_view operation : Operations) {
      patterns.push_back(text::Concat("/api/", resource, operation));
    }
  }
  // 32 resources times 10 operations give 320 patterns, and the last three, all under v1/rules,
  // are cut off. With fewer than 317 combinations, resize would add empty patterns instead.
  patterns.resize(RouteCount);
  return patterns;
}

url::URL RequestFor(std::string_view pattern) {
  url::URL url;
  url.Path = text::Join(text::SplitViews(pattern, "/"), "/", [](std::string_view segment) -> std::string_view {
    if (segment == "*") {
      return "api/v1/label/job/values";
    }
    return segment.starts_with(':') ? "nErXDvCkzz4Fq1" : segment;
  });
  return url;
}

/// Nanoseconds for each URL, in the best of some rounds.
template <class Lookup>
double Measure(const std::vector<url::URL>& urls, Lookup lookup) {
  const tasks::Clock& clock = tasks::Clock::System();
  Duration best = Duration::max();
  for (int round = 0; round < Rounds; ++round) {
    const Instant start = clock.Monotonic();
    for (int pass = 0; pass < Passes; ++pass) {
      for (const url::URL& url : urls) {
        // Without this the compiler could drop a lookup whose result nobody reads.
        benchmark::DoNotOptimize(lookup(url));
      }
    }
    best = std::min(best, clock.Since(start));
  }
  // With 96 URLs a round makes 9,600 lookups, so a best round of 960,000 ns gives 100 ns. The list
  // must not be empty.
  return static_cast<double>(best.count()) / static_cast<double>(Passes * urls.size());
}

void Compare(const char* title, const web::Router& router, const std::vector<url::URL>& urls) {
  // An empty URL matches none of the routes, so this is the handler for a miss. It is told apart
  // by its address, because the routes are all registered with the same empty handler.
  const http::Handler& notFound = router.Find("GET", {}).Handle;
  std::unordered_set<std::string> paths;
  for (const url::URL& url : urls) {
    paths.insert(url.Path);
    if (&router.Find("GET", url).Handle == &notFound) {
      errors::Fail("no route for %s", url.Path);
    }
  }
  const double routed = Measure(urls, [&](const url::URL& url) { return router.Find("GET", url); });
  const double hashed = Measure(urls, [&](const url::URL& url) { return paths.contains(url.Path); });
  std::printf("%-16s %4.0f ns, a hash table %3.0f ns: ratio %.1f (target: under 2000 ns)\n", title, routed, hashed,
              routed / hashed);
}

void Run() {
  web::Router router;
  std::vector<url::URL> plain;
  std::vector<url::URL> withParameters;
  std::vector<url::URL> matchingAll;
  for (const std::string& pattern : Patterns()) {
    router.Get(pattern, {});
    // The wildcard is looked for first, because its patterns contain a parameter too. The groups
    // get 31, 190 and 96 URLs.
    auto& urls = pattern.contains('*') ? matchingAll : pattern.contains(':') ? withParameters : plain;
    urls.push_back(RequestFor(pattern));
  }
  Compare("static routes", router, plain);
  Compare("with parameters", router, withParameters);
  Compare("matching all", router, matchingAll);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::Run();
}
