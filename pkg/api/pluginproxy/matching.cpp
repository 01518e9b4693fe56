#include "pkg/api/pluginproxy/matching.h"

#include <algorithm>

#include "base/text/strings.h"
#include "base/url/escape.h"
#include "pkg/web/tree.h"

namespace lumeris::pluginproxy {
namespace {

using plugins::Route;
using roletype::RoleType;

bool TakesMethod(const Route& route, std::string_view method) {
  return route.Method.empty() || route.Method == "*" || route.Method == method;
}

bool Admits(const Route& route, const RoleType& role) {
  return route.ReqRole.Empty() || role.Includes(route.ReqRole);
}

bool HasDotSegment(std::string_view path) {
  return std::ranges::any_of(text::SplitViews(path, "/"),
                             [](std::string_view segment) { return segment == "." || segment == ".."; });
}

/// With each run of "/" as one, and none at the start.
std::string WithSingleSlashes(std::string_view path) {
  std::string single;
  for (const char byte : path) {
    if (byte != '/' || (!single.empty() && single.back() != '/')) {
      single += byte;
    }
  }
  return single;
}

char TakeDecodedByte(std::string_view& escaped) {
  const std::string_view written = escaped.substr(0, escaped.front() == '%' ? 3 : 1);
  escaped.remove_prefix(written.size());
  return MUST(url::PathUnescape(written)).front();
}

std::optional<AppRoute> Match(std::span<const Route> routes, std::string_view method, std::string_view escapedPath) {
  static const http::Handler unused;
  for (const Route& route : routes) {
    if (!TakesMethod(route, method)) {
      continue;
    }
    web::Tree pattern;
    pattern.Add(route.Path, unused);
    web::RouteParams params;
    if (pattern.Match(escapedPath, params) != nullptr) {
      return AppRoute{.Route = &route, .Captured = params["*"]};
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string_view> CutRoutePath(std::string_view escapedPath, std::string_view routePath) {
  const std::string wanted = WithSingleSlashes(routePath);
  if (wanted.empty()) {
    return escapedPath;
  }
  size_t matched = 0;
  char previous = '/';
  while (!escapedPath.empty()) {
    std::string_view rest = escapedPath;
    const char byte = TakeDecodedByte(rest);
    if (byte != '/' || previous != '/') {
      if (matched == wanted.size()) {
        break;
      }
      if (byte != wanted[matched]) {
        return std::nullopt;
      }
      ++matched;
    }
    previous = byte;
    escapedPath = rest;
  }
  return matched == wanted.size() ? std::optional(escapedPath) : std::nullopt;
}

Result<const Route*> FindRoute(std::span<const Route> routes, std::string_view method, std::string_view escapedPath,
                               const RoleType& role) {
  if (HasDotSegment(TRY(url::PathUnescape(escapedPath)))) {
    return ErrRouteAccessDenied;
  }
  for (const Route& route : routes) {
    const auto rest = TakesMethod(route, method) ? CutRoutePath(escapedPath, route.Path) : std::nullopt;
    if (!rest) {
      continue;
    }
    // The rest may begin in the middle of a segment: "api../x" after "api".
    if (!Admits(route, role) || HasDotSegment(TRY(url::PathUnescape(*rest)))) {
      return ErrRouteAccessDenied;
    }
    return &route;
  }
  return static_cast<const Route*>(nullptr);
}

Result<AppRoute> FindAppRoute(std::span<const Route> routes, std::string_view method, std::string_view escapedPath,
                              const RoleType& role) {
  std::optional<AppRoute> found = Match(routes, method, escapedPath);
  if (!found || HasDotSegment(found->Captured)) {
    return ErrRouteNotFound;
  }
  // What the upstream gets is decoded, and it may take several "/" for one. So the role of the route that matches such
  // a path is needed too.
  const std::string plain = WithSingleSlashes(text::ReplaceAll(text::ReplaceAll(escapedPath, "%2F", "/"), "%2f", "/"));
  const std::optional<AppRoute> guard = Match(routes, method, plain);
  if (!Admits(*found->Route, role) || (guard && !Admits(*guard->Route, role))) {
    return ErrRouteAccessDenied;
  }
  return std::move(*found);
}

}  // namespace lumeris::pluginproxy
