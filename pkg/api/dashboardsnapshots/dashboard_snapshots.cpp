/*
 * Creates, shows, lists and deletes dashboard snapshots, which live in the local store or on
 * another server. Creation either completes the keys here or sends the model away and takes over
 * the keys and addresses from the reply; a local record is written in both cases. Reading and both
 * ways of deleting look the record up through Find. The two deletions then meet in Delete, which
 * removes the external copy before the local record.
 */
#include "pkg/api/dashboardsnapshots/dashboard_snapshots.h"

#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/api/dtos/dashboard.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/middleware/guards.h"
#include "pkg/middleware/logger.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboardsnapshots/service.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/encoding.h"
#include "pkg/util/shortid.h"
#include "pkg/web/binding.h"

namespace lumeris::api {
namespace {

using dashboardsnapshots::CreateDashboardSnapshotCommand;
using dashboardsnapshots::DashboardSnapshot;
using models::ReqContext;

constexpr int64_t DefaultLimit = 1000;
// Applies to keys generated here; keys that a client sends aren't measured against it.
constexpr size_t KeyLength = 32;
// This is 1048576 bytes, the limit for reading a reply from a server that isn't under this one's
// control.
constexpr size_t MaxExternalAnswerSize = size_t{1} << 20;

// What the other server replies to a new snapshot. These values replace the command's own keys and
// external addresses.
struct CreateExternalSnapshotResponse {
  std::string Key;
  std::string DeleteKey;
  std::string Url;
  std::string DeleteUrl;
};
DESCRIBE(CreateExternalSnapshotResponse, FIELD(Key, .json = "key"), FIELD(DeleteKey, .json = "deleteKey"),
         FIELD(Url, .json = "url"), FIELD(DeleteUrl, .json = "deleteUrl"));

/// Where the dashboard is that the snapshot shows.
Result<std::string> CreateOriginalDashboardURL(const CreateDashboardSnapshotCommand& command) {
  const std::string uid = command.Dashboard.Get("uid").MustString();
  // The uid comes from the request body and becomes part of a path, so it is checked before it is
  // used.
  if (!util::IsValidShortUID(uid)) {
    return errors::New("invalid dashboard UID");
  }
  return "/d/" + uid;
}

/// A client's error names the address, and with its key anybody deletes the snapshot.
Error WithoutKey(const Error& error) {
  // Errors of other kinds have no request address to clean and are returned as they are.
  const auto* request = error.Payload<http::RequestError>();
  if (request == nullptr) {
    return error;
  }
  // Works on a copy, because the error is const. Just the address changes; the rest of the request
  // error is kept.
  http::RequestError shown = *request;
  shown.URL = middleware::WithoutSecrets(shown.URL);
  return errors::Of(std::move(shown));
}

/// Whether another server's answer says that it has no such snapshot.
bool SaysItIsGone(int status, const json::Value& answer) {
  // A bare 404 isn't enough, as a wrong address or a proxy may give one too; it must carry the
  // message id. A 500 counts just with this exact message, since other server errors say nothing
  // about the snapshot.
  return (status == http::StatusNotFound && answer["messageId"] == json::Value("dashboardsnapshots.not-found")) ||
         (status == http::StatusInternalServerError &&
          answer["message"] == json::Value("Failed to get dashboard snapshot"));
}

}  // namespace

void DashboardSnapshotAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireSignedIn;
  using routing::Wrap;
  const web::Handler publicModeOrSignedIn = middleware::SnapshotPublicModeOrSignedIn(services.Cfg);
  routes.Get("/api/dashboard/snapshots/", RequireSignedIn, Wrap(this, &DashboardSnapshotAPI::SearchDashboardSnapshots));
  routes.Post("/api/snapshots/", publicModeOrSignedIn, Wrap(this, &DashboardSnapshotAPI::CreateDashboardSnapshot));
  routes.Get("/api/snapshot/shared-options/", RequireSignedIn, Wrap(this, &DashboardSnapshotAPI::GetSharingOptions));
  // Has no guard: whoever holds the key may look, signed in or not.
  routes.Get("/api/snapshots/:key", Wrap(this, &DashboardSnapshotAPI::GetDashboardSnapshot));
  // A GET, so that the deleteUrl handed out on creation works as a plain link.
  routes.Get("/api/snapshots-delete/:deleteKey", publicModeOrSignedIn,
             Wrap(this, &DashboardSnapshotAPI::DeleteDashboardSnapshotByDeleteKey));
  // Takes the key that also serves for viewing, so it needs a signed-in user here and
  // CheckDeletion in the handler.
  routes.Delete("/api/snapshots/:key", RequireSignedIn, Wrap(this, &DashboardSnapshotAPI::DeleteDashboardSnapshot));
}

