/*
 * Answers requests for single dashboards, their tags and the home dashboard. RegisterRoutes ties
 * each path to a handler, and a handler leaves early through TRY or TRY_OR with the response for
 * the error. Reading and deleting by uid first find the dashboard in the caller's organisation and
 * then ask a guardian about that very dashboard. Reading gathers its metadata in one DashboardMeta
 * that the Add methods fill in turn, while saving goes to services.Saving after an optional schema
 * check. The handlers are const and share nothing but the services, of which those held by pointer
 * may be null and are tested before use.
 */
#include "pkg/api/dashboards/dashboards.h"

#include <algorithm>
#include <filesystem>

#include "base/os/file.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/api/dtos/dashboard.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/steps.h"
#include "pkg/coremodel/dashboard_schema.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/dashboard_urls.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/libraryelements/libraryelements.h"
#include "pkg/services/librarypanels/librarypanels.h"
#include "pkg/services/live/dashboard_activity.h"
#include "pkg/services/preference/preference.h"
#include "pkg/services/provisioning/dashboard_readers.h"
#include "pkg/services/publicdashboards/publicdashboards.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/star/star.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

// Body of a trim request and also its answer, so the names in DESCRIBE apply in both directions. A
// request without "dashboard" is refused when it is bound, whereas "meta" may be left out.
struct TrimDashboardFullWithMeta {
  simplejson::Json Meta;
  simplejson::Json Dashboard;
};
DESCRIBE(TrimDashboardFullWithMeta, FIELD(Meta, .json = "meta"),
         FIELD(Dashboard, .json = "dashboard", .binding = "Required"));

// Shown for a dashboard that lies in no folder, that is, whose FolderId is 0, and for the home
// dashboard.
constexpr std::string_view GeneralFolderTitle = "General";

/// Whether the model has more than an id and a uid.
bool HasContent(const simplejson::Json& model) {
  // An empty object has no member to find and so has no content: {"id":3,"uid":"a"} gives false,
  // and adding a "title" gives true.
  return std::ranges::any_of(model.Interface().Members(),
                             [](const json::Member& member) { return member.Key() != "id" && member.Key() != "uid"; });
}

// Only models from schema version 36 on are validated: 35 gives false, 36 gives true. A model
// without a readable schemaVersion counts as 36, so leaving the field out doesn't avoid the check.
bool NeedsValidation(const simplejson::Json& model) {
  constexpr int64_t firstWithSchema = 36;
  return model.Get("schemaVersion").Int().Or(firstWithSchema) >= firstWithSchema;
}

/// For a guardian's answer on a dashboard that was there just now: somebody may have deleted it since.
response::OrAnswer<> CheckPermission(const Result<bool>& answer) {
  // This has to come before the general mapping, so that a dashboard deleted between lookup and
  // check is answered with the same 404 as one that wasn't found at all.
  if (answer.Is(dashboards::ErrDashboardNotFound)) {
    return response::Error(http::StatusNotFound, "Dashboard not found", answer.Err());
  }
  return DashboardGuardianResponse(answer);
}

}  // namespace

// The checks made here concern the action alone. Whether the caller may use one particular
// dashboard is left to the guardian in the handler, because its id is known only after the lookup.
void DashboardAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace dashboards;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  const auto may = [&](const accesscontrol::Evaluator& evaluator) {
    return authorize(middleware::RequireSignedIn, evaluator);
  };
  const auto addRoutes = [&](routing::RouteRegister& api) {
    api.Get("/uid/:uid", may(ActionDashboardsRead), Wrap(this, &DashboardAPI::GetDashboard));
    api.Delete("/uid/:uid", may(ActionDashboardsDelete), Wrap(this, &DashboardAPI::DeleteDashboardByUID));
    api.Post("/trim", Wrap(this, &DashboardAPI::TrimDashboard));
    // One path serves both new and changed dashboards, and the body hasn't been read yet, so
    // either permission is enough to get in.
    api.Post("/db", may(accesscontrol::EvalAny(ActionDashboardsCreate, ActionDashboardsWrite)),
             Wrap(this, &DashboardAPI::PostDashboard));
    api.Get("/home", Wrap(this, &DashboardAPI::GetHomeDashboard));
    api.Get("/tags", Wrap(this, &DashboardAPI::GetDashboardTags));
    api.Get("/ids/:ids", may(ActionDashboardsRead), Wrap(this, &DashboardAPI::GetDashboardUIDs));
  };
  routes.Group("/api/dashboards", addRoutes, middleware::RequireSignedIn);
}

