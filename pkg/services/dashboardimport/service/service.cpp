/*
 * Turns a template into a saved dashboard. The model comes from the request or from an app's file,
 * has its inputs filled in, and gives up the keys that only matter to an import. An id that
 * doesn't belong to the same dashboard here is cleared, and then the model is saved as the user.
 * The library panels are created and connected from a callback within that save, so that a failure
 * there leaves nothing behind.
 */
#include "pkg/services/dashboardimport/service/service.h"

#include "base/text/strings.h"
#include "pkg/services/dashboardimport/template_evaluator.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/librarypanels/librarypanels.h"
#include "pkg/services/plugindashboards/plugindashboards.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::dashboardimport::service {
namespace {

/// The library elements that a template brings along, by uid.
simplejson::Json TakeElements(simplejson::Json& dashboard) {
  // Taken before the loop below deletes the key.
  const json::Value listed = dashboard.Interface()["__elements"];
  for (const std::string_view key : {"__elements", "__inputs", "__requires"}) {
    dashboard.Del(key);
  }
  // An object is already keyed by uid and passes as it is. A list is turned into one:
  // `[{"uid":"load"}]` becomes `{"load":{"uid":"load"}}`.
  if (!listed.IsArray()) {
    return simplejson::Json(listed);
  }
  simplejson::Json elements = simplejson::New();
  for (const json::Value& element : listed.Items()) {
    // Elements without a textual uid share the key "".
    elements.Set(element["uid"].AsString().value_or(""), element);
  }
  return elements;
}

class ImportDashboardService final : public Service {
 public:
  explicit ImportDashboardService(const Dependencies& services) : services(services) {}

  Result<ImportDashboardResponse> ImportDashboard(const Context& ctx, const user::SignedInUser& user,
                                                  const ImportDashboardRequest& request) override {
    simplejson::Json model = request.Dashboard;
    // With a plugin id, the request's own `Dashboard` is disregarded.
    if (!request.PluginId.empty()) {
      model = TRY(services.PluginDashboards.LoadPluginDashboard(ctx, request.PluginId, request.Path)).Data;
    }
    // Must come before `TakeElements`, which deletes the "__inputs" that are read here. The
    // elements also get their placeholders filled this way.
    model = TRY(EvaluateTemplate(model, request.Inputs));
    const simplejson::Json elements = TakeElements(model);
    // Set after the evaluation, so the uid is taken literally, and before the model is built, so
    // the check of the id below already sees it.
    if (!request.Uid.empty()) {
      model.Set("uid", request.Uid);
    }

    const models::SaveDashboardCommand command{.Dashboard = model,
                                               .UserId = user.UserID,
                                               .OrgId = user.OrgID,
                                               .PluginId = request.PluginId,
                                               .FolderId = request.FolderId};
    dashboards::SaveDashboardDTO save{.OrgId = command.OrgId,
                                      .User = &user,
                                      .Overwrite = request.Overwrite,
                                      .Dashboard = command.GetDashboardModel(),
                                      .TakeOverSharing = request.TakeOverSharing};
    // Must precede the save, which would otherwise go by an id from another server.
    TRY(DropForeignID(ctx, save.Dashboard));
    // Uses `transaction` and not `ctx`, so that the panels are saved or undone together with the
    // dashboard. They must exist before they can be connected. The lambda refers to local
    // variables and must not be kept beyond this call.
    save.BeforeCommit = [&](const Context& transaction, const models::Dashboard& imported) -> Result<> {
      TRY(services.LibraryPanels.ImportLibraryPanelsForDashboard(transaction, user, elements, imported));
      return services.LibraryPanels.ConnectLibraryPanelsForDashboard(transaction, user, imported);
    };
    const models::Dashboard saved = TRY(services.Dashboards.ImportDashboard(ctx, save));

    // A template without a revision counts as revision 1.
    const int64_t revision = saved.Data.Get("revision").MustInt64(1);
    return ImportDashboardResponse{.UID = saved.Uid,
                                   .PluginId = request.PluginId,
                                   .Title = saved.Title,
                                   .Imported = true,
                                   .ImportedUri = "db/" + saved.Slug,
                                   .ImportedUrl = saved.GetUrl(),
                                   .Slug = saved.Slug,
                                   .DashboardId = saved.Id,
                                   .FolderId = saved.FolderId,
                                   .ImportedRevision = revision,
                                   .Revision = revision,
                                   .Path = request.Path};
  }

 private:
  /// The id of a template that was exported elsewhere may be any dashboard's here, and the version fit by chance. Both
  /// become 0, unless the dashboard of that id also has the template's uid.
  Result<> DropForeignID(const Context& ctx, models::Dashboard& dashboard) const {
    // Without an id the version stays, and still guards the dashboard that has the template's uid.
    if (dashboard.Id == 0) {
      return {};
    }
    const std::string uid(text::TrimSpace(dashboard.Uid));
    if (!uid.empty()) {
      const auto found = services.Dashboards.GetDashboard(
          ctx, {.Id = dashboard.Id, .Uid = uid, .OrgId = dashboard.OrgId, .WithoutData = true});
      // A dashboard that was found ends this with success, its id and version kept. Any failure
      // but "not found" is passed on, lest a failed lookup pass for a foreign id.
      if (!found.Is(dashboards::ErrDashboardNotFound)) {
        return found.Status();
      }
    }
    // From here on the uid alone decides which dashboard is replaced.
    dashboard.SetId(0);
    dashboard.SetVersion(0);
    return {};
  }

  const Dependencies services;
};

}  // namespace

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies) {
  return std::make_unique<ImportDashboardService>(dependencies);
}

}  // namespace lumeris::dashboardimport::service
