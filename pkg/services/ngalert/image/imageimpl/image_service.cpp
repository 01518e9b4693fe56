/*
 * Takes pictures of the panels behind alert rules, saves them and shares each one for a minute. A
 * request is turned into screenshot options and a key, looked up in the cache, and on a miss
 * joined with other requests for the same key, so that one of them takes, uploads and saves the
 * picture. The factory at the end picks this service or one that takes no pictures, depending on
 * the settings. Failed uploads cost only the URL, while failures to take or save a picture reach
 * the caller.
 */
#include "pkg/services/ngalert/image/imageimpl/image_service.h"

#include "base/localcache/cache.h"
#include "base/prom/registry.h"
#include "base/tasks/once.h"
#include "base/text/strings.h"
#include "pkg/components/imguploader/imguploader.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/screenshot/rate_limiter.h"
#include "pkg/setting/cfg.h"

namespace lumeris::image {
namespace {

using ngalert::models::AlertRule;
using ngalert::models::Image;
using screenshot::Screenshot;
using screenshot::ScreenshotOptions;

constexpr Duration CacheExpiry = 1min;
// Used twice: as the limit of the screenshot itself, and as the deadline for the whole of a cache
// miss, including the wait for a turn, the upload and the saving.
constexpr Duration ScreenshotTimeout = 10s;

const log::Logger& Logger() {
  static const log::Logger logger = log::New("ngalert.image");
  return logger;
}

// The dashboard is checked before the panel, so a rule that has neither fails with
// ErrRuleWithoutDashboard. Size and theme keep the defaults of ScreenshotOptions.
Result<ScreenshotOptions> OptionsFor(const Context& ctx, const AlertRule& rule) {
  if (rule.GetDashboardUID().empty()) {
    Logger().FromContext(ctx).Debug("Cannot take screenshot for alert rule as it is not associated with a dashboard");
    return ErrRuleWithoutDashboard;
  }
  if (rule.GetPanelID() <= 0) {
    Logger().FromContext(ctx).Debug("Cannot take screenshot for alert rule as it is not associated with a panel");
    return ErrRuleWithoutPanel;
  }
  return ScreenshotOptions{.OrgID = rule.OrgID,
                           .DashboardUID = rule.GetDashboardUID(),
                           .PanelID = rule.GetPanelID(),
                           .Timeout = ScreenshotTimeout};
}

/// Equal for equal pictures only.
std::string KeyOf(const ScreenshotOptions& options) {
  // The separators keep neighbouring numbers apart: organization 1 with panel 12 begins "1/12/",
  // organization 11 with panel 2 begins "11/2/". An option that changes the picture must be added
  // here, or different pictures would share a cache entry. The timeout does not change it and is
  // left out.
  return text::Format("%d/%d/%dx%d/%s/%s", options.OrgID, options.PanelID, options.Width, options.Height, options.Theme,
                      options.DashboardUID);
}

class NoImages final : public ImageService {
 public:
  Result<Image> NewImage(const Context& ctx, const AlertRule& rule) override {
    // A rule without dashboard or panel gets the same error as from the service that takes
    // pictures; only the others learn that none are available.
    TRY(OptionsFor(ctx, rule));
    return screenshot::ErrScreenshotsUnavailable;
  }
};

class ScreenshotImageService final : public ImageService {
 public:
  ScreenshotImageService(const ImageDependencies& dependencies, size_t maxConcurrent,
                         std::unique_ptr<imguploader::ImageUploader> uploader)
      : store(dependencies.Store),
        screenshots(dependencies.Screenshots),
        uploader(std::move(uploader)),
        cache(dependencies.Clock, CacheExpiry, CacheExpiry),
        limiter(maxConcurrent),
        cacheHits(AddCounter(dependencies.Metrics, "image_cache_hits_total")),
        cacheMisses(AddCounter(dependencies.Metrics, "image_cache_misses_total")) {
    // The upload counters exist only along with an uploader. Upload uses the pointers unchecked
    // and so may be called only if there is one.
    if (this->uploader) {
      uploadFailures = &AddCounter(dependencies.Metrics, "image_upload_failures_total");
      uploadSuccesses = &AddCounter(dependencies.Metrics, "image_upload_successes_total");
    }
  }

