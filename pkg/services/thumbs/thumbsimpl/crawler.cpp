#include "pkg/services/thumbs/thumbsimpl/crawler.h"

#include <algorithm>
#include <deque>

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "pkg/models/dashboard_urls.h"
#include "pkg/services/live/publisher.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"

namespace lumeris::thumbs {
namespace {

using dashboardthumbs::DashboardWithStaleThumbnail;

constexpr std::string_view Initializing = "initializing";
constexpr std::string_view Running = "running";
constexpr std::string_view Stopping = "stopping";
constexpr std::string_view Stopped = "stopped";

constexpr std::string_view StatusChannel = "zephrin/broadcast/crawler";

/// Nobody's: the crawler works for all organisations.
constexpr int64_t StatusOrgID = 0;

}  // namespace

DESCRIBE_AS(CrawlerMode, std::string);

DESCRIBE(CrawlStatus, FIELD(State, .json = "state"), FIELD(Started, .json = "started"),
         FIELD(Finished, .json = "finished"), FIELD(Complete, .json = "complete"), FIELD(Errors, .json = "errors"),
         FIELD(Queue, .json = "queue"), FIELD(Last, .json = "last"));

struct SimpleCrawler::Crawl {
  CrawlerMode Mode;
  models::Theme Theme;
  models::ThumbnailKind Kind;
  std::deque<DashboardWithStaleThumbnail> Queue;
  std::map<int64_t, std::unique_ptr<rendering::Session>> SessionByOrgID;
};

struct SimpleCrawler::Item {
  DashboardWithStaleThumbnail Dashboard;
  rendering::AuthOpts User;
  rendering::Session& Session;
  std::string URL;
  Instant Start;
};

SimpleCrawler::SimpleCrawler(const Services& services) : services(services) {
  status.State = Initializing;
  BroadcastStatus();
}

Result<> SimpleCrawler::Run(const Context& ctx, const CrawlerMode& mode, const models::Theme& theme,
                            const models::ThumbnailKind& kind) {
  TRY(CheckRenderer(ctx));
  const Instant start = services.Clock.Monotonic();
  Crawl crawl{.Mode = mode, .Theme = theme, .Kind = kind};
  if (!TRY(Begin(ctx, crawl))) {
    return {};
  }
  const auto dashboards = crawl.Queue.size();
  const uint32_t threadCount = services.Cfg.DashboardPreviews.CrawlThreadCount;
  logger.Info("Starting dashboard crawler", "threadCount", threadCount, "dashboardsToCrawl", dashboards, "mode", mode,
              "theme", theme, "kind", kind, "crawlerSetupTime", services.Clock.Since(start));
  {
    tasks::Group walkers(ctx, tasks::Group::OnFailure::KeepGoing);
    for (uint32_t id = 0; id < threadCount; ++id) {
      walkers.Start([this, &crawl, id](const Context& walkerCtx) -> Result<> {
        Walk(walkerCtx, crawl, id);
        return {};
      });
    }
    walkers.Wait().Ignore();
  }
  CrawlStatus last;
  {
    const std::scoped_lock lock(statusMutex);
    status.State = Stopped;
    status.Finished = services.Clock.Now();
    last = status;
  }
  logger.Info("Crawl finished", "completedCount", last.Complete, "errorCount", last.Errors, "threadCount", threadCount,
              "dashboardsToCrawl", dashboards, "mode", mode, "theme", theme, "kind", kind, "crawlerRunTime",
              services.Clock.Since(start));
  BroadcastStatus();
  return {};
}

Result<> SimpleCrawler::CheckRenderer(const Context& ctx) const {
  const rendering::CapabilitySupportRequestResult scaling =
      TRY(services.Rendering.HasCapability(ctx, rendering::ScalingDownImages));
  if (!scaling.IsSupported) {
    return errors::Format(
        "cant run dashboard crawler - rendering service needs to be updated. current version: %s, requiredVersion: %s",
        services.Rendering.Version(), scaling.SemverConstraint);
  }
  return {};
}

/// Fills the queue, and returns whether there is anything to do.
Result<bool> SimpleCrawler::Begin(const Context& ctx, Crawl& crawl) {
  const auto lock = TRY(queueMutex.Lock(ctx));
  // The dashboards at hand of a crawl that is stopping would still count as this one's.
  if (IsIn(Running) || IsIn(Stopping)) {
    logger.Info("Already running");
    return false;
  }
  Result<std::vector<DashboardWithStaleThumbnail>> stale =
      services.Thumbnails.FindDashboardsWithStaleThumbnails(ctx, crawl.Theme, crawl.Kind);
  if (!stale) {
    logger.Error("Error when fetching dashboards with stale thumbnails", "err", stale.Err());
    return stale.Err();
  }
  if (stale->empty()) {
    return false;
  }
  std::ranges::stable_sort(*stale, std::greater(), &DashboardWithStaleThumbnail::OrgId);
  crawl.Queue.assign(stale->begin(), stale->end());
  queueLength = static_cast<int64_t>(crawl.Queue.size());
  {
    const std::scoped_lock statusLock(statusMutex);
    status = {.State = std::string(Running), .Started = services.Clock.Now()};
  }
  BroadcastStatus();
  return true;
}

Result<std::optional<SimpleCrawler::Item>> SimpleCrawler::Next(const Context& ctx, Crawl& crawl) {
  TRY(ctx.Check());
  const auto lock = TRY(queueMutex.Lock(ctx));
  if (crawl.Queue.empty()) {
    return std::optional<Item>();
  }
  DashboardWithStaleThumbnail dashboard = std::move(crawl.Queue.front());
  crawl.Queue.pop_front();
  --queueLength;
  const rendering::AuthOpts user{.OrgID = dashboard.OrgId,
                                 .UserID = services.Auth.AccountOf(dashboard.OrgId).UserID,
                                 .OrgRole = std::string(CrawlerAuth::OrgRole)};
  auto session = crawl.SessionByOrgID.find(dashboard.OrgId);
  if (session == crawl.SessionByOrgID.end()) {
    session = crawl.SessionByOrgID
                  .emplace(dashboard.OrgId, TRY(services.Rendering.CreateRenderingSession(
                                                ctx, user, {.Expiry = 5min, .RefreshExpiryOnEachRequest = true})))
                  .first;
  }
  std::string url = models::GetKioskModeDashboardUrl(dashboard.Uid, dashboard.Slug, crawl.Theme);
  return std::optional<Item>({.Dashboard = std::move(dashboard),
                              .User = user,
                              .Session = *session->second,
                              .URL = std::move(url),
                              .Start = services.Clock.Monotonic()});
}

void SimpleCrawler::Walk(const Context& ctx, Crawl& crawl, int64_t walkerID) {
  const Instant start = services.Clock.Monotonic();
  while (IsIn(Running)) {
    const Result<std::optional<Item>> item = Next(ctx, crawl);
    if (!item) {
      logger.Error("Render item retrieval error", "walkerId", walkerID, "error", item.Err());
      break;
    }
    if (!*item) {
      break;
    }
    const log::Logger itemLogger =
        logger.New("walkerId", walkerID, "dashboardUID", (*item)->Dashboard.Uid, "url", (*item)->URL);
    itemLogger.Info("Getting dashboard thumbnail");
    const DashboardWithStaleThumbnail& dashboard = (*item)->Dashboard;
    const Result<DatasourceUIDs> uids = services.DsUids.GetDatasourceUidsForDashboard(
        ctx, services.Auth.AccountOf(dashboard.OrgId).Login, dashboard.Uid, dashboard.OrgId);
    if (!uids) {
      itemLogger.Warn("Error getting datasource uids", "err", uids.Err());
      Count(false);
      continue;
    }
    Count(Render(ctx, crawl, **item, *uids, itemLogger));
    BroadcastStatus();
  }
  logger.Info("Walker finished", "walkerId", walkerID, "walkerTime", services.Clock.Since(start));
}

/// Whether the dashboard has its preview now.
bool SimpleCrawler::Render(const Context& ctx, const Crawl& crawl, const Item& item, const DatasourceUIDs& uids,
                           const log::Logger& itemLogger) const {
  const setting::Cfg& cfg = services.Cfg;
  const Result<rendering::RenderResult> image = services.Rendering.Render(
      ctx,
      {.Timeout = cfg.DashboardPreviews.RenderingTimeout,
       .RequestTimeoutMultiplier = Duration(3),
       .OrgID = item.User.OrgID,
       .UserID = item.User.UserID,
       .OrgRole = item.User.OrgRole,
       .Width = 320,
       .Height = 240,
       .Path = item.URL.substr(setting::Process().AppSubUrl.size() + 1),
       .ConcurrentLimit = cfg.RendererConcurrentRequestLimit + cfg.DashboardPreviews.CrawlThreadCount,
       .DeviceScaleFactor = -5,
       .Theme = crawl.Theme.String()},
      item.Session);
  if (!image) {
    itemLogger.Warn("Error getting image", "err", image.Err());
    return false;
  }
  const std::string& path = image->FilePath;
  if (path.empty()) {
    itemLogger.Warn("Error getting image... no response");
    return false;
  }
  if (path.contains("public/img")) {
    itemLogger.Warn("Error getting image... internal result", "img", path);
    return false;
  }

  const DashboardWithStaleThumbnail& dashboard = item.Dashboard;
  const Result<int64_t> saved = services.Thumbnails.SaveFromFile(
      ctx, path, {.DashboardUID = dashboard.Uid, .OrgId = dashboard.OrgId, .Kind = crawl.Kind, .Theme = crawl.Theme},
      dashboard.Version, uids);
  const Duration itemTime = services.Clock.Since(item.Start);
  if (saved) {
    itemLogger.Info("Saved thumbnail", "thumbnailId", *saved, "itemTime", itemTime);
  } else {
    itemLogger.Warn("Error saving image image", "err", saved.Err(), "itemTime", itemTime);
  }
  if (const Result<> removed = os::Remove(path); !removed) {
    itemLogger.Error("Failed to remove thumbnail temp file", "err", removed.Err());
  }
  return saved.Ok();
}

void SimpleCrawler::Count(bool isComplete) {
  const std::scoped_lock lock(statusMutex);
  ++(isComplete ? status.Complete : status.Errors);
  status.Last = services.Clock.Now();
}

bool SimpleCrawler::IsIn(std::string_view state) const {
  const std::scoped_lock lock(statusMutex);
  return status.State == state;
}

CrawlStatus SimpleCrawler::Stop() {
  {
    const std::scoped_lock lock(statusMutex);
    if (status.State == Running) {
      status.State = Stopping;
    }
  }
  return Status();
}

CrawlStatus SimpleCrawler::Status() const {
  const std::scoped_lock lock(statusMutex);
  CrawlStatus current = status;
  current.Queue = queueLength;
  return current;
}

void SimpleCrawler::BroadcastStatus() const {
  const Result<std::string> message = json::Marshal(Status());
  if (!message) {
    logger.Warn("Error making message", "err", message.Err());
    return;
  }
  if (const Result<> sent = services.Live.Publish(StatusOrgID, StatusChannel, *message); !sent) {
    logger.Warn("Error Publish message", "err", sent.Err());
  }
}

}  // namespace lumeris::thumbs
