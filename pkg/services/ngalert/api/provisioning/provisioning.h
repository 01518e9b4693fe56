#pragma once

#include <atomic>

#include "base/tasks/keyed_mutex.h"
#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
namespace lumeris::ngalert {
namespace metrics { struct API; }
namespace provisioning {
class AlertRuleService;
class ContactPointService;
class MuteTimingService;
class NotificationPolicyService;
class TemplateService;
}  // namespace provisioning
}  // namespace lumeris::ngalert
// clang-format on

namespace lumeris::ngalert::api {

/// Lets programs look after the alerting resources of the caller's organisation. What they write gets `ProvenanceAPI`.
class ProvisioningAPI {
 public:
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    const provisioning::AlertRuleService& AlertRules;
    const provisioning::ContactPointService& ContactPoints;
    const provisioning::MuteTimingService& MuteTimings;
    const provisioning::NotificationPolicyService& Policies;
    const provisioning::TemplateService& Templates;
    metrics::API& Metrics;
  };

  /// Requests that change the configuration of the same organisation take turns, which saves them attempts. A request
  /// that has waited `longestWait` for its turn goes on without it.
  explicit ProvisioningAPI(const Services& services, Duration longestWait = 10s)
      : services(services), longestWait(longestWait) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetPolicyTree(lumeris::models::ReqContext& c) const;
  response::Response PutPolicyTree(lumeris::models::ReqContext& c) const;
  response::Response ResetPolicyTree(lumeris::models::ReqContext& c) const;

  response::Response GetContactPoints(lumeris::models::ReqContext& c) const;
  response::Response PostContactPoint(lumeris::models::ReqContext& c) const;
  response::Response PutContactPoint(lumeris::models::ReqContext& c) const;
  response::Response DeleteContactPoint(lumeris::models::ReqContext& c) const;

  response::Response GetTemplates(lumeris::models::ReqContext& c) const;
  response::Response GetTemplate(lumeris::models::ReqContext& c) const;
  response::Response PutTemplate(lumeris::models::ReqContext& c) const;
  response::Response DeleteTemplate(lumeris::models::ReqContext& c) const;

  response::Response GetMuteTimings(lumeris::models::ReqContext& c) const;
  response::Response GetMuteTiming(lumeris::models::ReqContext& c) const;
  response::Response PostMuteTiming(lumeris::models::ReqContext& c) const;
  response::Response PutMuteTiming(lumeris::models::ReqContext& c) const;
  response::Response DeleteMuteTiming(lumeris::models::ReqContext& c) const;

  response::Response GetAlertRule(lumeris::models::ReqContext& c) const;
  response::Response PostAlertRule(lumeris::models::ReqContext& c) const;
  response::Response PutAlertRule(lumeris::models::ReqContext& c) const;
  response::Response DeleteAlertRule(lumeris::models::ReqContext& c) const;
  response::Response GetAlertRuleGroup(lumeris::models::ReqContext& c) const;
  response::Response PutAlertRuleGroup(lumeris::models::ReqContext& c) const;

  /// Tries a change of the alert manager configuration until nobody else has stored another version meanwhile. The
  /// change runs several times, so it must not move anything out of what it captures.
  template <class Change>
  std::invoke_result_t<Change> DespiteConflicts(const lumeris::models::ReqContext& c, const Change& change) const;

  const Services services;
  const Duration longestWait;
  mutable tasks::KeyedMutex<int64_t> turns;  ///< By organisation.
  mutable std::atomic<unsigned> turnsTaken = 0;
};

}  // namespace lumeris::ngalert::api