  Result<Image> NewImage(const Context& ctx, const AlertRule& rule) override {
    const ScreenshotOptions options = TRY(OptionsFor(ctx, rule));
    const std::string key = KeyOf(options);
    const log::Logger logger =
        Logger().FromContext(ctx).New("dashboard", options.DashboardUID, "panel", options.PanelID);
    if (std::optional<Image> cached = cache.Get<Image>(key)) {
      cacheHits.Inc();
      logger.Debug("Found cached image", "token", cached->Token);
      return *std::move(cached);
    }
    // Requests that join a running flight count as misses too, so this counter can exceed the
    // number of pictures taken.
    cacheMisses.Inc();
    logger.Debug("Requesting screenshot");
    const CancelScope limited = ctx.WithTimeout(ScreenshotTimeout);
    return flights.Do(limited, key, [&]() -> Result<Image> {
      // A request may miss the cache above and get here after the flight it could have joined has
      // ended. Without this second look it would take the same picture again.
      if (std::optional<Image> justTaken = cache.Get<Image>(key)) {
        return *std::move(justTaken);
      }
      Image image = TRY(TakeAndSave(limited, options, logger));
      // Stored before the flight ends, so that there is no gap between flight and cache. Failures
      // return before this line and are not cached; the next request tries anew.
      cache.Set(key, image, localcache::DefaultExpiration);
      return image;
    });
  }

 private:
  static prom::Counter& AddCounter(prom::Registry& metrics, std::string name) {
    return metrics.Add<prom::Counter>({.Namespace = "zephrin", .Subsystem = "alerting", .Name = std::move(name)});
  }

  // Only the taking of the picture counts against the limiter. Uploading and saving happen after
  // the turn is given back, so a slow upload does not keep other pictures waiting.
  Result<Image> TakeAndSave(const Context& ctx, const ScreenshotOptions& options, const log::Logger& logger) {
    const Result<Screenshot> taken =
        limiter.Do(ctx, [&](const Context& inTurn) { return screenshots.Take(inTurn, options); });
    if (taken.Is(dashboards::ErrDashboardNotFound)) {
      return ErrRuleWithoutDashboard;
    }
    Image image;
    image.Path = TRY(taken).Path;
    logger.Debug("Took screenshot", "path", image.Path);
    // Uploading comes before saving so that the stored image includes its URL.
    if (uploader) {
      Upload(ctx, image, logger);
    }
    // The returned image replaces the local one because saving gives it the token that callers and
    // the cache need.
    image = TRY_OR(store.SaveImage(ctx, std::move(image)), errors::Format("failed to save image: %w", error));
    logger.Debug("Saved image", "token", image.Token);
    return image;
  }

  // Sets the URL on success. A failure is counted and logged but not returned, and the image goes
  // on with an empty URL.
  void Upload(const Context& ctx, Image& image, const log::Logger& logger) {
    Result<std::string> url = uploader->Upload(ctx, image.Path);
    if (!url) {
      uploadFailures->Inc();
      logger.Warn("Failed to upload image", "error", errors::Format("failed to upload screenshot: %w", url.Err()));
      return;
    }
    uploadSuccesses->Inc();
    image.URL = std::move(url).Take();
    // What follows the path may be a signature that lets everybody in.
    logger.Debug("Uploaded image", "url", text::Cut(image.URL, "?").Before);
  }

  ngalert::store::ImageAdminStore& store;
  screenshot::ScreenshotService& screenshots;
  const std::unique_ptr<imguploader::ImageUploader> uploader;
  localcache::CacheService cache;
  tasks::SingleFlight<Image> flights;
  screenshot::TokenRateLimiter limiter;
  prom::Counter& cacheHits;
  prom::Counter& cacheMisses;
  prom::Counter* uploadFailures = nullptr;
  prom::Counter* uploadSuccesses = nullptr;
};

}  // namespace

// With capturing off, the other settings are not looked at, so a bad limit or upload storage does
// not fail the start.
Result<std::unique_ptr<ImageService>> NewScreenshotImageServiceFromCfg(const ImageDependencies& dependencies) {
  const setting::UnifiedAlertingScreenshotSettings& settings = dependencies.Cfg.UnifiedAlerting.Screenshots;
  if (!settings.Capture) {
    return std::make_unique<NoImages>();
  }
  // Must come before the cast to size_t below, which would turn -1 into the largest possible
  // limit.
  if (settings.MaxConcurrentScreenshots < 0) {
    return errors::Format("[unified_alerting.screenshots] max_concurrent_screenshots must not be negative: %d",
                          settings.MaxConcurrentScreenshots);
  }
  std::unique_ptr<imguploader::ImageUploader> uploader;
  if (settings.UploadExternalImageStorage) {
    uploader = TRY_OR(imguploader::NewImageUploader(dependencies.Cfg, dependencies.Clock),
                      errors::Format("failed to initialize uploading screenshot service: %w", error));
  }
  return std::make_unique<ScreenshotImageService>(dependencies, static_cast<size_t>(settings.MaxConcurrentScreenshots),
                                                  std::move(uploader));
}

}  // namespace lumeris::image