// Builds the answer in steps whose order matters: the permission check comes before the star, the
// user names, the folder and the provisioning data are read, and the model is moved into the
// response last. A failure in a step made through TRY or TRY_OR ends the request, so no
// half-filled metadata is sent.
Response DashboardAPI::GetDashboard(ReqContext& c) const {
  models::Dashboard dashboard =
      TRY(GetDashboardHelper(c.Ctx(), services.Dashboards, {.Uid = request::Param(c, ":uid"), .OrgId = c.OrgID}));
  dtos::DashboardMeta meta{.Type = "db",
                           .CanStar = c.IsSignedIn,
                           .Slug = dashboard.Slug,
                           .Url = dashboard.GetUrl(),
                           .Created = dashboard.Created,
                           .Updated = dashboard.Updated,
                           .Version = dashboard.Version,
                           .HasACL = dashboard.HasACL,
                           .IsFolder = dashboard.IsFolder,
                           .FolderId = dashboard.FolderId,
                           .FolderTitle = std::string(GeneralFolderTitle)};
  // Both the service and the feature toggle are needed; otherwise the field keeps its default and
  // no query is made.
  if (services.PublicDashboards != nullptr && services.Features.IsEnabled(featuremgmt::FlagPublicDashboards)) {
    meta.PublicDashboardEnabled =
        TRY_OR(services.PublicDashboards->PublicDashboardEnabled(c.Ctx(), c.OrgID, dashboard.Uid),
               response::For(error, "Error while retrieving public dashboards"));
  }
  // Missing data is let through. Only a model that is there but holds nothing besides id and uid
  // is reported as invalid.
  if (!dashboard.Data.IsZero() && !HasContent(dashboard.Data)) {
    return response::Error(http::StatusInternalServerError, "Error while loading dashboard, dashboard data is invalid");
  }

  // Leaves the method if the caller may not view the dashboard.
  TRY(AddPermissions(c, dashboard.Id, meta));
  if (c.IsSignedIn) {
    meta.IsStarred = TRY_OR(services.Stars.IsStarredByUser(c.Ctx(), {.UserID = c.UserID, .DashboardID = dashboard.Id}),
                            response::For(error, "Error while checking if dashboard was starred by user"));
  }
  meta.UpdatedBy = GetUserLogin(c.Ctx(), services.Users, dashboard.UpdatedBy);
  // Often the same user created and last changed a dashboard; the name found above is then used
  // again instead of making a second lookup.
  meta.CreatedBy = dashboard.CreatedBy == dashboard.UpdatedBy
                       ? meta.UpdatedBy
                       : GetUserLogin(c.Ctx(), services.Users, dashboard.CreatedBy);
  // The member is created even without access control, so the answer still contains it, with its
  // flags left at their defaults.
  dtos::AnnotationPermission& annotations = meta.AnnotationsPermissions.emplace();
  if (!services.AccessControl.IsDisabled()) {
    annotations.Dashboard = GetAnnotationPermissionsByScope(c, accesscontrol::AnnotationsDashboardTypeScope);
    annotations.Organization = GetAnnotationPermissionsByScope(c, accesscontrol::AnnotationsOrganizationTypeScope);
  }
  // With folder id 0 the title set above stays "General", and the folder's uid and URL stay unset.
  if (dashboard.FolderId > 0) {
    TRY(AddFolder(c, dashboard.FolderId, meta));
  }
  TRY(AddFile(c, dashboard.Id, meta));

  // The version of the stored row replaces whatever the model carries. Clients send the model back
  // when they save, and an outdated number there is answered as a version mismatch.
  dashboard.Data.Set("version", dashboard.Version);
  // Works on the dashboard in place, so it must run before dashboard.Data is moved into the
  // response.
  if (services.LibraryPanels != nullptr) {
    TRY_OR(services.LibraryPanels->LoadLibraryPanelsForDashboard(c.Ctx(), dashboard),
           response::For(error, "Error while loading library panels"));
  }
  c.TimeRequest(services.Metrics.ApiDashboardGet);
  return response::JSON(http::StatusOK, dtos::DashboardFullWithMeta{std::move(meta), std::move(dashboard.Data)});
}

