/*
 * Declares the handlers behind the alert manager's routes, from configuration and contact points
 * to alerts and silences. RegisterRoutes comes first; from then on the routes call the private
 * handlers, which are const and share nothing but the references in Services. Handlers that need
 * the running alert manager get it through AlertmanagerFor.
 */
#pragma once

#include <memory>

#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
namespace lumeris::ngalert {
namespace metrics { struct API; }
namespace notifier { class Alertmanager; class MultiOrgAlertmanager; }
}  // namespace lumeris::ngalert
// clang-format on

namespace lumeris::ngalert::api {

/// The alert manager of the caller's organisation: its configuration, silences and alerts.
class AlertmanagerAPI {
 public:
  // Holds references and owns nothing, so what they refer to must outlive the API and its routes.
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    notifier::MultiOrgAlertmanager& Alertmanagers;
    metrics::API& Metrics;
  };

  explicit AlertmanagerAPI(const Services& services) : services(services) {}

  // Hands `this` to the routes, so the object mustn't be destroyed while they serve.
  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetConfiguration(lumeris::models::ReqContext& c) const;
  response::Response PostConfiguration(lumeris::models::ReqContext& c) const;
  response::Response DeleteConfiguration(lumeris::models::ReqContext& c) const;
  response::Response GetStatus(lumeris::models::ReqContext& c) const;
  response::Response GetReceivers(lumeris::models::ReqContext& c) const;
  response::Response PostTestReceivers(lumeris::models::ReqContext& c) const;

  response::Response GetAlerts(lumeris::models::ReqContext& c) const;
  response::Response GetAlertGroups(lumeris::models::ReqContext& c) const;

  response::Response GetSilences(lumeris::models::ReqContext& c) const;
  response::Response GetSilence(lumeris::models::ReqContext& c) const;
  response::Response PostSilence(lumeris::models::ReqContext& c) const;
  response::Response DeleteSilence(lumeris::models::ReqContext& c) const;

  // Either the alert manager or the answer to send in its place.
  response::OrAnswer<std::shared_ptr<notifier::Alertmanager>> AlertmanagerFor(
      const lumeris::models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::ngalert::api
