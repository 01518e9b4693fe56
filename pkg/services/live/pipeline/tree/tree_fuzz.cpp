/*
 * Checks the route tree against a plain matcher on arbitrary input. The entry point gathers
 * patterns that fit together, looks the path up in their tree, and has Fill put the parameters
 * back into the route, which must give the path again. Where the two follow the same rules, Match
 * must also name the same route. Values are places in the list of routes, so both results can be
 * compared.
 */
#include <algorithm>

#include "base/text/strings.h"
#include "pkg/services/live/pipeline/pattern/pattern.h"
#include "pkg/services/live/pipeline/tree/tree.h"

namespace lumeris::tree {
namespace {

using Routes = std::vector<std::string>;

std::string_view Segment(std::string_view path) {
  return path.substr(0, path.find('/'));
}

// A final outcome may lack a value: the search has then ended at a wildcard, and earlier ones
// aren't tried.
struct Outcome {
  bool IsFinal = false;
  std::optional<size_t> Found;
};

std::optional<size_t> Find(const Routes& routes, const std::string& route) {
  const auto found = std::ranges::find(routes, route);
  return found != routes.end() ? std::optional<size_t>(found - routes.begin()) : std::nullopt;
}

/// Matches byte by byte. `done` is how the routes begin that have led here.
Outcome Match(const Routes& routes, const std::string& done, std::string_view rest) {
  if (rest.empty()) {
    const std::optional<size_t> found = Find(routes, done);
    return {.IsFinal = found.has_value(), .Found = found};
  }
  const auto continues = [&](const std::string& begin) {
    return std::ranges::any_of(routes, [&](const std::string& route) { return route.starts_with(begin); });
  };
  if (const std::string next = done + rest[0]; continues(next)) {
    if (const Outcome fixed = Match(routes, next, rest.substr(1)); fixed.IsFinal) {
      return fixed;
    }
  }
  // Routes that fit together have the same wildcard in one place, so the first one found speaks
  // for the others.
  for (size_t i = 0; i < routes.size(); ++i) {
    if (routes[i].starts_with(done + "*")) {
      return {.IsFinal = true, .Found = i};
    }
    if (routes[i].starts_with(done + ":")) {
      const std::string next = done + std::string(Segment(std::string_view(routes[i]).substr(done.size())));
      const std::string_view after = rest.substr(Segment(rest).size());
      // With the route "/a/:b" and the path "/a/b/c", `after` is "/c" and no route begins with
      // "/a/:b/", so the outcome is final and empty.
      return !after.empty() && continues(next + "/") ? Match(routes, next, after)
                                                     : Outcome{true, after.empty() ? Find(routes, next) : std::nullopt};
    }
  }
  return {};
}

/// The route with the parameters in place of its wildcards.
std::string Fill(std::string_view route, const Params& params) {
  std::string path;
  for (const Param& param : params) {
    const size_t wildcard = route.find_first_of(":*");
    path.append(route.substr(0, wildcard - (route[wildcard] == '*' ? 1 : 0))).append(param.Value);
    route.remove_prefix(wildcard + 1 + param.Key.size());
  }
  return path.append(route);
}

}  // namespace
}  // namespace lumeris::tree

// The first line is a channel, the others are patterns. Those that conflict with earlier ones are left out.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  tree::Routes lines = text::Split(std::string_view(reinterpret_cast<const char*>(data), size), "\n");
  const std::string path = "/" + lines[0];
  tree::Routes routes;
  const auto fill = [&](tree::Node& root, std::span<const std::string> all) {
    for (size_t i = 0; i < all.size(); ++i) {
      if (!root.AddRoute(all[i], i)) {
        return false;
      }
    }
    return true;
  };
  for (const std::string& line : std::span(lines).subspan(1).first(std::min<size_t>(lines.size() - 1, 12))) {
    routes.push_back("/" + line);
    // A failed AddRoute leaves a tree that must not be used, so each pattern is tried on a new
    // one, together with those kept so far.
    if (tree::Node root; !pattern::Valid(line) || !fill(root, routes)) {
      routes.pop_back();
    }
  }
  tree::Node root;
  fill(root, routes);

  // The parameters stay undecoded, or Fill couldn't give back the bytes of the path.
  const tree::NodeValue found = root.GetValue(path, false);
  if (found.Handler && tree::Fill(routes[*found.Handler], found.Params) != path) {
    errors::Fail("%q doesn't match %q", routes[*found.Handler], path);
  }
  const auto endsWithSlash = [](std::string_view text) { return text.ends_with('/'); };
  // Match would take a ":" or "*" in the path for a wildcard of a route. The limit on the length
  // keeps its recursion shallow.
  const bool isPlain = path.size() <= 200 && path.find_first_of(":*") == std::string::npos;
  // The tree may end its search early over a "/" at the end that is missing or left over, which
  // Match doesn't imitate.
  if (isPlain && !endsWithSlash(path) && std::ranges::none_of(routes, endsWithSlash) &&
      found.Handler != tree::Match(routes, "", path).Found) {
    errors::Fail("another route is found for %q", path);
  }
  return 0;
}
