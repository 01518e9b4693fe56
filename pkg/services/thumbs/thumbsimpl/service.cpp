/*
 * Serves dashboard previews over HTTP and runs the crawls that render them, on a timer and on
 * demand. ProvideService chooses between ThumbService and a DummyService that does no work.
 * ThumbService sets up the crawler's accounts while it is constructed; if that fails no crawl
 * runs, but the image handlers still work. Each of those starts with ParseImageReq, which settles
 * the parameters and whether the caller may view the dashboard, and GetImage also checks the data
 * sources. Both kinds of crawl share one SimpleCrawler and one lock name.
 */
#include "pkg/services/thumbs/thumbsimpl/service.h"

#include "base/http/body/form.h"
#include "base/os/console.h"
#include "base/tasks/group.h"
#include "base/tasks/ticker.h"
#include "base/text/strings.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/serverlock/serverlock.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/datasources/permissions/permissions.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/services/thumbs/thumbsimpl/crawler.h"
#include "pkg/setting/cfg.h"
#include "pkg/web/binding.h"

namespace lumeris::thumbs {
namespace {

using models::DashboardThumbnail;
using models::DashboardThumbnailMeta;
using models::ReqContext;
using response::Response;

// Scheduled and on-demand crawls both pass this name, so that the server lock treats them as one
// and the same action.
constexpr std::string_view CrawlLockActionName = "dashboard-crawler";

struct UpdateThumbnailStateRequest {
  models::ThumbnailState State;
};
RECORD(UpdateThumbnailStateRequest);
DESCRIBE(UpdateThumbnailStateRequest, FIELD(State, .json = "state", .binding = "Required"));

struct CrawlCmd {
  CrawlerMode Mode;
  models::Theme Theme;
};
RECORD(CrawlCmd);
DESCRIBE(CrawlCmd, FIELD(Mode, .json = "mode"), FIELD(Theme, .json = "theme"));

response::NormalResponse Refusal(int status, std::string_view reason) {
  return response::JSON(status, json::Value::Object({{"error", reason}}));
}

response::NormalResponse UnknownError(int status, const DashboardThumbnailMeta& meta) {
  return response::JSON(status, json::Value::Object({{"dashboardUID", meta.DashboardUID}, {"error", "unknown"}}));
}

// Prints the line and passes the answer through, which lets a failure branch of TRY_OR stay a
// single expression.
response::NormalResponse Printed(response::NormalResponse answer, std::string_view line) {
  os::Print("%s\n", line);
  return answer;
}

/// While previews are switched off.
class DummyService final : public Service {
 public:
  Result<> Run(const Context&) override { return {}; }
  std::map<std::string, json::Value> GetUsageStats(const Context&) override { return {}; }
  DashboardPreviewsSetupConfig GetDashboardPreviewsSetupSettings(const Context&) override { return {}; }

  Response GetImage(ReqContext&) override { return NoPreview(); }
  Response SetImage(ReqContext&) override { return NoPreview(); }
  Response UpdateThumbnailState(ReqContext&) override { return NoPreview(); }
  Response StartCrawler(ReqContext&) override { return NoCrawler(); }
  Response StopCrawler(ReqContext&) override { return NoCrawler(); }
  Response CrawlerStatus(ReqContext&) override { return NoCrawler(); }

 private:
  // The same answer that ThumbService gives for an unknown kind of preview.
  static Response NoPreview() { return Refusal(http::StatusBadRequest, "invalid size"); }
  // The status is 200, so a caller has to look at the "error" field to learn that there is no
  // crawler.
  static Response NoCrawler() { return Refusal(http::StatusOK, "Not enabled"); }
};

class ThumbService final : public Service {
 public:
  explicit ThumbService(const Dependencies& services) : services(services) {}

  Result<> Run(const Context& ctx) override;
  std::map<std::string, json::Value> GetUsageStats(const Context& ctx) override;
  DashboardPreviewsSetupConfig GetDashboardPreviewsSetupSettings(const Context& ctx) override;

