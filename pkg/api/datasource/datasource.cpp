/*
 * Answers the HTTP requests under /api/datasources: it lists, reads, creates, updates and deletes
 * the data sources of the caller's organisation. RegisterRoutes ties each path to an access check
 * and a handler; a handler reads the path or body, looks the data source up together with c.OrgID,
 * and turns errors into answers through LookupFailed and WriteFailed. The updates by id and by uid
 * meet in Update, and the three deletions in Delete, so that the read-only check, the write and
 * the notice to Live keep one order. The handlers are const and work through the shared services
 * and logger. Full answers are built by Shown, which gives the names of stored secrets but not
 * their values.
 */
#include "pkg/api/datasource/datasource.h"

#include "base/http/header.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/steps.h"
#include "pkg/middleware/guards.h"
#include "pkg/plugins/store.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/datasources/permissions/permissions.h"
#include "pkg/services/datasources/validation.h"
#include "pkg/services/live/live.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/redaction.h"

namespace lumeris::api {
namespace {

using datasources::DataSource;
using datasources::UpdateDataSourceCommand;
using models::ReqContext;
using response::OrAnswer;
using response::Response;

// These texts reach the client. WriteFailed also puts the one for adding, updating or deleting in
// front of a secrets plug-in's own message.
constexpr std::string_view QueryFailed = "Failed to query datasources";
constexpr std::string_view AddFailed = "Failed to add datasource";
constexpr std::string_view UpdateFailed = "Failed to update datasource";
constexpr std::string_view DeleteFailed = "Failed to delete datasource";

// Settings in JsonData are matched by this prefix, so "httpHeaderName1" and "httpHeaderName2" both
// count as naming a header. The match is case-sensitive.
constexpr std::string_view HeaderNamePrefix = "httpHeaderName";

struct AnyId {
  int64_t Id = 0;
};
DESCRIBE(AnyId, FIELD(Id, .json = "id"));

// Answers both creation and update. Id and Name stand at the top level as well as inside
// DataSource.
struct SavedAnswer {
  std::string Message;
  int64_t Id = 0;
  std::string Name;
  dtos::DataSource DataSource;
};
DESCRIBE(SavedAnswer, FIELD(Message, .json = "message"), FIELD(Id, .json = "id"), FIELD(Name, .json = "name"),
         FIELD(DataSource, .json = "datasource"));

// Used when deleting by uid or name, where the request itself did not give the numeric id.
struct DeletedAnswer {
  std::string Message = "Data source deleted";
  int64_t Id = 0;
};
DESCRIBE(DeletedAnswer, FIELD(Message, .json = "message"), FIELD(Id, .json = "id"));

/// `otherwise` is the answer to all but a data source that isn't there.
response::NormalResponse LookupFailed(const Error& error, response::NormalResponse otherwise) {
  // Not found wins over the fallback: a caller that passes a 400 still answers 404 for a missing
  // data source. The caller builds `otherwise` before the error is examined, so building it must
  // have no side effects.
  return error.Is(datasources::DataSourceNotFoundError) ? response::Error(http::StatusNotFound, "Data source not found")
                                                        : std::move(otherwise);
}

response::NormalResponse LookupFailed(const Error& error, std::string_view message) {
  return LookupFailed(error, response::For(error, message));
}

/// Shows the caller the message of a plug-in that keeps secrets.
response::NormalResponse WriteFailed(const Error& error, std::string_view message,
                                     std::initializer_list<response::Case> cases = {}) {
  // This test comes before `cases`, so a plug-in message wins over them. With AddFailed and the
  // plug-in text "store is locked", the client reads "Failed to add datasource: store is locked"
  // with status 500.
  if (const auto* friendly = error.As<datasources::ErrDatasourceSecretsPluginUserFriendly>()) {
    return response::Error(http::StatusInternalServerError, text::Format("%s: %s", message, friendly->Err), error);
  }
  return response::For(error, message, cases);
}

// An empty result means go on. Callers wrap the call in TRY, so a 403 ends the request before
// anything is written.
OrAnswer<> RefuseReadOnly(const DataSource& dataSource, std::string_view message) {
  if (dataSource.ReadOnly) {
    return response::Error(http::StatusForbidden, message);
  }
  return {};
}

// `plugin` may be null, for instance when the plug-in for the type is not installed; the type then
// serves as its own name and a general icon is shown. Unlike Shown, this reads no secrets, so
// listing many data sources needs no decryption.
dtos::DataSourceListItemDTO Listed(const DataSource& dataSource, const plugins::PluginPtr& plugin) {
  return {.Id = dataSource.Id,
          .UID = dataSource.Uid,
          .OrgId = dataSource.OrgId,
          .Name = dataSource.Name,
          .Type = dataSource.Type,
          .TypeName = plugin ? plugin->Name : dataSource.Type,
          .TypeLogoUrl = plugin ? plugin->Info.Logos.Small : "public/img/icn-datasource.svg",
          .Access = dataSource.Access,
          .Url = dataSource.Url,
          .User = dataSource.User,
          .Database = dataSource.Database,
          .BasicAuth = dataSource.BasicAuth,
          .IsDefault = dataSource.IsDefault,
          .JsonData = dataSource.JsonData,
          .ReadOnly = dataSource.ReadOnly};
}

}  // namespace

void DataSourceAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using API = DataSourceAPI;
  using middleware::RequireOrgAdmin;
  using middleware::RequireSignedIn;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  // A scope refers to a path parameter by name, so ":id", ":uid" and ":name" here must match the
  // spelling in the routes that use the scope.
  const std::string byID = datasources::Scopes.GetResourceScope(accesscontrol::Parameter(":id"));
  const std::string byUID = datasources::Scopes.GetResourceScopeUID(accesscontrol::Parameter(":uid"));
  const std::string byName = datasources::Scopes.GetResourceScopeName(accesscontrol::Parameter(":name"));
  // Captures `authorize` by reference, so it must not be kept beyond this call.
  const auto admin = [&](std::string_view action, const std::string& scope) {
    return authorize(RequireOrgAdmin, {action, scope});
  };
  const web::Handler mayQuery = authorize(RequireSignedIn, datasources::ActionQuery);

