#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/json/value.h"
#include "base/records/records.h"

/// Figures on how this instance is used. Administrators can look at them; they are never sent anywhere.
namespace lumeris::usagestats {

/// Values by names such as "stats.dashboards.count".
using Figures = std::map<std::string, json::Value>;

struct Report {
  std::string Version;  ///< With "_" for ".".
  Figures Metrics;
  std::string Os;
  std::string Arch;
  std::string Packaging;
  std::string UsageStatsId;  ///< Random, and the same for good. Empty when the database failed.
};
RECORD(Report);

/// Called for each report, so from several tasks at once.
using MetricsFunc = std::function<Result<Figures>(const Context&)>;

/// Called once a day, at the end of a reporting period.
using SendReportCallbackFunc = std::function<void()>;

/// Services register their functions while they are constructed, on one thread; the functions are then called in that
/// order, until the server has stopped. The other operations are safe from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// A function that fails is logged, counted and left out. Of equal names the later function's wins.
  virtual Report GetUsageReport(const Context& ctx) = 0;

  virtual void RegisterMetricsFunc(MetricsFunc function) = 0;
  virtual void RegisterSendReportCallback(SendReportCallbackFunc callback) = 0;

  /// Whether a plug-in's figures may stand under its own name: only a built-in or validly signed one's.
  virtual bool ShouldBeReported(const Context& ctx, std::string_view pluginID) const = 0;
};

}  // namespace lumeris::usagestats