response::Response DashboardSnapshotAPI::GetSharingOptions(ReqContext&) const {
  return response::JSON(http::StatusOK,
                        json::Value::Object({{"externalSnapshotURL", services.Cfg.ExternalSnapshotUrl},
                                             {"externalSnapshotName", services.Cfg.ExternalSnapshotName},
                                             {"externalEnabled", services.Cfg.ExternalSnapshotsEnabled}}));
}

response::Response DashboardSnapshotAPI::CreateDashboardSnapshot(ReqContext& c) const {
  const std::string& appURL = services.Cfg.AppURL;
  Command command;
  // The full size also for strangers: where they may share, they send whole dashboards.
  TRY_OR(web::Bind(c.Req(), command, web::MaxBodySize),
         response::Error(http::StatusBadRequest, request::BadRequestData, error));
  // Arrays, strings and null are valid JSON as well, but the steps below read and set members of
  // an object.
  if (!command.Dashboard.Interface().IsObject()) {
    return response::Error(http::StatusBadRequest, request::BadRequestData);
  }
  if (command.Name.empty()) {
    command.Name = "Unnamed snapshot";
  }
  // Assigned after the binding, so the body can't set them.
  command.OrgId = c.OrgID;
  command.UserId = c.UserID;
  // Evaluated for external snapshots too, although just the local branch stores the address. A bad
  // uid is thus refused before the model is sent anywhere.
  const std::string originalURL = TRY_OR(CreateOriginalDashboardURL(command), response::For(error, "Invalid app URL"));

  std::string url;
  if (command.External) {
    if (!services.Cfg.ExternalSnapshotsEnabled) {
      return response::Error(http::StatusForbidden, "External dashboard creation is disabled");
    }
    // Changes the command: afterwards it holds the other server's keys and addresses and an empty
    // dashboard.
    TRY_OR(CreateExternalDashboardSnapshot(c.Ctx(), command),
           response::For(error, "Failed to create external snapshot"));
    url = command.ExternalUrl;
    services.Metrics.ApiDashboardSnapshotExternal.Inc();
  } else {
    command.Dashboard.SetPath({"snapshot", "originalUrl"}, originalURL);
    // Keys sent by the client are kept. An empty one is filled with its own 32 random characters,
    // so the viewing key doesn't reveal the delete key.
    for (std::string* key : {&command.Key, &command.DeleteKey}) {
      if (key->empty()) {
        *key = util::GetRandomString(KeyLength);
      }
    }
    url = text::Concat(appURL, "dashboard/snapshot/", command.Key);
    // Counted before the record is stored, so the figure includes creations that fail in the next
    // step.
    services.Metrics.ApiDashboardSnapshotCreate.Inc();
  }

  // External snapshots get a record here as well, because Delete later needs their external delete
  // address.
  const DashboardSnapshot created = TRY_OR(services.Snapshots.CreateDashboardSnapshot(c.Ctx(), command),
                                           response::For(error, "Failed to create snapshot"));
  // The address for viewing may lie on the other server, but deleteUrl points here in both cases.
  // Deletion thereby passes through Delete, which takes care of both the copy and the record.
  return response::JSON(
      http::StatusOK,
      json::Value::Object({{"key", created.Key},
                           {"deleteKey", created.DeleteKey},
                           {"url", url},
                           {"deleteUrl", text::Concat(appURL, "api/snapshots-delete/", created.DeleteKey)},
                           {"id", created.Id}}));
}