  routes.Group(
      "/api/datasources",
      [&](routing::RouteRegister& sources) {
        // The list has no single data source to scope by; GetDataSources narrows the result with
        // the query-permission filter instead.
        sources.Get("/", authorize(RequireOrgAdmin, datasources::ActionRead), Wrap(this, &API::GetDataSources));
        // The quota step stands between authorization and the handler, so it can stop a creation
        // before the body is read.
        sources.Post("/", authorize(RequireOrgAdmin, datasources::ActionCreate),
                     middleware::Quota(services.Quotas)("data_source"), Wrap(this, &API::AddDataSource));
        sources.Put("/:id", admin(datasources::ActionWrite, byID), Wrap(this, &API::UpdateDataSourceByID));
        sources.Put("/uid/:uid", admin(datasources::ActionWrite, byUID), Wrap(this, &API::UpdateDataSourceByUID));
        sources.Delete("/:id", admin(datasources::ActionDelete, byID), Wrap(this, &API::DeleteDataSourceById));
        sources.Delete("/uid/:uid", admin(datasources::ActionDelete, byUID), Wrap(this, &API::DeleteDataSourceByUID));
        sources.Delete("/name/:name", admin(datasources::ActionDelete, byName),
                       Wrap(this, &API::DeleteDataSourceByName));
        sources.Get("/:id", admin(datasources::ActionRead, byID), Wrap(this, &API::GetDataSourceById));
        sources.Get("/uid/:uid", admin(datasources::ActionRead, byUID), Wrap(this, &API::GetDataSourceByUID));
        sources.Get("/name/:name", admin(datasources::ActionRead, byName), Wrap(this, &API::GetDataSourceByName));
        // Asks for a signed-in user and the narrower id-read action, not an organisation admin, as
        // the answer holds just the id.
        sources.Get("/id/:name", authorize(RequireSignedIn, {datasources::ActionIDRead, byName}),
                    Wrap(this, &API::GetDataSourceIdByName));
        sources.Any("/:id/health", mayQuery, Wrap(this, &API::CheckDatasourceHealth));
        sources.Any("/uid/:uid/health", mayQuery, Wrap(this, &API::CheckDatasourceHealthWithUID));
      },
      RequireSignedIn);
}

