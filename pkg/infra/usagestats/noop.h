#pragma once

#include "pkg/infra/usagestats/usagestats.h"

namespace lumeris::usagestats {

/// Records nothing: for a program that builds services but has no use for their figures.
class NoopService final : public Service {
 public:
  Report GetUsageReport(const Context&) override { return {}; }
  void RegisterMetricsFunc(MetricsFunc) override {}
  void RegisterSendReportCallback(SendReportCallbackFunc) override {}
  bool ShouldBeReported(const Context&, std::string_view) const override { return false; }
};

}  // namespace lumeris::usagestats
