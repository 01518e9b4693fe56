#include "pkg/web/router.h"

#include <algorithm>
#include <array>
#include <deque>
#include <unordered_map>

#include "base/http/reply.h"
#include "base/text/strings.h"
#include "pkg/web/tree.h"

namespace lumeris::web {
namespace {

constexpr std::array<std::string_view, 7> Methods = {"GET", "POST", "PUT", "DELETE", "PATCH", "OPTIONS", "HEAD"};

struct MethodRoutes {
  void Add(const std::string& pattern, const http::Handler& handle) {
    if (!byPattern.contains(pattern)) {
      byPattern.emplace(pattern, &tree.Add(pattern, handle));
    }
  }

  const Leaf* Find(const url::URL& url, RouteParams& params) const {
    // Most requests spell out a route without wildcards, and need no walk.
    if (!url.Path.contains(':') && !url.Path.contains('*')) {
      if (const auto found = byPattern.find(url.Path); found != byPattern.end()) {
        return found->second;
      }
    }
    return tree.Match(url.EscapedPath(), params);
  }

  Tree tree;
  std::unordered_map<std::string, const Leaf*> byPattern;
};

size_t IndexOf(std::string_view method) {
  return std::find(Methods.begin(), Methods.end(), method) - Methods.begin();
}

Handlers Joined(Handlers first, const Handlers& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

void DoNothing(http::ResponseWriter& /*writer*/, http::Request& /*request*/) {}

}  // namespace

struct Router::Routes {
  std::deque<http::Handler> chains;
  std::array<MethodRoutes, Methods.size()> byMethod;
};

Router::Router() : routes(std::make_unique<Routes>()) {
  NotFound({http::ReplyNotFound});
}

Router::~Router() = default;

void Router::Handle(std::string_view method, std::string_view pattern, const Handlers& handlers) {
  const std::string upper = text::AsciiUpper(method);
  if (upper != "*" && IndexOf(upper) == Methods.size()) {
    errors::Fail("unknown HTTP method: %s", upper);
  }
  const http::Handler& chain = routes->chains.emplace_back(Chain(Joined(group.handlers, handlers), DoNothing));
  for (size_t i = 0; i < Methods.size(); ++i) {
    if (upper == "*" || upper == Methods[i]) {
      routes->byMethod[i].Add(text::Concat(group.prefix, pattern), chain);
    }
  }
}

void Router::Get(std::string_view pattern, const Handlers& handlers) {
  Handle("GET", pattern, handlers);
  Handle("HEAD", pattern, handlers);
}

void Router::Group(std::string_view pattern, const std::function<void()>& addRoutes, const Handlers& handlers) {
  OpenGroup outer = group;
  group = {text::Concat(outer.prefix, pattern), Joined(outer.handlers, handlers)};
  addRoutes();
  group = std::move(outer);
}

void Router::NotFound(const Handlers& handlers) {
  notFound = Chain(handlers, DoNothing);
}

Router::Match Router::Find(std::string_view method, const url::URL& url) const {
  RouteParams params;
  const size_t index = IndexOf(method);
  const Leaf* leaf = index < Methods.size() ? routes->byMethod[index].Find(url, params) : nullptr;
  if (leaf == nullptr) {
    return {notFound, {}};
  }
  if (params.Has("*0")) {
    params.Set("*", std::string(params["*0"]));
  }
  return {*leaf->Handle, std::move(params)};
}

}  // namespace lumeris::web