dtos::DataSource DataSourceAPI::Shown(const Context& ctx, const DataSource& dataSource) const {
  dtos::DataSource shown{.Id = dataSource.Id,
                         .UID = dataSource.Uid,
                         .OrgId = dataSource.OrgId,
                         .Name = dataSource.Name,
                         .Type = dataSource.Type,
                         .Access = dataSource.Access,
                         .Url = dataSource.Url,
                         .User = dataSource.User,
                         .Database = dataSource.Database,
                         .BasicAuth = dataSource.BasicAuth,
                         .BasicAuthUser = dataSource.BasicAuthUser,
                         .WithCredentials = dataSource.WithCredentials,
                         .IsDefault = dataSource.IsDefault,
                         .JsonData = dataSource.JsonData,
                         .Version = dataSource.Version,
                         .ReadOnly = dataSource.ReadOnly};
  const Result<std::map<std::string, std::string>> secure = services.DataSources.DecryptedValues(ctx, dataSource);
  // Failing to decrypt is not fatal: the data source is still shown, with SecureJsonFields left
  // empty.
  if (!secure) {
    logger.Debug("Failed to retrieve datasource secrets to parse secure json fields", "error", secure.Err());
    return shown;
  }
  for (const auto& [name, value] : *secure) {
    if (!value.empty()) {
      // Only the fact that a secret is set goes out. Stored values {"password": "x", "token": ""}
      // give {"password": true}.
      shown.SecureJsonFields[name] = true;
    }
  }
  return shown;
}

dtos::DataSource DataSourceAPI::ShownWithMetadata(const ReqContext& c, const DataSource& dataSource) const {
  dtos::DataSource shown = Shown(c.Ctx(), dataSource);
  // Metadata is looked up by uid, even when the request found the data source by id.
  shown.AccessControl = GetAccessControlMetadata(services.AccessControl, c, c.OrgID,
                                                 datasources::Scopes.GetResourceScopeUID(""), dataSource.Uid);
  return shown;
}

Response DataSourceAPI::GetDataSources(ReqContext& c) const {
  // The limit goes into the query, ahead of the permission filter. If the query yields 100 and the
  // filter drops 30, the client gets 70, with no second query to fill the gap.
  std::vector<DataSource> found = TRY_OR(
      services.DataSources.GetDataSources(c.Ctx(), {.OrgId = c.OrgID, .DataSourceLimit = services.Cfg.DataSourceLimit}),
      response::For(error, QueryFailed));
  Result<std::vector<DataSource>> filtered =
      services.Filter.FilterDatasourcesBasedOnQueryPermissions(c.Ctx(), c.User(), found);
  // Three outcomes: a filtered list replaces the full one, a filter that is not implemented leaves
  // the full list, and another error ends the request so that an unfiltered list is not sent by
  // mistake.
  if (filtered) {
    found = std::move(*filtered);
  } else if (!filtered.Err().Is(datasources::permissions::FilterNotImplementedError)) {
    return response::For(filtered.Err(), QueryFailed);
  }
  dtos::DataSourceList list;
  for (const DataSource& dataSource : found) {
    list.push_back(Listed(dataSource, services.Plugins.Plugin(c.Ctx(), dataSource.Type)));
  }
  dtos::Sort(list);
  return response::JSON(http::StatusOK, list);
}