  Response GetImage(ReqContext& c) override;
  Response SetImage(ReqContext& c) override;
  Response UpdateThumbnailState(ReqContext& c) override;
  Response StartCrawler(ReqContext& c) override;
  Response StopCrawler(ReqContext&) override { return response::JSON(http::StatusOK, crawler.Stop()); }
  Response CrawlerStatus(ReqContext&) override { return response::JSON(http::StatusOK, crawler.Status()); }

 private:
  /// Nothing when the set-up has failed. Then no crawl ever runs.
  std::optional<CrawlerAuth> SetUpAuth() const;

  DashboardPreviewsSystemRequirements GetSystemRequirements(const Context& ctx) const;
  response::OrAnswer<DashboardThumbnailMeta> ParseImageReq(ReqContext& c) const;
  int StatusFor(const ReqContext& c, std::string_view uid) const;
  response::OrAnswer<> CheckAccessToPreview(const ReqContext& c, const DashboardThumbnailMeta& meta,
                                            const DashboardThumbnail& preview) const;
  void RunScheduledCrawl(const Context& ctx);
  void RunOnDemandCrawl(const Context& ctx, const CrawlCmd& command, const rendering::RenderUser& caller);

  /// The answer, with the reason in the log.
  template <class... Pairs>
  response::NormalResponse Logged(response::NormalResponse answer, std::string_view message,
                                  const Pairs&... pairs) const {
    logger.Error(message, pairs...);
    return answer;
  }

