#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/http/round_tripper.h"
#include "base/url/url.h"
#include "pkg/infra/log/log.h"

namespace lumeris::ngalert::definitions {
struct PostableAlerts;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::ngalert::sender {

/// Posts the alerts of one organisation to its external alert managers. Each gets them at its own pace, so one that
/// never answers holds up no other. Safe to use from any thread.
class ExternalAlertmanager {
 public:
  /// `transport` leads to the alert managers.
  ExternalAlertmanager(tasks::Clock& clock, http::Sender transport);
  ~ExternalAlertmanager();

  /// Sends to these from now on. Those that were there before keep what still waits for them. Fails, and changes
  /// nothing, when one can't be read; the error shows no credentials.
  Result<> ApplyConfig(const std::vector<std::string>& urls);

  /// Never waits for an alert manager. When more than 10,000 alerts wait for one, the oldest are dropped.
  void SendAlerts(const definitions::PostableAlerts& alerts);

  /// Drops the alerts that still wait, and ends the posts that are under way.
  void Stop();

  /// Where the alerts are posted, without credentials.
  std::vector<url::URL> Alertmanagers() const;

 private:
  class Target;

  tasks::Clock& clock;
  const http::Sender transport;
  const log::Logger logger = log::New("sender");

  mutable std::mutex mutex;
  std::vector<std::unique_ptr<Target>> targets;
};

}  // namespace lumeris::ngalert::sender