Response DataSourceAPI::GetDataSourceById(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":id", "id is invalid"));
  // A missing data source gives 404, a missing identifier gives 400, and other errors get the
  // general query message.
  const DataSource found =
      TRY_OR(services.DataSources.GetDataSource(c.Ctx(), {.Id = id, .OrgId = c.OrgID}),
             LookupFailed(error, response::For(error, QueryFailed,
                                               {{datasources::DataSourceIdentifierMissingError, http::StatusBadRequest,
                                                 "Datasource id is missing"}})));
  return response::JSON(http::StatusOK, ShownWithMetadata(c, found));
}

Response DataSourceAPI::GetDataSourceByUID(ReqContext& c) const {
  const DataSource found =
      TRY_OR(services.DataSources.GetDataSource(c.Ctx(), {.Uid = request::Param(c, ":uid"), .OrgId = c.OrgID}),
             LookupFailed(error, "Failed to query datasource"));
  return response::JSON(http::StatusOK, ShownWithMetadata(c, found));
}

// Shared by the two lookups by name. On failure it holds a finished answer, which their TRY
// returns unchanged.
OrAnswer<DataSource> DataSourceAPI::GetByName(const ReqContext& c) const {
  return TRY_OR(services.DataSources.GetDataSource(c.Ctx(), {.Name = request::Param(c, ":name"), .OrgId = c.OrgID}),
                LookupFailed(error, QueryFailed));
}

Response DataSourceAPI::GetDataSourceByName(ReqContext& c) const {
  return response::JSON(http::StatusOK, Shown(c.Ctx(), TRY(GetByName(c))));
}

Response DataSourceAPI::GetDataSourceIdByName(ReqContext& c) const {
  const DataSource found = TRY(GetByName(c));
  // Shown is not called here, so this lookup decrypts nothing.
  return response::JSON(http::StatusOK, AnyId{found.Id});
}

// Only validity matters; the parsed URL is dropped. The type is passed along for the validation,
// and the log gets the URL in redacted form.
OrAnswer<> DataSourceAPI::CheckURL(std::string_view type, std::string_view url) const {
  const Result<url::URL> valid = datasources::ValidateURL(type, url);
  if (!valid) {
    logger.Error("Failed to validate URL", "url", setting::RedactedValue("url", url));
    return response::Error(http::StatusBadRequest, "Validation error, invalid URL", valid.Err());
  }
  return {};
}

/// A data source's header must not tell another server who a user is in place of the auth proxy.
OrAnswer<> DataSourceAPI::CheckHeaders(const simplejson::Json& jsonData, std::string_view messageOfFailure) const {
  // With the auth proxy off, no header is reserved, so there is nothing to compare.
  if (!services.Cfg.AuthProxyEnabled) {
    return {};
  }
  // Both sides are brought to canonical form because HTTP header names ignore case:
  // "x-remote-user" and "X-REMOTE-USER" both become "X-Remote-User".
  const std::string forbidden = http::CanonicalHeaderKey(services.Cfg.AuthProxyHeaderName);
  for (const json::Member& setting : jsonData.Interface().Members()) {
    const std::optional<std::string_view> name = setting.GetValue().AsString();
    // Values that are not strings are skipped, and `name` is tested before it is dereferenced.
    // With "X-Remote-User" reserved, {"httpHeaderName1": "x-remote-user"} is refused, while the
    // same value under another key passes.
    if (setting.Key().starts_with(HeaderNamePrefix) && name && http::CanonicalHeaderKey(*name) == forbidden) {
      logger.Error("Forbidden to add a data source header with a name equal to auth proxy header name", "headerName",
                   setting.Key());
      return response::Error(http::StatusBadRequest, messageOfFailure,
                             errors::New("validation error, invalid header name specified"));
    }
  }
  return {};
}

