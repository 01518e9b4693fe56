#pragma once

#include "pkg/server/wiring/slot.h"

// clang-format off
namespace lumeris {
namespace image { class DeleteExpiredService; }
namespace registry { class BackgroundService; }
}  // namespace lumeris
namespace lumeris::ngalert {
namespace eval { class Evaluator; }
namespace metrics { struct NGAlert; }
namespace notifier { class MultiOrgAlertmanager; }
namespace provisioning {
class AlertRuleService;
class ContactPointService;
class MuteTimingService;
class NotificationPolicyService;
class TemplateService;
}  // namespace provisioning
namespace schedule { class ScheduleService; }
namespace sender { class AlertsRouter; }
namespace state { class Manager; }
namespace store { class DBstore; }
}  // namespace lumeris::ngalert
// clang-format on

namespace lumeris::wiring {

/// The services of unified alerting.
struct Alerting {
  // Provisioning files are applied with these services also while unified alerting is switched off.

  SERVICE(ngalert::store::DBstore, Store);
  SERVICE(ngalert::provisioning::AlertRuleService, AlertRules);
  SERVICE(ngalert::provisioning::ContactPointService, ContactPoints);
  SERVICE(ngalert::provisioning::MuteTimingService, MuteTimings);
  SERVICE(ngalert::provisioning::NotificationPolicyService, Policies);
  SERVICE(ngalert::provisioning::TemplateService, Templates);

  // These are empty while unified alerting is switched off.

  SERVICE(ngalert::metrics::NGAlert, Metrics);
  SERVICE(ngalert::notifier::MultiOrgAlertmanager, MultiOrgAlertmanager);
  SERVICE(ngalert::sender::AlertsRouter, AlertsRouter);
  SERVICE(ngalert::state::Manager, StateManager);
  SERVICE(ngalert::eval::Evaluator, Evaluator);
  SERVICE(ngalert::schedule::ScheduleService, Schedule);
  SERVICE(registry::BackgroundService, Service);
  SERVICE(image::DeleteExpiredService, ExpiredImages);
};

}  // namespace lumeris::wiring
