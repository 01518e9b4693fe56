/*
 * Answers searches over HTTP: asks whether the index is ready, reads and parses the body, searches
 * in the caller's organisation and returns the frames as JSON. The first step that fails ends the
 * request with its own status and message.
 */
#include "pkg/services/searchV2/searchimpl/http_service.h"

#include "base/io/io.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/services/searchV2/searchimpl/service.h"

namespace lumeris::searchV2 {
namespace {

/// Far more than any query takes.
constexpr size_t MaxQuerySize = 1 << 20;

}  // namespace

void SearchHTTPService::RegisterRoutes(routing::RouteRegister& routes) const {
  if (!services.Search.IsDisabled()) {
    routes.Post("/api/search-v2/", middleware::RequireSignedIn, routing::Wrap(this, &SearchHTTPService::DoQuery));
  }
}

response::Response SearchHTTPService::DoQuery(models::ReqContext& c) const {
  const IsSearchReadyResponse ready = services.Search.IsReady(c.Ctx(), c.OrgID);
  if (!ready.IsReady) {
    services.Search.CountNotServed(ready.Reason);
    // Not being ready is no error to the caller: the status is 200, and a single frame named
    // "Loading", without fields, stands in for the results.
    return response::JSON(http::StatusOK, backend::DataResponse{.Frames = data::Frames{data::NewFrame("Loading")}});
  }
  // A request without a body goes on to the parser with an empty text. A body that is too large
  // gives 413 instead of 500.
  const std::string body = TRY_OR(
      c.Req().Body ? io::ReadAll(*c.Req().Body, MaxQuerySize) : std::string(),
      response::Error(error.Is(io::ErrTooLarge) ? http::StatusRequestEntityTooLarge : http::StatusInternalServerError,
                      "error reading bytes", error));
  const auto query = TRY_OR(json::Unmarshal<DashboardQuery>(body),
                            response::Error(http::StatusBadRequest, "error parsing body", error));
  data::Frames frames =
      TRY_OR(services.Search.Search(c.Ctx(), c, c.OrgID, query),
             response::Error(http::StatusInternalServerError, "error handling search request", error));
  // Marshalled before the response is built, so that a failure can still be answered with 500.
  std::string answer = TRY_OR(backend::DataResponse{.Frames = std::move(frames)}.MarshalJSON(),
                              response::Error(http::StatusInternalServerError, "error marshalling response", error));
  return response::JSON(http::StatusOK, std::move(answer));
}

}  // namespace lumeris::searchV2