Response DataSourceAPI::AddDataSource(ReqContext& c) const {
  auto command = TRY(request::Bound<datasources::AddDataSourceCommand>(c));
  logger.Debug("Received command to add data source", "url", setting::RedactedValue("url", command.Url));
  // Set after binding, so the organisation and user come from the session whatever the body says.
  command.OrgId = c.OrgID;
  command.UserId = c.UserID;
  // A new data source may come without a URL; only a given one is validated.
  if (!command.Url.empty()) {
    TRY(CheckURL(command.Type, command.Url));
  }
  TRY(CheckHeaders(command.JsonData, AddFailed));
  const DataSource added = TRY_OR(services.DataSources.AddDataSource(c.Ctx(), command),
                                  WriteFailed(error, AddFailed,
                                              {{datasources::DataSourceNameExistsError, http::StatusConflict, ""},
                                               {datasources::DataSourceUidExistsError, http::StatusConflict, ""}}));
  // Permissions cached for this user predate the new data source. Without clearing them, the
  // creator could be refused access to it until the cache expires.
  if (!services.AccessControl.IsDisabled()) {
    services.AccessService.ClearUserPermissionCache(c.User());
  }
  return response::JSON(
      http::StatusOK,
      SavedAnswer{
          .Message = "Datasource added", .Id = added.Id, .Name = added.Name, .DataSource = Shown(c.Ctx(), added)});
}

// Leaves Id alone: Update sets it once the stored data source is known.
OrAnswer<UpdateDataSourceCommand> DataSourceAPI::UpdateCommand(ReqContext& c) const {
  auto command = TRY(request::Bound<UpdateDataSourceCommand>(c));
  logger.Debug("Received command to update data source", "url", setting::RedactedValue("url", command.Url));
  command.OrgId = c.OrgID;
  return command;
}

Response DataSourceAPI::UpdateDataSourceByID(ReqContext& c) const {
  UpdateDataSourceCommand command = TRY(UpdateCommand(c));
  const int64_t id = TRY(request::IDParam(c, ":id", "id is invalid"));
  // Both checks run before the lookup, so bad input is refused without querying the data source.
  TRY(CheckURL(command.Type, command.Url));
  TRY(CheckHeaders(command.JsonData, UpdateFailed));
  const DataSource stored = TRY_OR(services.DataSources.GetDataSource(c.Ctx(), {.Id = id, .OrgId = c.OrgID}),
                                   LookupFailed(error, UpdateFailed));
  return Update(c, stored, std::move(command));
}

Response DataSourceAPI::UpdateDataSourceByUID(ReqContext& c) const {
  UpdateDataSourceCommand command = TRY(UpdateCommand(c));
  TRY(CheckURL(command.Type, command.Url));
  TRY(CheckHeaders(command.JsonData, UpdateFailed));
  // The path holds the current uid; the update itself may change it, which Update handles.
  const DataSource stored =
      TRY_OR(services.DataSources.GetDataSource(c.Ctx(), {.Uid = request::Param(c, ":uid"), .OrgId = c.OrgID}),
             LookupFailed(error, UpdateFailed));
  return Update(c, stored, std::move(command));
}