  // The order of the members from here on matters, as they are initialised in it. SetUpAuth uses
  // services and logger, auth is taken from setUpAuth, and the crawler keeps references to
  // repository, dsUidsLookup and auth.
  const Dependencies services;
  const log::Logger logger = log::New("previews_service");
  const std::optional<CrawlerAuth> setUpAuth = SetUpAuth();
  // Empty when the set-up has failed, so that the crawler and SetImage have an object to refer to
  // in any case. Whether crawls may run is told by setUpAuth, not by this.
  const CrawlerAuth auth = setUpAuth.value_or(CrawlerAuth());
  const SQLThumbnailRepository repository{services.Thumbnails, services.Search};
  const DsUidsLookup dsUidsLookup{services.Search};
  SimpleCrawler crawler{{.Cfg = services.Cfg,
                         .Rendering = services.Rendering,
                         .Live = services.Live,
                         .Thumbnails = repository,
                         .DsUids = dsUidsLookup,
                         .Auth = auth,
                         .Clock = services.Clock}};
  // Declared last and therefore destroyed first, while the crawler and the other members that its
  // tasks use still exist. A failed task doesn't cancel the others.
  tasks::Group onDemandCrawls{{}, tasks::Group::OnFailure::KeepGoing};
};

std::optional<CrawlerAuth> ThumbService::SetUpAuth() const {
  const Instant start = services.Clock.Monotonic();
  const OSSCrawlerAuthSetupService setup({.ServiceAccounts = services.ServiceAccounts,
                                          .ServiceAccountsStore = services.ServiceAccountsStore,
                                          .Orgs = services.Orgs});
  // The context is a fresh one, since this runs in the constructor, before Run has received the
  // server's.
  Result<CrawlerAuth> made = setup.Setup({});
  const Duration taken = services.Clock.Since(start);
  // A failure is logged and not passed on, so the service comes up without crawls instead of not
  // at all.
  if (!made) {
    logger.Error("Crawler auth setup failed", "err", made.Err(), "crawlerAuthSetupTime", taken);
    return std::nullopt;
  }
  logger.Info("Crawler auth setup complete", "crawlerAuthSetupTime", taken);
  return *std::move(made);
}

Result<> ThumbService::Run(const Context& ctx) {
  // Returning here also skips the cancelling below, which loses nothing: without the accounts
  // RunOnDemandCrawl returns before it does any work.
  if (!setUpAuth) {
    return {};
  }
  tasks::Group crawls(ctx, tasks::Group::OnFailure::KeepGoing);
  tasks::Ticker ticker(services.Clock, 5min);
  while (ticker.Wait(ctx)) {
    // Each tick gets a task of its own, so that a crawl longer than five minutes doesn't hold up
    // the ticker. If one is still under way in this process, SimpleCrawler::Run returns at once.
    crawls.Start([this](const Context& crawlCtx) -> Result<> {
      RunScheduledCrawl(crawlCtx);
      return {};
    });
  }
  logger.Debug("Lumeris is shutting down - stopping dashboard crawler");
  onDemandCrawls.Cancel();  // From now on every render would fail.
  return {};
}

void ThumbService::RunScheduledCrawl(const Context& ctx) {
  const setting::DashboardPreviewsSettings& settings = services.Cfg.DashboardPreviews;
  // One limit for the lock and both themes together: what the dark crawl uses up is missing for
  // the light one.
  const CancelScope limited = ctx.WithTimeout(settings.MaxCrawlDuration);
  const auto crawl = [&](const Context& lockedCtx) {
    for (const models::Theme& theme : {models::ThemeDark, models::ThemeLight}) {
      // A failure is logged here and the loop goes on, so a failed dark crawl doesn't keep the
      // light one from being tried.
      if (const Result<> outcome = crawler.Run(lockedCtx, CrawlerModeThumbs, theme, models::ThumbnailKindThumb);
          !outcome) {
        logger.Error("Scheduled crawl error", "theme", theme, "kind", models::ThumbnailKindThumb, "err", outcome.Err());
      }
    }
  };
  // The ticker's five minutes only set how often the lock is asked for. The interval that goes
  // with the lock comes from the settings.
  if (const Result<> locked =
          services.ServerLock.LockAndExecute(limited, CrawlLockActionName, settings.SchedulerInterval, crawl);
      !locked) {
    logger.Error("Scheduled crawl lock error", "err", locked.Err());
  }
}

void ThumbService::RunOnDemandCrawl(const Context& ctx, const CrawlCmd& command, const rendering::RenderUser& caller) {
  // StartCrawler answers before this is reached, so the caller isn't told that nothing will run.
  if (!setUpAuth) {
    return;
  }
  const CancelScope limited = ctx.WithTimeout(services.Cfg.DashboardPreviews.MaxCrawlDuration);
  const auto crawl = [&](const Context& lockedCtx) {
    if (const Result<> outcome = crawler.Run(lockedCtx, command.Mode, command.Theme, models::ThumbnailKindThumb);
        !outcome) {
      // The caller serves this log entry alone. The crawl itself renders as the crawler's
      // accounts.
      logger.Error("On demand crawl error", "mode", command.Mode, "theme", command.Theme, "kind",
                   models::ThumbnailKindThumb, "userId", caller.UserID, "orgId", caller.OrgID, "orgRole",
                   caller.OrgRole, "err", outcome.Err());
    }
  };
  // One minute in place of the scheduler's interval, because somebody has asked for this crawl.
  if (const Result<> locked = services.ServerLock.LockAndExecute(limited, CrawlLockActionName, 1min, crawl); !locked) {
    logger.Error("On demand crawl lock error", "err", locked.Err());
  }
}

std::map<std::string, json::Value> ThumbService::GetUsageStats(const Context& ctx) {
  const DashboardPreviewsSetupConfig setup = GetDashboardPreviewsSetupSettings(ctx);
  std::map<std::string, json::Value> figures;
  // A figure is either 1 or left out altogether; there is never a 0.
  if (setup.SystemRequirements.Met) {
    figures["stats.dashboard_previews.system_req_met.count"] = 1;
  }
  if (setup.ThumbnailsExist) {
    figures["stats.dashboard_previews.thumbnails_exist.count"] = 1;
  }
  return figures;
}

DashboardPreviewsSetupConfig ThumbService::GetDashboardPreviewsSetupSettings(const Context& ctx) {
  return {.SystemRequirements = GetSystemRequirements(ctx), .ThumbnailsExist = repository.DoThumbnailsExist(ctx)};
}

DashboardPreviewsSystemRequirements ThumbService::GetSystemRequirements(const Context& ctx) const {
  const Result<rendering::CapabilitySupportRequestResult> scaling =
      services.Rendering.HasCapability(ctx, rendering::ScalingDownImages);
  // A renderer that can't be asked gives the default requirements, without a version to recommend,
  // as none is known.
  if (!scaling) {
    logger.Error("Error when verifying dashboard previews system requirements thumbnail", "err", scaling.Err());
    return {};
  }
  if (scaling->IsSupported) {
    return {.Met = true};
  }
  // The version constraint is passed on only when the renderer lacks the capability, so that the
  // set-up page can say what is needed.
  return {.RequiredImageRendererPluginVersion = scaling->SemverConstraint};
}

response::OrAnswer<DashboardThumbnailMeta> ThumbService::ParseImageReq(ReqContext& c) const {
  const models::ThumbnailKind kind(request::Param(c, ":kind"));
  // The cheap checks of the parameters come first, so a malformed request is refused without a
  // look at the database. A refusal reaches the client as it stands, through the TRY in the
  // handlers.
  if (!kind.IsKnownThumbnailKind()) {
    return Refusal(http::StatusBadRequest, "invalid size");
  }
  const models::Theme theme(request::Param(c, ":theme"));
  if (theme != models::ThemeDark && theme != models::ThemeLight) {
    return Refusal(http::StatusBadRequest, "invalid theme");
  }
  const std::string& uid = request::Param(c, ":uid");
  if (uid.empty()) {
    return Refusal(http::StatusBadRequest, "missing UID");
  }
  if (const int status = StatusFor(c, uid); status != http::StatusOK) {
    // The text repeats the status: a dashboard that can't be found gives 404 and "code: 404".
    return Refusal(status, text::Format("code: %d", status));
  }
  // The organisation is the caller's current one and never comes from the path, so the handlers
  // can't reach previews of another.
  return DashboardThumbnailMeta{.DashboardUID = uid, .OrgId = c.OrgID, .Kind = kind, .Theme = theme};
}

/// 200 when the caller may view the dashboard.
int ThumbService::StatusFor(const ReqContext& c, std::string_view uid) const {
  // Any failure of the lookup counts as not found. The dashboard's data is left out, since just
  // its id is needed.
  const models::Dashboard dashboard = TRY_OR(
      services.Dashboards.GetDashboard(c.Ctx(), {.Uid = std::string(uid), .OrgId = c.OrgID, .WithoutData = true}),
      http::StatusNotFound);
  // If the permission can't be determined, the answer is the same as for a missing one.
  const bool canView =
      TRY_OR(services.Guardians.New(c.Ctx(), dashboard.Id, c.OrgID, c)->CanView(), http::StatusForbidden);
  return canView ? http::StatusOK : http::StatusForbidden;
}

/// An image shows what its data sources hold, so it is only for those who may query them all.
response::OrAnswer<> ThumbService::CheckAccessToPreview(const ReqContext& c, const DashboardThumbnailMeta& meta,
                                                        const DashboardThumbnail& preview) const {
  // Without the search the data sources of a dashboard can't be kept up to date, so no preview is
  // shown at all.
  if (services.Search.IsDisabled()) {
    return UnknownError(http::StatusNotFound, meta);
  }
  // This is about missing text, not an empty list. A dashboard without data sources to check is
  // stored as "[]", which gets past this line.
  if (preview.DsUIDs.empty()) {
    logger.Debug("dashboard preview is stale; no datasource uids", "dashboardUid", meta.DashboardUID);
    return UnknownError(http::StatusNotFound, meta);
  }
  const auto uids = TRY_OR(json::Unmarshal<std::vector<std::string>>(preview.DsUIDs),
                           Logged(UnknownError(http::StatusNotFound, meta), "Error when retrieving datasource uids",
                                  "dashboardUid", meta.DashboardUID, "err", error));
  const Result<std::vector<std::string>> accessible =
      services.DataSourceFilter.FilterDatasourceUidsBasedOnQueryPermissions(c.Ctx(), c, uids);
  // This installation has no permissions on single data sources, so the right to view the
  // dashboard, checked in ParseImageReq, is enough.
  if (accessible.Is(datasources::permissions::FilterNotImplementedError)) {
    return {};
  }
  if (!accessible) {
    return Logged(UnknownError(http::StatusInternalServerError, meta), "Error when filtering datasource uids",
                  "dashboardUid", meta.DashboardUID, "err", accessible.Err());
  }
  // The filter returns the ids that the caller may query, so a shorter list means that at least
  // one is denied. With three data sources of which two are accessible, 2 != 3 and the preview is
  // withheld. The answer is 404 and not 403, the same as for a stale preview.
  if (accessible->size() != uids.size()) {
    logger.Info("Denied access to dashboard preview", "dashboardUid", meta.DashboardUID, "err", nullptr,
                "dashboardDatasources", uids, "accessibleDatasources", *accessible);
    return UnknownError(http::StatusNotFound, meta);
  }
  return {};
}

Response ThumbService::GetImage(ReqContext& c) {
  const DashboardThumbnailMeta meta = TRY(ParseImageReq(c));
  const Result<DashboardThumbnail> preview = services.Thumbnails.GetThumbnail(c.Ctx(), meta);
  // A preview that isn't there yet is an ordinary case, so it gets an empty 404 and no entry in
  // the log.
  if (preview.Is(dashboards::ErrThumbnailNotFound)) {
    return response::Respond(http::StatusNotFound, "");
  }
  if (!preview) {
    return Logged(UnknownError(http::StatusInternalServerError, meta), "Error when retrieving thumbnail",
                  "dashboardUid", meta.DashboardUID, "err", preview.Err());
  }
  // Has to come before the comparison of versions. Otherwise a caller who has lost access would
  // still get a 304 for the preview.
  TRY(CheckAccessToPreview(c, meta, *preview));
  // The time of the last update in Unix seconds serves as the version. The header must match this
  // text exactly for a 304.
  const std::string version = std::to_string(preview->Updated.Unix());
  if (c.Req().Header.Get("If-None-Match") == version) {
    return response::Respond(http::StatusNotModified, "").SetHeader("ETag", version);
  }
  return response::Respond(http::StatusOK, preview->Image)
      .SetHeader("ETag", version)
      .SetHeader("Content-Type", preview->MimeType);
}

Response ThumbService::SetImage(ReqContext& c) {
  const DashboardThumbnailMeta meta = TRY(ParseImageReq(c));
  http::Request& request = c.Req();
  TRY_OR(http::ParseMultipartForm(request), Refusal(http::StatusBadRequest, "invalid upload size"));
  const http::FormFile* file = request.Form->File("file");
  if (file == nullptr) {
    return Printed(Refusal(http::StatusBadRequest, "missing multi-part form field named 'file'"),
                   "error http: no such file");
  }
  logger.Info("Uploaded File: %+v\n", "name", file->FileName);
  logger.Info("File Size: %+v\n", "size", file->Size);
  logger.Info("MIME Header: %+v\n", "header", text::Join(file->Header, " ", [](const http::Header::Field& field) {
                return text::Concat(field.Name, ":", field.Value);
              }));

  // Reading stops at the body limit of the request, whatever size the form states for the file.
  const std::string image = TRY_OR(io::ReadAll(*file->Open(), web::BodyLimit(request)),
                                   Printed(Refusal(http::StatusBadRequest, "error reading file"), error.Text()));
  // An organisation may be younger than the crawler's accounts, or their set-up may have failed.
  const std::string& account = auth.AccountOf(meta.OrgId).Login;
  const DatasourceUIDs uids =
      TRY_OR(dsUidsLookup.GetDatasourceUidsForDashboard(c.Ctx(), account.empty() ? c.Login : account, meta.DashboardUID,
                                                        meta.OrgId),
             Logged(Refusal(http::StatusInternalServerError, "internal server error"),
                    "error looking up datasource ids", "err", error, "dashboardUid", meta.DashboardUID));
  // The special version marks the preview as uploaded by hand instead of rendered from some
  // version of the dashboard. The type follows from the name of the uploaded file, not from its
  // content.
  TRY_OR(repository.SaveFromBytes(c.Ctx(), image, MimeTypeOf(file->FileName), meta, dashboardthumbs::ManuallyUploaded,
                                  uids),
         Printed(Refusal(http::StatusBadRequest, "error saving thumbnail file"), text::Concat("error ", error.Text())));
  // The number is the size of the stored image in bytes.
  return response::JSON(http::StatusOK, json::Value::Object({{"OK", static_cast<int64_t>(image.size())}}));
}

Response ThumbService::UpdateThumbnailState(ReqContext& c) {
  const DashboardThumbnailMeta meta = TRY(ParseImageReq(c));
  UpdateThumbnailStateRequest update;
  // Malformed input gets a 500 here too, like a failure of the store below. The log entries tell
  // the two apart.
  TRY_OR(web::Bind(c.Req(), update),
         Logged(UnknownError(http::StatusInternalServerError, meta), "Error parsing update thumbnail state request",
                "dashboardUid", meta.DashboardUID, "err", error));
  TRY_OR(services.Thumbnails.UpdateThumbnailState(c.Ctx(), update.State, meta),
         Logged(UnknownError(http::StatusInternalServerError, meta), "Error when trying to update thumbnail state",
                "dashboardUid", meta.DashboardUID, "err", error, "newState", update.State));
  logger.Info("Updated dashboard thumbnail state", "dashboardUid", meta.DashboardUID, "theme", meta.Theme, "newState",
              update.State);
  return response::JSON(http::StatusOK, json::Value::Object({{"success", "true"}}));
}

Response ThumbService::StartCrawler(ReqContext& c) {
  const std::string body =
      TRY_OR(web::ReadBody(c.Req()), response::Error(http::StatusInternalServerError, "error reading bytes", error));
  // Mode and theme come from the body as they are; a mode that is left out gets its default below.
  auto command = TRY_OR(json::Unmarshal<CrawlCmd>(body),
                        response::Error(http::StatusInternalServerError, "error parsing bytes", error));
  if (command.Mode.Empty()) {
    command.Mode = CrawlerModeThumbs;
  }
  // The request is over long before the crawl, so the task holds copies of the command and of the
  // caller's ids, and no reference to c. It runs on the group's context, which Run cancels at
  // shutdown.
  onDemandCrawls.Start(
      [this, command,
       caller = rendering::RenderUser{.OrgID = c.OrgID, .UserID = c.UserID, .OrgRole = c.OrgRole.String()}](
          const Context& ctx) -> Result<> {
        RunOnDemandCrawl(ctx, command, caller);
        return {};
      });
  // The task has perhaps not begun by now, so this may still be the status from before it. Later
  // changes are found through CrawlerStatus or the live channel.
  return response::JSON(http::StatusOK, crawler.Status());
}

}  // namespace

// The flag is looked at once, here, so switching previews on or off takes a new service.
// Constructing a ThumbService already creates the accounts in the database, which can take a while
// with many organisations.
std::unique_ptr<Service> ProvideService(const Dependencies& services) {
  if (!services.Features.IsEnabled(featuremgmt::FlagDashboardPreviews)) {
    return std::make_unique<DummyService>();
  }
  return std::make_unique<ThumbService>(services);
}

// The service is handed to the routes by pointer and must live as long as they are served.
// DummyService gets the same routes, so clients receive its refusals instead of an unknown path.
void RegisterRoutes(routing::RouteRegister& routes, const featuremgmt::FeatureToggles& features, Service& service) {
  using middleware::RequireServerAdmin;
  using routing::Wrap;
  constexpr std::string_view Image = "/api/dashboards/uid/:uid/img/:kind/:theme";
  // Being signed in is enough at this point, because GetImage itself checks the dashboard and its
  // data sources.
  routes.Get(Image, middleware::RequireSignedIn, Wrap(&service, &Service::GetImage));
  // What changes previews or controls the crawler needs a second flag as well as a server admin.
  // Without the flag these routes don't exist, while scheduled crawls go on regardless.
  if (features.IsEnabled(featuremgmt::FlagDashboardPreviewsAdmin)) {
    routes.Post(Image, RequireServerAdmin, Wrap(&service, &Service::SetImage));
    routes.Put(Image, RequireServerAdmin, Wrap(&service, &Service::UpdateThumbnailState));
    routes.Post("/api/admin/crawler/start", RequireServerAdmin, Wrap(&service, &Service::StartCrawler));
    routes.Post("/api/admin/crawler/stop", RequireServerAdmin, Wrap(&service, &Service::StopCrawler));
    routes.Get("/api/admin/crawler/status", RequireServerAdmin, Wrap(&service, &Service::CrawlerStatus));
  }
}

}  // namespace lumeris::thumbs
