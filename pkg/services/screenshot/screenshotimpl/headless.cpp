#include "pkg/services/screenshot/screenshotimpl/headless.h"

#include "base/prom/registry.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/url/values.h"
#include "pkg/models/dashboard.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/rendering/renderer.h"

namespace lumeris::screenshot {
namespace {

prom::Options Named(std::string name) {
  return {.Namespace = "zephrin", .Subsystem = "screenshot", .Name = std::move(name)};
}

prom::Options Durations() {
  prom::Options options = Named("duration_seconds");
  options.Buckets = {0.1, 0.25, 0.5, 1, 2, 5, 10, 15};
  return options;
}

std::string_view ReasonOf(const Error& error) {
  return error.Is(dashboards::ErrDashboardNotFound) ? "dashboard_not_found"
         : error.Is(ErrCanceled)                    ? "context_canceled"
                                                    : "error";
}

std::string PanelPath(const models::Dashboard& dashboard, int64_t panelID) {
  const url::Values query = {{"orgId", std::to_string(dashboard.OrgId)}, {"panelId", std::to_string(panelID)}};
  return text::Concat("d-solo/", dashboard.Uid, "/", dashboard.Slug, "?", query.Encode());
}

}  // namespace

HeadlessScreenshotService::HeadlessScreenshotService(const Dependencies& dependencies)
    : services(dependencies),
      duration(dependencies.Metrics.Add<prom::Histogram>(Durations())),
      failures(dependencies.Metrics.AddVec<prom::Counter>(Named("failures_total"), {"reason"})),
      successes(dependencies.Metrics.Add<prom::Counter>(Named("successes_total"))) {}

Result<Screenshot> HeadlessScreenshotService::Take(const Context& ctx, const ScreenshotOptions& options) {
  const Instant start = services.Clock.Monotonic();
  Result<Screenshot> taken = RenderPanel(ctx, options);
  duration.Observe(std::chrono::duration<double>(services.Clock.Since(start)).count());
  if (taken) {
    successes.Inc();
  } else {
    failures.With({ReasonOf(taken.Err())}).Inc();
  }
  return taken;
}

Result<Screenshot> HeadlessScreenshotService::RenderPanel(const Context& ctx, const ScreenshotOptions& options) const {
  const models::Dashboard dashboard = TRY(services.Dashboards.GetDashboard(
      ctx, {.Uid = options.DashboardUID, .OrgId = options.OrgID, .WithoutData = true}));
  const ScreenshotOptions complete = options.SetDefaults();
  rendering::RenderResult image = TRY_OR(services.Renderer.Render(ctx, {.Timeout = complete.Timeout,
                                                                        .OrgID = dashboard.OrgId,
                                                                        .OrgRole = "Admin",
                                                                        .ErrorConcurrentLimitReached = true,
                                                                        .ErrorRenderUnavailable = true,
                                                                        .Width = complete.Width,
                                                                        .Height = complete.Height,
                                                                        .Path = PanelPath(dashboard, options.PanelID),
                                                                        .ConcurrentLimit = services.ConcurrentLimit,
                                                                        .Theme = complete.Theme}),
                                         errors::Format("failed to take screenshot: %w", error));
  return Screenshot{.Path = std::move(image.FilePath)};
}

}  // namespace lumeris::screenshot
