#pragma once

#include "pkg/services/screenshot/screenshot.h"

// clang-format off
namespace lumeris {
namespace dashboards { class DashboardService; }
namespace prom { class Counter; class Histogram; class Registry; template <class Metric> class Vec; }
namespace rendering { class Renderer; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::screenshot {

/// Has the renderer load a panel's page, as an administrator of its organisation.
class HeadlessScreenshotService final : public ScreenshotService {
 public:
  struct Dependencies {
    dashboards::DashboardService& Dashboards;
    rendering::Renderer& Renderer;
    tasks::Clock& Clock;
    prom::Registry& Metrics;
    int64_t ConcurrentLimit = 0;  ///< Of all renders together.
  };

  explicit HeadlessScreenshotService(const Dependencies& dependencies);

  Result<Screenshot> Take(const Context& ctx, const ScreenshotOptions& options) override;

 private:
  Result<Screenshot> RenderPanel(const Context& ctx, const ScreenshotOptions& options) const;

  const Dependencies services;
  prom::Histogram& duration;
  prom::Vec<prom::Counter>& failures;
  prom::Counter& successes;
};

}  // namespace lumeris::screenshot
