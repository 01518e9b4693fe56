#include "pkg/middleware/route_name.h"

namespace lumeris::middleware {
namespace {

constexpr ContextKey<std::string> RouteNameKey;

struct KnownPath {
  std::string_view start;
  std::string_view name;
  bool exact = false;
};

constexpr KnownPath KnownPaths[] = {
    {"/favicon.ico", "public-assets"},
    {"/public/", "public-assets"},
    {"/metrics", "/metrics"},
    {"/healthz", "/healthz"},
    {"/api/health", "/api/health"},
    {"/robots.txt", "/robots.txt", true},
    {"/debug/pprof", "/debug/pprof-handlers"},
};

std::optional<std::string_view> KnownPathName(std::string_view path) {
  for (const KnownPath& known : KnownPaths) {
    if (known.exact ? path == known.start : path.starts_with(known.start)) {
      return known.name;
    }
  }
  return std::nullopt;
}

}  // namespace

web::Handler ProvideRouteOperationName(std::string_view name) {
  return [name = std::string(name)](http::ResponseWriter& /*writer*/, http::Request& request) {
    if (!RouteOperationName(request)) {
      request.Context = request.Context.With(RouteNameKey, name);
    }
  };
}

std::optional<std::string_view> RouteOperationName(const http::Request& request) {
  if (const std::string* stored = request.Context.Value(RouteNameKey)) {
    return *stored;
  }
  return KnownPathName(request.URL.Path);
}

}  // namespace lumeris::middleware
