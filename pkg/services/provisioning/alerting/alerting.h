#pragma once

#include <string_view>

#include "base/context/context.h"

// clang-format off
namespace lumeris {
namespace dashboards { class DashboardProvisioningService; }
namespace setting { struct NotificationServicesSettings; }
namespace sqlstore { class Store; }
}  // namespace lumeris
namespace lumeris::ngalert::provisioning {
class AlertRuleService;
class ContactPointService;
class MuteTimingService;
class NotificationPolicyService;
class TemplateService;
}  // namespace lumeris::ngalert::provisioning
// clang-format on

namespace lumeris::provisioning::alerting {

struct Services {
  sqlstore::Store& Store;
  lumeris::dashboards::DashboardProvisioningService& Dashboards;
  const ngalert::provisioning::AlertRuleService& Rules;
  const ngalert::provisioning::ContactPointService& ContactPoints;
  const ngalert::provisioning::NotificationPolicyService& Policies;
  const ngalert::provisioning::MuteTimingService& MuteTimings;
  const ngalert::provisioning::TemplateService& Templates;
  const setting::NotificationServicesSettings& NotificationServices;
};

/// Makes the resources of unified alerting match the files of a directory, of which all are checked before the first is
/// applied. They belong to the files from then on. What the files no longer mention stays.
Result<> Provision(const Context& ctx, std::string_view directory, const Services& services);

}  // namespace lumeris::provisioning::alerting