Response DataSourceAPI::Update(const ReqContext& c, const DataSource& stored, UpdateDataSourceCommand command) const {
  TRY(RefuseReadOnly(stored, "Cannot update read-only data source"));
  // The id comes from the stored row, so the body cannot direct the write to a data source other
  // than the one checked for read-only.
  command.Id = stored.Id;
  TRY_OR(services.DataSources.UpdateDataSource(c.Ctx(), command),
         WriteFailed(error, UpdateFailed,
                     {{datasources::DataSourceOldVersionError, http::StatusConflict,
                       "Datasource has already been updated by someone else. Please reload and try again"},
                      {datasources::DataSourceNameExistsError, http::StatusConflict, ""},
                      {datasources::DataSourceUidExistsError, http::StatusConflict, ""}}));
  // Read back by id because the uid may just have changed. This also gives the answer the values
  // as stored.
  const DataSource updated = TRY_OR(services.DataSources.GetDataSource(c.Ctx(), {.Id = stored.Id, .OrgId = c.OrgID}),
                                    LookupFailed(error, "Failed to query datasource"));
  // Streams know the data source by its former uid.
  services.Live.HandleDatasourceUpdate(c.OrgID, stored.Uid);
  // Permission scopes contain the uid, so a change from "abc" to "xyz" makes cached permissions
  // stale. An update that keeps the uid leaves the cache alone.
  if (updated.Uid != stored.Uid && !services.AccessControl.IsDisabled()) {
    services.AccessService.ClearUserPermissionCache(c.User());
  }
  return response::JSON(http::StatusOK, SavedAnswer{.Message = "Datasource updated",
                                                    .Id = stored.Id,
                                                    .Name = command.Name,
                                                    .DataSource = Shown(c.Ctx(), updated)});
}

OrAnswer<> DataSourceAPI::Delete(const ReqContext& c, const DataSource& stored,
                                 datasources::DeleteDataSourceCommand command) const {
  TRY(RefuseReadOnly(stored, "Cannot delete read-only data source"));
  // Name is filled in for all three deletions. Deletion by name passes an empty command and relies
  // on this line to say what to delete.
  command.Name = stored.Name;
  command.OrgID = c.OrgID;
  TRY_OR(services.DataSources.DeleteDataSource(c.Ctx(), command), WriteFailed(error, DeleteFailed));
  // Comes after the deletion has succeeded, so a refused or failed deletion leaves the streams
  // untouched.
  services.Live.HandleDatasourceDelete(c.OrgID, stored.Uid);
  return {};
}

Response DataSourceAPI::DeleteDataSourceById(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":id", "id is invalid"));
  // Zero and negative numbers parse as integers, so they are refused here, before the lookup.
  if (id <= 0) {
    return response::Error(http::StatusBadRequest, "Missing valid datasource id");
  }
  // A missing data source gives 404; other lookup errors give a fixed 400.
  const DataSource stored = TRY_OR(services.DataSources.GetDataSource(c.Ctx(), {.Id = id, .OrgId = c.OrgID}),
                                   LookupFailed(error, response::Error(http::StatusBadRequest, DeleteFailed)));
  TRY(Delete(c, stored, {.ID = id}));
  return response::Success("Data source deleted");
}

Response DataSourceAPI::DeleteDataSourceByUID(ReqContext& c) const {
  const std::string& uid = request::Param(c, ":uid");
  if (uid.empty()) {
    return response::Error(http::StatusBadRequest, "Missing datasource uid");
  }
  const DataSource stored = TRY_OR(services.DataSources.GetDataSource(c.Ctx(), {.Uid = uid, .OrgId = c.OrgID}),
                                   LookupFailed(error, response::Error(http::StatusBadRequest, DeleteFailed)));
  TRY(Delete(c, stored, {.UID = uid}));
  // The id is taken from the row read before deletion, as the request gave only the uid.
  return response::JSON(http::StatusOK, DeletedAnswer{.Id = stored.Id});
}

Response DataSourceAPI::DeleteDataSourceByName(ReqContext& c) const {
  const std::string& name = request::Param(c, ":name");
  if (name.empty()) {
    return response::Error(http::StatusBadRequest, "Missing valid datasource name");
  }
  // Here, unlike in deletion by id or uid, response::For chooses the answer to errors other than
  // not found.
  const DataSource stored = TRY_OR(services.DataSources.GetDataSource(c.Ctx(), {.Name = name, .OrgId = c.OrgID}),
                                   LookupFailed(error, DeleteFailed));
  TRY(Delete(c, stored, {}));
  return response::JSON(http::StatusOK, DeletedAnswer{.Id = stored.Id});
}

}  // namespace lumeris::api
