#pragma once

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

  explicit ProvisioningAPI(const Services& services) : services(services) {}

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

  const Services services;
};

}  // namespace lumeris::ngalert::api