// CanView decides whether the request goes on; the other four answers only describe what the
// caller may do.
response::OrAnswer<> DashboardAPI::AddPermissions(ReqContext& c, int64_t dashboardID, dtos::DashboardMeta& meta) const {
  const auto guardian = services.Guardians.New(c.Ctx(), dashboardID, c.OrgID, c.User());
  TRY(CheckPermission(guardian->CanView()));
  // A check that fails counts as "no" from here on: the caller is shown fewer abilities, but can
  // still read the dashboard.
  meta.CanEdit = guardian->CanEdit().Or(false);
  meta.CanSave = guardian->CanSave().Or(false);
  meta.CanAdmin = guardian->CanAdmin().Or(false);
  meta.CanDelete = guardian->CanDelete().Or(false);
  return {};
}

// No guardian is asked about the folder itself. Someone who may see the dashboard but not its
// folder thus still learns the folder's uid, and needs it to save the dashboard back into the same
// place.
response::OrAnswer<> DashboardAPI::AddFolder(const ReqContext& c, int64_t folderID, dtos::DashboardMeta& meta) const {
  const models::Dashboard folder =
      TRY_OR(services.Dashboards.GetDashboard(c.Ctx(), {.Id = folderID, .OrgId = c.OrgID, .WithoutData = true}),
             response::For(error, "Dashboard folder could not be read",
                           {{dashboards::ErrFolderNotFound, http::StatusNotFound, "Folder not found"}}));
  meta.FolderUid = folder.Uid;
  meta.FolderTitle = folder.Title;
  meta.FolderUrl = folder.GetUrl();
  return {};
}

// Leaves the metadata untouched for a dashboard that didn't come from a file.
response::OrAnswer<> DashboardAPI::AddFile(const ReqContext& c, int64_t dashboardID, dtos::DashboardMeta& meta) const {
  const auto file =
      TRY_OR(services.ProvisionedDashboards.GetProvisionedDashboardDataByDashboardID(c.Ctx(), dashboardID),
             response::For(error, "Error while checking if dashboard is provisioned"));
  if (!file) {
    return {};
  }
  // Provisioned here means locked against changes in the UI: if the provisioner's configuration
  // allows them, the flag stays false although the dashboard has a file.
  meta.Provisioned = !services.Provisioning.GetAllowUIUpdatesFromConfig(file->Name);
  const std::string folder = services.Provisioning.GetDashboardProvisionerResolvedPath(file->Name);
  // Compares the paths as text, without touching the disk: "/etc/boards/eu/sales.json" relative to
  // "/etc/boards" becomes "eu/sales.json". The result is empty if no relative path exists, for
  // instance when just one of the two is absolute. That is logged, and the dashboard is still
  // answered.
  meta.ProvisionedExternalId = std::filesystem::path(file->ExternalId).lexically_relative(folder).string();
  if (meta.ProvisionedExternalId.empty()) {
    c.Logger.Warn("Failed to create ProvisionedExternalId", "err",
                  errors::Format("%q does not lead to %q", folder, file->ExternalId));
  }
  return {};
}

// Asks for each action separately on the given scope. An evaluation that fails is logged and
// counts as a refusal, so it can't make the whole dashboard unreadable.
dtos::AnnotationActions DashboardAPI::GetAnnotationPermissionsByScope(const ReqContext& c,
                                                                      std::string_view scope) const {
  const auto may = [&](std::string_view action) {
    const Result<bool> allowed = services.AccessControl.Evaluate(c.Ctx(), c.User(), {action, scope});
    if (!allowed.Ok()) {
      c.Logger.Warn("Failed to evaluate permission", "err", allowed.Err(), "action", action, "scope", scope);
    }
    return allowed.Or(false);
  };
  dtos::AnnotationActions actions;
  actions.CanAdd = may(accesscontrol::ActionAnnotationsCreate);
  actions.CanDelete = may(accesscontrol::ActionAnnotationsDelete);
  actions.CanEdit = may(accesscontrol::ActionAnnotationsWrite);
  return actions;
}