Result<> DashboardSnapshotAPI::CreateExternalDashboardSnapshot(const Context& ctx, Command& command) const {
  // Leaves out the organisation and the user, which mean nothing to the other server.
  const std::string body = TRY(json::Marshal(json::Value::Object({{"dashboard", command.Dashboard},
                                                                  {"deleteKey", command.DeleteKey},
                                                                  {"expires", command.Expires},
                                                                  {"key", command.Key},
                                                                  {"name", command.Name}})));
  const http::Response answer =
      TRY(client.Post(ctx, services.Cfg.ExternalSnapshotUrl + "/api/snapshots", "application/json", body));
  if (answer.StatusCode != http::StatusOK) {
    return errors::Format("create external snapshot response status code %d", answer.StatusCode);
  }
  const auto created =
      TRY(json::Unmarshal<CreateExternalSnapshotResponse>(TRY(io::ReadAll(*answer.Body, MaxExternalAnswerSize))));
  // Whatever answers this is no snapshot server, and nobody could delete the record.
  if (created.Key.empty() || created.DeleteKey.empty()) {
    return errors::New("create external snapshot response has no keys");
  }
  // The command is changed after the last step that can fail, so an error leaves it as it was.
  command.Key = created.Key;
  command.DeleteKey = created.DeleteKey;
  command.ExternalUrl = created.Url;
  command.ExternalDeleteUrl = created.DeleteUrl;
  // The model is now kept by the other server, and the local record is stored without it.
  command.Dashboard = simplejson::New();
  return {};
}

Result<> DashboardSnapshotAPI::DeleteExternalDashboardSnapshot(const Context& ctx, const std::string& deleteURL) const {
  // The address contains the delete key, so it is cleaned before the error travels on to the
  // caller.
  const http::Response answer = TRY_OR(client.Get(ctx, deleteURL), WithoutKey(error));
  if (answer.StatusCode == http::StatusOK) {
    return {};
  }
  const std::string body = TRY(io::ReadAll(*answer.Body, MaxExternalAnswerSize));
  // A snapshot that is already gone counts as deleted; otherwise its local record could not be
  // removed any more. A body that isn't JSON becomes an empty value, matches neither form and ends
  // in the error below.
  if (SaysItIsGone(answer.StatusCode, json::Unmarshal<json::Value>(body).Or({}))) {
    return {};
  }
  return errors::Format("unexpected response when deleting external snapshot, status code: %d", answer.StatusCode);
}

response::OrAnswer<DashboardSnapshot> DashboardSnapshotAPI::Find(
    const ReqContext& c, const dashboardsnapshots::GetDashboardSnapshotQuery& query) const {
  // Doesn't look at the expiry date, so an expired snapshot can still be found for deletion.
  return TRY_OR(services.Snapshots.GetDashboardSnapshot(c.Ctx(), query), response::Err(error));
}

response::Response DashboardSnapshotAPI::GetDashboardSnapshot(ReqContext& c) const {
  const std::string& key = request::Param(c, ":key");
  if (key.empty()) {
    return response::Error(http::StatusBadRequest, "Empty snapshot key");
  }
  DashboardSnapshot snapshot = TRY(Find(c, {.Key = key}));
  // Expired snapshots are answered like missing ones. The comparison is strict, so at the exact
  // moment of expiry the snapshot is still shown.
  if (snapshot.Expires < services.Clock.Now()) {
    return response::Error(http::StatusNotFound, "Dashboard snapshot not found");
  }
  services.Metrics.ApiDashboardSnapshotGet.Inc();
  const dtos::DashboardFullWithMeta view{
      .Meta = {.IsSnapshot = true, .Type = "snapshot", .Expires = snapshot.Expires, .Created = snapshot.Created},
      .Dashboard = std::move(snapshot.Dashboard)};
  // Shared caches may keep the answer for 3600 seconds, which is the hour that the message in
  // Delete speaks of.
  return response::JSON(http::StatusOK, view).SetHeader("Cache-Control", "public, max-age=3600");
}

