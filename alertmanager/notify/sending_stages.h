#pragma once

// The last stages of each integration: they decide whether it has to hear of a group, tell it, and note what it was
// told. What they are given must outlive them.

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

/// By which the notification log knows an alert with these labels. Instances compare it, so it can't change. `buffer`
/// saves allocations.
uint64_t HashAlert(const types::LabelSet& labels, std::string& buffer);

/// Passes on what the integration has to hear: what fires, if there is news of the group or the last notification was
/// long ago, and the ends that the log doesn't know as told. The log learns here of ends that it need not hear.
/// An unconfirmed alert is only heard of where the log has it as firing, and is no reason to tell anybody that it goes
/// on.
///
/// `receiver` names the integration in the log, the same on all instances; the other stages must be given the same.
StagePtr NewDedupStage(const Integration& integration, nflog::NotificationLog& log, nflogpb::Receiver receiver,
                       tasks::Clock& clock);

/// All that a server sends at this moment. Each try holds a thread, so their number is limited, but no contact point
/// waits for another one that hangs.
class Tries final : public Turns<const Integration*> {
 public:
  explicit Tries(size_t atOnce = 512) : Turns(atOnce) {}
};

/// Sends, again and again while that may help and the context lasts.
StagePtr NewRetryStage(Integration& integration, std::string groupName, Metrics& metrics, Tries& tries,
                       tasks::Clock& clock);

StagePtr NewSetNotifiesStage(nflog::NotificationLog& log, nflogpb::Receiver receiver);

}  // namespace lumeris::alertmanager::notify
