/*
 * Turns a save command into a stored dashboard and an HTTP answer. PostDashboard resolves the
 * folder, checks the quota and the file's reader, cleans the library panels and then calls the
 * dashboard service, with a callback that connects the panels before the commit. The outcome, good
 * or bad, is broadcast before the answer is chosen. The helpers that can refuse return either a
 * value or a finished response, and TRY hands such a response straight back. The object itself
 * holds just references and pointers to services, which must outlive it.
 */
#include "pkg/api/dashboards/saving.h"

#include "base/text/strings.h"
#include "pkg/api/apierrors/apierrors.h"
#include "pkg/api/response/or_answer.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/models/req_context.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/alerting/extractor.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/librarypanels/librarypanels.h"
#include "pkg/services/live/dashboard_activity.h"
#include "pkg/services/provisioning/dashboard_readers.h"
#include "pkg/services/quota/quota.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {

using models::ReqContext;
using response::Response;

namespace {

// Marks failures of the commit callback, so that PostDashboard can tell them from the service's
// other errors.
constexpr errors::Named ErrConnectingLibraryPanels{"Error while connecting library panels"};

}  // namespace

Response DashboardSaving::PostDashboard(ReqContext& c, models::SaveDashboardCommand command) const {
  // Replaces whatever the command held, so a request body can't choose the organisation or the
  // user.
  command.OrgId = c.OrgID;
  command.UserId = c.UserID;
  // A folder uid takes precedence over a folder id in the same command; with an empty uid the id
  // stays as it came.
  if (!command.FolderUid.empty()) {
    command.FolderId = TRY(FolderIDOf(c, command.FolderUid));
  }
  dashboards::SaveDashboardDTO save{.OrgId = c.OrgID,
                                    .User = &c.User(),
                                    .Message = command.Message,
                                    .Overwrite = command.Overwrite,
                                    .Dashboard = command.GetDashboardModel()};
  // A refusal from here down to the cleaning returns before SaveDashboard, so nothing is stored
  // and nothing is broadcast.
  TRY(CheckQuota(c, save.Dashboard));
  const bool allowUIUpdates = TRY(AllowsUIUpdates(c, save.Dashboard));
  if (services.LibraryPanels != nullptr) {
    TRY_OR(services.LibraryPanels->CleanLibraryPanelsForDashboard(save.Dashboard),
           response::For(error, "Error while cleaning library panels"));
    // The service calls this with its transaction, and an error from here makes the save fail. The
    // lambda refers to the request, so the save command must not outlive this method.
    save.BeforeCommit = [&](const Context& transaction, const models::Dashboard& dashboard) -> Result<> {
      // Wrapping both errors keeps both findable: the outer one selects the answer below, and an
      // inner ErrAccessDeniedToFolder still turns it into a 403.
      TRY_OR(services.LibraryPanels->ConnectLibraryPanelsForDashboard(transaction, c.User(), dashboard),
             errors::Format("%w: %w", ErrConnectingLibraryPanels, error));
      return {};
    };
  }

  // Where the setting is absent, unified alerting counts as enabled.
  const Context ctx =
      c.Ctx().With(alerting::UnifiedAlertingEnabledKey, services.Cfg.UnifiedAlerting.Enabled.value_or(true));
  const Result<models::Dashboard> saved = services.Dashboards.SaveDashboard(ctx, save, allowUIUpdates);
  // Stands before the check for failure because failed saves are broadcast too. Without a live
  // channel it is false, which also rules out the pending answer.
  const bool isBroadcast = services.Live != nullptr && Broadcast(c, save, saved);
  if (!saved.Ok()) {
    if (isBroadcast && services.Live->HasGitOpsObserver(c.OrgID)) {
      return response::JSON(
          http::StatusAccepted,
          json::Value::Object({{"status", "pending"}, {"message", "changes were broadcast to the gitops listener"}}));
    }
    return saved.Is(ErrConnectingLibraryPanels)
               ? response::For(saved.Err(), ErrConnectingLibraryPanels.Text,
                               {{dashboards::ErrAccessDeniedToFolder, http::StatusForbidden,
                                 dashboards::ErrAccessDeniedToFolder.Text}})
               : apierrors::ToDashboardErrorResponse(c.Ctx(), services.Plugins, saved.Err());
  }

  // Saving grants permissions on a new dashboard, and moves them when the uid changes.
  if (!services.AccessService.IsDisabled()) {
    services.AccessService.ClearUserPermissionCache(c.User());
  }
  c.TimeRequest(services.Metrics.ApiDashboardSave);
  return response::JSON(http::StatusOK, json::Value::Object({{"status", "success"},
                                                             {"slug", saved->Slug},
                                                             {"version", saved->Version},
                                                             {"id", saved->Id},
                                                             {"uid", saved->Uid},
                                                             {"url", saved->GetUrl()}}));
}