response::Response DashboardSnapshotAPI::DeleteDashboardSnapshotByDeleteKey(ReqContext& c) const {
  // There is no CheckDeletion on this path: knowing the delete key is the permission.
  const DashboardSnapshot snapshot = TRY(Find(c, {.DeleteKey = request::Param(c, ":deleteKey")}));
  return Delete(c, snapshot);
}

response::Response DashboardSnapshotAPI::DeleteDashboardSnapshot(ReqContext& c) const {
  const DashboardSnapshot snapshot = TRY(Find(c, {.Key = request::Param(c, ":key")}));
  // Must come before Delete, which does no checking of its own.
  TRY(CheckDeletion(c, snapshot));
  return Delete(c, snapshot);
}

response::OrAnswer<> DashboardSnapshotAPI::CheckDeletion(const ReqContext& c, const Snapshot& snapshot) const {
  // Another organisation's snapshot is reported as missing and not as forbidden, so the answer
  // doesn't reveal that it exists. An organisation id of 0 isn't compared.
  if (snapshot.OrgId != 0 && snapshot.OrgId != c.OrgID) {
    return response::Err(dashboardsnapshots::ErrSnapshotNotFound.Errorf("dashboard snapshot not found"));
  }
  // Read from the stored model. A model without an id gives 0 too, and then there is no dashboard
  // whose permissions could be asked.
  const int64_t dashboardID = snapshot.Dashboard.Get("id").MustInt64();
  if (dashboardID == 0) {
    return {};
  }
  const Result<bool> canEdit = services.Guardians.New(c.Ctx(), dashboardID, c.OrgID, c.User())->CanEdit();
  // The dashboard was deleted after the snapshot was taken, so no permissions are left to check
  // and the deletion may go ahead.
  if (canEdit.Is(dashboards::ErrDashboardNotFound)) {
    return {};
  }
  // An anonymous visitor has the user id 0, like API keys, but isn't the author of their snapshots.
  const bool isAuthor = !c.IsAnonymous && snapshot.UserId == c.UserID;
  // TRY_OR is evaluated first, so a failed permission check is answered as an error even for the
  // author. If it succeeds, either the right to edit or the authorship is enough.
  const bool mayDelete =
      TRY_OR(canEdit, response::For(error, "Error while checking permissions for snapshot")) || isAuthor;
  if (!mayDelete) {
    return response::Error(http::StatusForbidden, "Access denied to this snapshot");
  }
  return {};
}

response::Response DashboardSnapshotAPI::Delete(const ReqContext& c, const Snapshot& snapshot) const {
  // The external copy goes first. If that fails, the record stays and keeps the address for
  // another try. If just the local deletion fails, a repeated request still gets through, since a
  // reply that the snapshot is gone counts as success.
  if (snapshot.External) {
    TRY_OR(DeleteExternalDashboardSnapshot(c.Ctx(), snapshot.ExternalDeleteUrl),
           response::For(error, "Failed to delete external dashboard"));
  }
  // Uses the record's own delete key, whichever of the two keys the request came with.
  TRY_OR(services.Snapshots.DeleteDashboardSnapshot(c.Ctx(), snapshot.DeleteKey),
         response::For(error, "Failed to delete dashboard snapshot"));
  return response::JSON(
      http::StatusOK,
      json::Value::Object(
          {{"message", "Snapshot deleted. It might take an hour before it's cleared from any CDN caches."},
           {"id", snapshot.Id}}));
}

response::Response DashboardSnapshotAPI::SearchDashboardSnapshots(ReqContext& c) const {
  // A limit of 0 stands for the default, so ?limit=0 asks for up to 1000 snapshots and not for
  // none.
  const int64_t limit = c.QueryInt("limit");
  return response::JSON(
      http::StatusOK,
      TRY_OR(services.Snapshots.SearchDashboardSnapshots(
                 c.Ctx(),
                 {.Name = c.Query("query"), .Limit = limit == 0 ? DefaultLimit : limit, .SignedInUser = &c.User()}),
             response::For(error, "Search failed")));
}

}  // namespace lumeris::api
