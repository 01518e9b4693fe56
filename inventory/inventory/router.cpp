#include "inventory/inventory/router.h"

#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "inventory/inventory/queries.h"

namespace lumeris::inventory {
namespace {

using restserver::Variables;

constexpr std::string_view JSONType = "application/json; charset=UTF-8";

Error Unauthenticated(const linelog::LineWriter& log, std::string_view reason) {
  log.Write(reason);
  return errors::Of(InventoryError{http::StatusUnauthorized, "Authentication error occurred."});
}

/// For the internal API.
Result<std::string> ExtractBearer(const http::Request& request, const linelog::LineWriter& log) {
  std::string_view value = request.Header.Get("Authorization");
  if (value.empty()) {
    return Unauthenticated(log, "Access Token does not set.");
  }
  if (!text::ConsumePrefix(value, "Bearer ")) {
    return Unauthenticated(log, "Bearer Token does not set.");
  }
  return std::string(value);
}

/// For the public API.
Result<std::string> ExtractAccessTokenHeader(const http::Request& request, const linelog::LineWriter& log) {
  const std::string_view value = request.Header.Get("X-Access-Token");
  if (value.empty()) {
    return Unauthenticated(log, "Access Token does not set.");
  }
  return std::string(value);
}

Result<std::string> Encode(json::Source found) {
  return TRY_OR(json::Marshal(found), MarshalFailure());
}

template <auto Query>
Result<std::string> List(const Context& ctx, const Registry& registry, Variables /*ids*/) {
  return Encode(TRY(Query(ctx, registry)));
}

template <auto Query>
Result<std::string> One(const Context& ctx, const Registry& registry, Variables ids) {
  return Encode(TRY(Query(ctx, registry, ids[0])));
}

/// A route that answers with what the registry says, as JSON.
struct QueryRoute {
  std::string_view Name;
  std::string_view Pattern;
  Result<std::string> (*Find)(const Context& ctx, const Registry& registry, Variables ids);
  Result<std::string> (*ExtractToken)(const http::Request& request, const linelog::LineWriter& log);
};

constexpr QueryRoute QueryRoutes[] = {
    {"InternalInventoryV1ArdentixsGet", "/internal/inventory/v1/ardentixs", List<GetLumerisArdentixs>, ExtractBearer},
    {"InternalInventoryV1ArdentixsIdGet", "/internal/inventory/v1/ardentixs/{id}", One<GetLumerisArdentix>,
     ExtractBearer},
    {"InternalInventoryV1DatacentersGet", "/internal/inventory/v1/datacenters", List<GetLumerisDacenters>,
     ExtractBearer},
    {"InternalInventoryV1DatacentersIdGet", "/internal/inventory/v1/datacenters/{id}", One<GetLumerisDacenter>,
     ExtractBearer},
    {"InternalInventoryV1ElementmanagersGet", "/internal/inventory/v1/elementmanagers", List<GetElementManagers>,
     ExtractBearer},
    {"InventoryV1ArdentixsGet", "/inventory/v1/ardentixs", List<GetLumerisArdentixs>, ExtractAccessTokenHeader},
    {"InventoryV1ArdentixsIdGet", "/inventory/v1/ardentixs/{id}", One<GetLumerisArdentix>, ExtractAccessTokenHeader},
    {"InventoryV1DatacentersGet", "/inventory/v1/datacenters", List<GetLumerisDacenters>, ExtractAccessTokenHeader},
    {"InventoryV1DatacentersIdGet", "/inventory/v1/datacenters/{id}", One<GetLumerisDacenter>,
     ExtractAccessTokenHeader},
};

void WriteError(http::ResponseWriter& writer, const InventoryError& error) {
  std::string body = error.Message;
  if (error.Code == http::StatusInternalServerError) {
    writer.Header().Set("Content-Type", JSONType);
    body = MUST(json::Marshal(restclient::ErrorResponse{.ErrorMessage = error.Message}));
  }
  writer.WriteHeader(error.Code);
  writer.Write(body).Ignore();
}

Result<std::string> Answer(const QueryRoute& route, const Registry& registry, const linelog::LineWriter& log,
                           const http::Request& request, Variables ids) {
  const std::string token = TRY(route.ExtractToken(request, log));
  return route.Find(request.Context.With(restclient::ContextAccessToken, token), registry, ids);
}

using HandleFunc = decltype(restserver::Route::Handle);

/// Logs each request when it has been answered.
HandleFunc Logged(std::string_view name, HandleFunc handle, const linelog::LineWriter& log) {
  return [name, handle = std::move(handle), &log](http::ResponseWriter& writer, http::Request& request, Variables ids) {
    const tasks::Clock& clock = tasks::Clock::System();
    const Instant start = clock.Monotonic();
    handle(writer, request, ids);
    log.Write(text::Format("%s %s %s %s", request.Method, request.RequestURI, name, clock.Since(start)));
  };
}

void Greet(http::ResponseWriter& writer, http::Request& /*request*/, Variables /*ids*/) {
  writer.Write("Hello World!").Ignore();
}

}  // namespace

restserver::Router NewRouter(const Registry& registry, const linelog::LineWriter& log) {
  std::vector<restserver::Route> routes = {{"GET", "/", Logged("Index", Greet, log)}};
  for (const QueryRoute& route : QueryRoutes) {
    const auto handle = [&](http::ResponseWriter& writer, http::Request& request, Variables ids) {
      const Result<std::string> body = Answer(route, registry, log, request, ids);
      if (!body) {
        return WriteError(writer, *body.Err().As<InventoryError>());
      }
      writer.Header().Set("Content-Type", JSONType);
      writer.Write(*body).Ignore();
    };
    routes.push_back({"GET", route.Pattern, Logged(route.Name, handle, log)});
  }
  return restserver::Router(std::move(routes), {.RemovesTrailingSlash = true});
}

}  // namespace lumeris::inventory
