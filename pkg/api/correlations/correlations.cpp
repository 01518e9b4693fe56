/*
 * Exposes the correlations between data sources over HTTP: listing, reading, creating, updating
 * and deleting. Handlers take the source, the correlation and the organisation from the path and
 * the signed-in caller, call the correlations service, and turn its errors into answers through
 * Failure. Access is settled by the guards set in RegisterRoutes, so the handlers themselves check
 * no permissions.
 */
#include "pkg/api/correlations/correlations.h"

#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/correlations/correlations.h"
#include "pkg/services/datasources/accesscontrol.h"

namespace lumeris::api {
namespace {

using correlations::Correlation;
using response::Response;

constexpr std::string_view ListFailed = "Failed to get correlations";
constexpr std::string_view SourceNotFound = "Source data source not found";

// The answer to a create or an update: the stored correlation with a message beside it. Reads
// return the bare correlation instead.
struct SavedCorrelation {
  Correlation Result;
  std::string Message;
};
DESCRIBE(SavedCorrelation, FIELD(Result, .json = "result"), FIELD(Message, .json = "message"));

/// Only the routes that read say which data source is missing.
response::NormalResponse Failure(const Error& error, std::string_view message,
                                 std::string_view sourceNotFound = "Data source not found") {
  using namespace correlations;
  // Errors in this table get their own status and text. Others fall through to the caller's
  // message, as when the table can't be read and a list answers 500 with "Failed to get
  // correlations".
  return response::For(
      error, message,
      {{ErrSourceDataSourceDoesNotExists, http::StatusNotFound, sourceNotFound},
       {ErrTargetDataSourceDoesNotExists, http::StatusNotFound, "Data source not found"},
       {ErrSourceDataSourceReadOnly, http::StatusForbidden, "Data source is read only"},
       {ErrCorrelationNotFound, http::StatusNotFound, "Correlation not found"},
       {ErrUpdateCorrelationEmptyParams, http::StatusBadRequest, "At least one of label, description is required"}});
}

// The name must match the placeholder in the route group and in the write scope, since all three
// refer to the same path segment.
const std::string& SourceParam(const models::ReqContext& c) {
  return request::Param(c, ":uid");
}

const std::string& CorrelationParam(const models::ReqContext& c) {
  return request::Param(c, ":correlationUID");
}

}  // namespace

void CorrelationsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireSignedIn;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  // The first argument is the guard used when access control is off, the second the permission
  // needed when it is on. Reading needs the read action with no particular scope.
  const web::Handler read = authorize(RequireSignedIn, datasources::ActionRead);
  // Writing is tied to the source in the path: a grant on datasources:uid:traces allows changes
  // under traces and none under logs. The target's permissions are not part of this check. Without
  // access control the caller must be an organisation admin.
  const web::Handler write =
      authorize(middleware::RequireOrgAdmin,
                {datasources::ActionWrite, datasources::Scopes.GetResourceScopeUID(accesscontrol::Parameter(":uid"))});

  // This route lies outside the group below, so it has to ask for a signed-in caller itself.
  routes.Get("/api/datasources/correlations", RequireSignedIn, read,
             Wrap(this, &CorrelationsAPI::GetCorrelationsHandler));
  routes.Group(
      "/api/datasources/uid/:uid/correlations",
      [&](routing::RouteRegister& ofSource) {
        ofSource.Get("", read, Wrap(this, &CorrelationsAPI::GetCorrelationsBySourceUIDHandler));
        ofSource.Post("", write, Wrap(this, &CorrelationsAPI::CreateHandler));
        ofSource.Get("/:correlationUID", read, Wrap(this, &CorrelationsAPI::GetCorrelationHandler));
        ofSource.Delete("/:correlationUID", write, Wrap(this, &CorrelationsAPI::DeleteHandler));
        ofSource.Patch("/:correlationUID", write, Wrap(this, &CorrelationsAPI::UpdateHandler));
      },
      RequireSignedIn);
}

Response CorrelationsAPI::GetCorrelationsHandler(models::ReqContext& c) const {
  return response::JSON(http::StatusOK,
                        TRY_OR(services.Correlations.GetCorrelations(c.Ctx(), {c.OrgID}), Failure(error, ListFailed)));
}

Response CorrelationsAPI::GetCorrelationsBySourceUIDHandler(models::ReqContext& c) const {
  // A source without correlations gives an empty list, whereas a source that doesn't exist gives
  // 404.
  return response::JSON(http::StatusOK,
                        TRY_OR(services.Correlations.GetCorrelationsBySourceUID(c.Ctx(), {SourceParam(c), c.OrgID}),
                               Failure(error, ListFailed, SourceNotFound)));
}

Response CorrelationsAPI::CreateHandler(models::ReqContext& c) const {
  auto command = TRY(request::Bound<correlations::CreateCorrelationCommand>(c));
  // Source and organisation are set after binding, so the path and the session win over anything
  // the body may have put there. The write guard checked the source in the path, and the command
  // must name that same one.
  command.SourceUID = SourceParam(c);
  command.OrgId = c.OrgID;
  const Correlation created =
      TRY_OR(services.Correlations.CreateCorrelation(c.Ctx(), command), Failure(error, "Failed to add correlation"));
  return response::JSON(http::StatusOK, SavedCorrelation{created, "Correlation created"});
}

Response CorrelationsAPI::GetCorrelationHandler(models::ReqContext& c) const {
  // The braces fill the query by position, correlation first and then source. Both are strings, so
  // swapping them would still compile and look up the wrong thing.
  return response::JSON(http::StatusOK, TRY_OR(services.Correlations.GetCorrelation(
                                                   c.Ctx(), {CorrelationParam(c), SourceParam(c), c.OrgID}),
                                               Failure(error, "Failed to get correlation", SourceNotFound)));
}

Response CorrelationsAPI::DeleteHandler(models::ReqContext& c) const {
  TRY_OR(services.Correlations.DeleteCorrelation(c.Ctx(), {CorrelationParam(c), SourceParam(c), c.OrgID}),
         Failure(error, "Failed to delete correlation"));
  return response::Success("Correlation deleted");
}

Response CorrelationsAPI::UpdateHandler(models::ReqContext& c) const {
  auto command = TRY(request::Bound<correlations::UpdateCorrelationCommand>(c));
  // As in CreateHandler, the identifying fields are overwritten after binding. The body decides
  // just what changes, not which correlation is changed.
  command.UID = CorrelationParam(c);
  command.SourceUID = SourceParam(c);
  command.OrgId = c.OrgID;
  const Correlation updated =
      TRY_OR(services.Correlations.UpdateCorrelation(c.Ctx(), command), Failure(error, "Failed to update correlation"));
  return response::JSON(http::StatusOK, SavedCorrelation{updated, "Correlation updated"});
}

}  // namespace lumeris::api
