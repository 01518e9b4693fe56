#pragma once

// The last stages of each integration: they decide whether to notify it of a group, do so, and log what was sent. What
// they are given must outlive them.

#include "alertmanager/nflog/nflogpb/entry.h"
#include "alertmanager/notify/stage.h"
#include "alertmanager/notify/turns.h"
#include "base/prom/registry.h"

namespace lumeris::alertmanager::nflog {
class NotificationLog;
}

namespace lumeris::alertmanager::notify {

class Integration;

/// Shared by all pipelines that one alert manager has had. Each has the label "integration".
struct Metrics {
  explicit Metrics(prom::Registry& registry);

  prom::CounterVec& NumNotifications;
  prom::CounterVec& NumTotalFailedNotifications;
  prom::CounterVec& NumNotificationRequestsTotal;
  prom::CounterVec& NumNotificationRequestsFailedTotal;
  prom::HistogramVec& NotificationLatencySeconds;
};

/// The hash by which the notification log knows an alert with these labels. Instances compare it, so it can't change.
/// `buffer` saves allocations.
uint64_t HashAlert(const types::LabelSet& labels, std::string& buffer);

/// Passes on what the integration is to be notified of: firing alerts if the group has news or the repeat interval is
/// over, and resolved ones that are news to it. Resolved ones that it isn't to be notified of are only logged. An
/// unconfirmed alert counts only where the log has it as firing, and is no reason to repeat a notification.
///
/// `receiver` names the integration in the log, the same on all instances; the other stages must be given the same.
StagePtr NewDedupStage(const Integration& integration, nflog::NotificationLog& log, nflogpb::Receiver receiver,
                       tasks::Clock& clock);

/// The attempts to send that a server makes at this moment. Each holds a thread, so their number is limited, but no
/// contact point waits for another one that hangs.
class SendTurns final : public Turns<const Integration*> {
 public:
  explicit SendTurns(size_t atOnce = 512) : Turns(atOnce) {}
};

/// Sends, again and again while that may help and the context lasts.
StagePtr NewRetryStage(Integration& integration, std::string groupName, Metrics& metrics, SendTurns& sendTurns,
                       tasks::Clock& clock);

StagePtr NewSetNotifiesStage(nflog::NotificationLog& log, nflogpb::Receiver receiver);

}  // namespace lumeris::alertmanager::notify