Response DashboardAPI::PostDashboard(ReqContext& c) const {
  auto command = TRY(request::Bound<models::SaveDashboardCommand>(c));
  // The toggle is tested first, so that without it the model isn't inspected here at all.
  if (services.Features.IsEnabled(featuremgmt::FlagValidateDashboardsOnSave) && NeedsValidation(command.Dashboard)) {
    // The error is shown in production too: whoever saves has to see what doesn't fit.
    TRY_OR(services.Schema.Validate(command.Dashboard),
           response::JSON(http::StatusBadRequest,
                          json::Value::Object({{"message", "invalid dashboard json"}, {"error", error.Text()}})));
  }
  // The command is moved, so nothing may read it after this line.
  return services.Saving.PostDashboard(c, std::move(command));
}

// Deletes folders too, since they are found by uid in the same way. The model isn't loaded,
// because only the id, uid, title and folder flag are used.
Response DashboardAPI::DeleteDashboardByUID(ReqContext& c) const {
  const models::Dashboard dashboard = TRY(GetDashboardHelper(
      c.Ctx(), services.Dashboards, {.Uid = request::Param(c, ":uid"), .OrgId = c.OrgID, .WithoutData = true}));
  const auto guardian = services.Guardians.New(c.Ctx(), dashboard.Id, c.OrgID, c.User());
  TRY(CheckPermission(guardian->CanDelete()));
  // Both deletions share one transaction: if the folder can't be deleted, its library elements
  // have to stay. The calls inside must therefore use the transaction's context and not c.Ctx().
  const Result<> deleted = services.DB.InTransaction(c.Ctx(), [&](const Context& transaction) -> Result<> {
    // Nobody could reach the library elements without their folder.
    if (dashboard.IsFolder && services.LibraryElements != nullptr) {
      // TRY returns from the lambda only. The error ends up in "deleted" and is turned into a
      // response below, with 403 for elements still in use.
      TRY(services.LibraryElements->DeleteLibraryElementsInFolder(transaction, c.User(), dashboard.Uid));
    }
    return services.Dashboards.DeleteDashboard(transaction, dashboard.Id, c.OrgID);
  });
  TRY_OR(deleted, response::For(error, "Failed to delete dashboard",
                                {{dashboards::ErrProvisionedDashboardCannotBeDeleted, http::StatusBadRequest, ""},
                                 {dashboards::ErrDashboardNotFound, http::StatusNotFound, ""},
                                 {libraryelements::ErrFolderHasElementsInUse, http::StatusForbidden,
                                  "Folder could not be deleted because it contains library elements in use"}}));
  // The deletion has been completed by now. Failures from here on are logged and don't change the
  // answer, as reporting an error would suggest that the dashboard is still there.
  if (services.LibraryElements != nullptr) {
    const Result<> done = services.LibraryElements->DisconnectElementsFromDashboard(c.Ctx(), dashboard.Id);
    if (!done) {
      c.Logger.Error("Failed to disconnect library elements", "dashboard", dashboard.Id, "user", c.UserID, "error",
                     done.Err());
    }
  }
  if (services.Live != nullptr) {
    const Result<> broadcast = services.Live->DashboardDeleted(c.OrgID, c.ToUserDisplayDTO(), dashboard.Uid);
    if (!broadcast) {
      c.Logger.Error("Failed to broadcast delete info", "dashboard", dashboard.Uid, "error", broadcast.Err());
    }
  }
  return response::JSON(http::StatusOK,
                        json::Value::Object({{"title", dashboard.Title},
                                             {"message", text::Format("Dashboard %s deleted", dashboard.Title)},
                                             {"id", dashboard.Id}}));
}