response::OrAnswer<int64_t> DashboardSaving::FolderIDOf(const ReqContext& c, const std::string& uid) const {
  constexpr std::string_view notFound = "Folder not found";
  const models::Dashboard folder =
      TRY_OR(services.Dashboards.GetDashboard(c.Ctx(), {.Uid = uid, .OrgId = c.OrgID, .WithoutData = true}),
             response::For(error, "Error while checking folder ID",
                           {{dashboards::ErrDashboardNotFound, http::StatusBadRequest, notFound}}));
  // A uid that belongs to an ordinary dashboard gets the same answer as one that doesn't exist.
  if (!folder.IsFolder) {
    return response::Error(http::StatusBadRequest, notFound);
  }
  return folder.Id;
}

response::OrAnswer<> DashboardSaving::CheckQuota(const ReqContext& c, const models::Dashboard& dashboard) const {
  constexpr std::string_view failed = "failed to get quota";
  // The order matters: a dashboard with an id is a change and adds nothing, so the quota service
  // isn't even asked.
  if (dashboard.Id != 0 || !TRY_OR(services.Quotas.QuotaReached(c, "dashboard"), response::For(error, failed))) {
    return {};
  }
  // Programs name the dashboard that they change by its uid alone.
  if (const std::string uid(text::TrimSpace(dashboard.Uid)); !uid.empty()) {
    const auto stored = services.Dashboards.GetDashboard(c.Ctx(), {.Uid = uid, .OrgId = c.OrgID, .WithoutData = true});
    // A known uid means an update, which passes; an unknown one falls through to "Quota reached".
    // Other errors are answered as failures, lest an outage be mistaken for a new dashboard.
    if (!stored.Is(dashboards::ErrDashboardNotFound)) {
      TRY_OR(stored, response::For(error, failed));
      return {};
    }
  }
  return response::Error(http::StatusForbidden, "Quota reached");
}

response::OrAnswer<bool> DashboardSaving::AllowsUIUpdates(const ReqContext& c,
                                                          const models::Dashboard& dashboard) const {
  std::optional<dashboards::DashboardProvisioning> file;
  // The id decides if there is one, and the uid is consulted just when the id is 0. With neither,
  // there is no file to ask about.
  if (dashboard.Id != 0) {
    file = TRY_OR(services.ProvisionedDashboards.GetProvisionedDashboardDataByDashboardID(c.Ctx(), dashboard.Id),
                  response::For(error, "Error while checking if dashboard is provisioned using ID"));
  } else if (!dashboard.Uid.empty()) {
    auto found =
        services.ProvisionedDashboards.GetProvisionedDashboardDataByDashboardUID(c.Ctx(), c.OrgID, dashboard.Uid);
    if (found.Ok()) {
      // The two errors excluded below mean that no file stands behind the uid, so they leave this
      // empty instead of failing the save.
      file = std::move(found).Take();
    } else if (!found.Err().Is(dashboards::ErrDashboardNotProvisioned) &&
               !found.Err().Is(dashboards::ErrDashboardNotFound)) {
      return response::For(found.Err(), "Error while checking if dashboard is provisioned");
    }
  }
  // False without a file, since the save may still replace a dashboard of the same name that has one.
  return file && services.Provisioning.GetAllowUIUpdatesFromConfig(file->Name);
}

bool DashboardSaving::Broadcast(const ReqContext& c, const dashboards::SaveDashboardDTO& save,
                                const Result<models::Dashboard>& saved) const {
  const std::optional<Error> failure = saved.Ok() ? std::nullopt : std::optional(saved.Err());
  // After a success the stored dashboard is sent. After a failure there is none, so the submitted
  // model goes out together with the error.
  const Result<> broadcast = services.Live->DashboardSaved(c.OrgID, c.ToUserDisplayDTO(), save.Message,
                                                           saved.Ok() ? *saved : save.Dashboard, failure);
  if (!broadcast.Ok()) {
    // Logged and not answered, since the save is already decided by now and a lost message must
    // not change its result.
    c.Logger.Warn("unable to broadcast save event", "uid", save.Dashboard.Uid, "error", broadcast.Err());
  }
  return broadcast.Ok();
}

}  // namespace lumeris::api
