#pragma once

#include "base/tasks/group.h"
#include "base/url/url.h"
#include "pkg/infra/log/log.h"
#include "pkg/registry/registry.h"

// clang-format off
namespace lumeris {
namespace bus { class Bus; }
namespace events { struct FolderTitleUpdated; }
namespace setting { struct UnifiedAlertingSettings; }
namespace tasks { class Clock; }
}  // namespace lumeris
namespace lumeris::ngalert {
namespace notifier { class MultiOrgAlertmanager; }
namespace schedule { class AlertsSender; class ScheduleService; }
namespace state { class Manager; }
namespace store { class RuleStore; }
}  // namespace lumeris::ngalert
// clang-format on

/// Unified alerting: rules of any data source, whose alerts the alert managers of the organisations deliver.
namespace lumeris::ngalert {

/// Runs the parts of unified alerting together. There is none while it is switched off.
class AlertNG final : public registry::BackgroundService {
 public:
  struct Dependencies {
    const setting::UnifiedAlertingSettings& Cfg;
    bus::Bus& Bus;
    store::RuleStore& RuleStore;
    state::Manager& StateManager;
    schedule::ScheduleService& Schedule;
    notifier::MultiOrgAlertmanager& MultiOrgAlertmanager;
    registry::BackgroundService& AlertsRouter;
    schedule::AlertsSender& AlertsSender;
    url::URL AppURL;
    tasks::Clock& Clock;
  };

  explicit AlertNG(const Dependencies& dependencies);

  /// Goes on where the last run of the server ended, until the context ends.
  Result<> Run(const Context& ctx) override;

 private:
  void RestoreAlerts(const Context& ctx) const;
  Result<> RunSchedule(const Context& ctx) const;
  void SubscribeToFolderChanges();
  void RestartRulesIn(const events::FolderTitleUpdated& folder) const;

  const Dependencies services;
  const log::Logger logger = log::New("ngalert");
  tasks::Group folderChanges{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::ngalert