// Tries three sources in turn: the configured home page if no home dashboard is preferred, then
// the preferred dashboard, then a file. The first two are answered with status 200 and a
// "redirectUri" in the body, which the client has to follow itself.
Response DashboardAPI::GetHomeDashboard(ReqContext& c) const {
  const preference::Preference preferences =
      TRY_OR(services.Preferences.GetWithDefaults(c.Ctx(), {.Teams = c.Teams, .OrgID = c.OrgID, .UserID = c.UserID}),
             response::For(error, "Failed to get preferences"));
  const auto redirect = [](std::string_view uri) {
    return response::JSON(http::StatusOK, json::Value::Object({{"redirectUri", uri}}));
  };
  const setting::Cfg& cfg = services.Cfg;
  if (preferences.HomeDashboardID == 0 && !cfg.HomePage.empty()) {
    return redirect(cfg.HomePage);
  }
  if (preferences.HomeDashboardID != 0) {
    const auto preferred = services.Dashboards.GetDashboard(
        c.Ctx(), {.Id = preferences.HomeDashboardID, .OrgId = c.OrgID, .WithoutData = true});
    // A preferred dashboard that can't be read or viewed falls through to the file, so a stale
    // preference doesn't leave the user without a home. The configured home page isn't tried again
    // in that case.
    if (!preferred) {
      c.Logger.Warn("Failed to get slug from database", "err", preferred.Err());
    } else if (services.Guardians.New(c.Ctx(), preferred->Id, c.OrgID, c.User())->CanView().Or(false)) {
      return redirect(models::GetDashboardUrl(preferred->Uid, preferred->Slug));
    }
  }

  // With a StaticRootPath of "public" and no path configured, this is
  // "public/dashboards/home.json".
  const std::string path = cfg.DefaultHomeDashboardPath.empty() ? cfg.StaticRootPath + "/dashboards/home.json"
                                                                : cfg.DefaultHomeDashboardPath;
  const std::string file = TRY_OR(os::ReadFile(path), response::For(error, "Failed to load home dashboard"));
  // The model comes from a file and not from a stored dashboard, so the role decides about editing
  // and no guardian is asked.
  const dtos::DashboardMeta meta{
      .IsHome = true, .CanEdit = c.HasRole(roletype::RoleEditor), .FolderTitle = std::string(GeneralFolderTitle)};
  const simplejson::Json model =
      TRY_OR(simplejson::NewJson(file), response::For(error, "Failed to load home dashboard"));
  return response::JSON(http::StatusOK, dtos::DashboardFullWithMeta{meta, model});
}

Response DashboardAPI::GetDashboardTags(ReqContext& c) const {
  const auto tags = TRY_OR(services.Dashboards.GetDashboardTags(c.Ctx(), c.OrgID),
                           response::For(error, "Failed to get tags from database"));
  return response::JSON(http::StatusOK, tags);
}

// Translates a comma-separated list of ids into uids, in the order given. Ids without a result are
// left out, so the answer can be shorter than the list and its positions needn't match:
// "x,7,99999" gives one uid if only 7 exists.
Response DashboardAPI::GetDashboardUIDs(ReqContext& c) const {
  std::vector<std::string> uids;
  for (const std::string_view id : text::SplitViews(request::Param(c, ":ids"), ",")) {
    // Text that isn't a number becomes 0 and is skipped just like a literal 0.
    const int64_t number = text::ParseInt(id).Or(0);
    if (number == 0) {
      continue;
    }
    auto found = services.Dashboards.GetDashboard(c.Ctx(), {.Id = number, .OrgId = c.OrgID, .WithoutData = true});
    // Only "not found" is passed over; another error ends the request, even if some uids have been
    // collected.
    if (!found.Is(dashboards::ErrDashboardNotFound)) {
      uids.push_back(TRY_OR(std::move(found), response::For(error, "Failed to get dashboard")).Uid);
    }
  }
  return response::JSON(http::StatusOK, uids);
}

// Sends the bound body back without changing the model. What it does beyond that is refuse a body
// that can't be bound.
Response DashboardAPI::TrimDashboard(ReqContext& c) const {
  const auto command = TRY(request::Bound<TrimDashboardFullWithMeta>(c));
  c.TimeRequest(services.Metrics.ApiDashboardGet);
  return response::JSON(http::StatusOK, command);
}

}  // namespace lumeris::api
