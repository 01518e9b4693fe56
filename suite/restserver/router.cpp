/*
 * Matches request paths against route patterns and answers with a handler, a redirect or an error
 * reply. The router first compares the path with its cleaned form, then walks the routes in their
 * given order, so a specific pattern must stand before a general one that also fits.
 * ListenAndServe is separate and serves any handler.
 */
#include "suite/restserver/router.h"

#include <algorithm>
#include <optional>

#include "base/http/server.h"
#include "base/net/listener.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::restserver {
namespace {

constexpr size_t MaxHeadSize = size_t{64} << 10;

/// The values of the variables, when the whole path fits the pattern.
std::optional<std::vector<std::string>> Match(std::string_view pattern, std::string_view path) {
  std::vector<std::string> variables;
  // Each round takes the text up to the next "{", then one variable. "/v1/{kind}" on "/v1/a b"
  // consumes "/v1/", yields "a b" and leaves both sides empty, which is a match.
  while (!pattern.empty()) {
    const size_t literal = std::min(pattern.find('{'), pattern.size());
    if (!text::ConsumePrefix(path, pattern.substr(0, literal))) {
      return std::nullopt;
    }
    pattern.remove_prefix(literal);
    if (pattern.empty()) {
      break;
    }
    const auto [variable, rest, closed] = text::Cut(pattern, "}");
    const std::string_view value = variable.ends_with("...") ? path : path.substr(0, path.find('/'));
    if (value.empty() && !variable.ends_with("...")) {
      return std::nullopt;
    }
    variables.emplace_back(value);
    path.remove_prefix(value.size());
    pattern = rest;
  }
  return path.empty() ? std::optional(variables) : std::nullopt;
}

std::string CleanPath(std::string_view path) {
  std::string clean = path::Clean(text::Concat("/", path));
  // Clean drops a final "/". It is put back so that only RemovesTrailingSlash decides about it.
  return path.ends_with('/') && clean != "/" ? clean + "/" : clean;
}

void MoveTo(http::ResponseWriter& writer, url::URL url, std::string path) {
  url.Path = std::move(path);
  writer.Header().Set("Location", url.String());
  writer.WriteHeader(http::StatusMovedPermanently);
}

}  // namespace

Router::Router(std::vector<Route> routes, RouterOptions options)
    : routes(std::move(routes)), options(std::move(options)) {}

void Router::operator()(http::ResponseWriter& writer, http::Request& request) const {
  const std::string& path = request.URL.Path;
  if (std::string clean = CleanPath(path); clean != path) {
    return MoveTo(writer, request.URL, std::move(clean));
  }
  const std::string_view shorter = text::TrimSuffix(path, "/");
  bool hasRoute = false;
  for (const Route& route : routes) {
    // With "/v1/{kind}/{id}/{rest...}", "/v1/a/7/b/" moves to "/v1/a/7/b", but "/v1/a/7/" is
    // served, because the shorter path doesn't fit.
    if (options.RemovesTrailingSlash && path.size() > 1 && shorter != path && Match(route.Pattern, shorter)) {
      return MoveTo(writer, request.URL, std::string(shorter));
    }
    const auto variables = Match(route.Pattern, path);
    if (variables && route.Method == request.Method) {
      // The span points into this local vector, so a handler must copy the values it keeps beyond
      // the call.
      return route.Handle(writer, request, *variables);
    }
    // A path that fits some route gets 405 instead of 404, but only after all routes were tried,
    // as a later one may have the method.
    hasRoute |= variables.has_value();
  }
  hasRoute ? options.MethodNotAllowed(writer, request) : options.NotFound(writer, request);
}

Result<> ListenAndServe(std::string_view address, http::Handler handler) {
  const auto server =
      TRY(http::Server::New(std::move(handler), {.StallTimeout = Duration::zero(), .MaxHeaderBytes = MaxHeadSize}));
  const auto listener = TRY(net::Listen({}, net::Network::TCP, address));
  return server->Serve(*listener);
}

}  // namespace lumeris::restserver
