#pragma once

#include "pkg/server/wiring/slot.h"

// clang-format off
namespace lumeris {
namespace alerting { class AlertNotificationService; class AlertStore; class ChannelStore; class DashAlertExtractor; }
namespace registry { class BackgroundService; }
}  // namespace lumeris
// clang-format on

namespace lumeris::wiring {

class Graph;

/// The services of legacy alerting. They exist also while unified alerting runs: alerts and channels can then be looked
/// at and tried out.
struct LegacyAlerting {
  SERVICE(alerting::AlertStore, Alerts);
  SERVICE(alerting::ChannelStore, Channels);
  SERVICE(alerting::DashAlertExtractor, Extractor);
  SERVICE(alerting::AlertNotificationService, Notifications);
  SERVICE(registry::BackgroundService, Engine);
};

/// The stores, and what finds the alerts in the dashboards that are saved.
void WireAlertExtraction(Graph& graph);

/// The channels and the engine, with their routes.
void WireLegacyAlerting(Graph& graph);

}  // namespace lumeris::wiring
