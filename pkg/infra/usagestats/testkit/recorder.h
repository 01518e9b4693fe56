#pragma once

#include <vector>

#include "pkg/infra/usagestats/usagestats.h"

namespace lumeris::usagestats::testkit {

/// Keeps the functions that services register, so that a test can ask for their figures.
class Recorder final : public Service {
 public:
  /// Throws when a function fails.
  Report GetUsageReport(const Context& ctx) override {
    Report report;
    for (const MetricsFunc& function : functions) {
      report.Metrics.merge(MUST(function(ctx)));
    }
    return report;
  }

  void RegisterMetricsFunc(MetricsFunc function) override { functions.push_back(std::move(function)); }
  void RegisterSendReportCallback(SendReportCallbackFunc) override {}
  bool ShouldBeReported(const Context&, std::string_view) const override { return true; }

 private:
  std::vector<MetricsFunc> functions;
};

}  // namespace lumeris::usagestats::testkit
