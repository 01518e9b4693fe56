#pragma once

#include "pkg/api/response/response.h"
#include "pkg/infra/log/log.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace api { class IndexPage; }
namespace featuremgmt { class FeatureToggles; }
namespace metrics { class Catalogue; }
namespace publicdashboards { class PublicDashboardServiceImpl; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::publicdashboards::api {

/// Dashboards that anybody with a token may see, and their configuration by members. There are none while the toggle
/// "publicDashboards" is off.
class Api {
 public:
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    const featuremgmt::FeatureToggles& Features;
    metrics::Catalogue& Metrics;
    const lumeris::api::IndexPage& IndexPage;
    PublicDashboardServiceImpl& PublicDashboards;
  };

  explicit Api(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  /// Marks the page as one for viewers. They may name the organisation of the dashboard in "orgId", to see it with the
  /// data sources of that.
  void SetPublicDashboardFlag(models::ReqContext& c) const;
  void CountRequest(models::ReqContext& c) const;

  response::Response GetPublicDashboard(models::ReqContext& c) const;
  response::Response QueryPublicDashboard(models::ReqContext& c) const;
  response::Response GetPublicDashboardConfig(models::ReqContext& c) const;
  response::Response SavePublicDashboardConfig(models::ReqContext& c) const;

  response::NormalResponse HandleError(int status, std::string_view message, const Error& error) const;

  const Services services;
  const log::Logger logger = log::New("publicdashboards.api");
};

}  // namespace lumeris::publicdashboards::api
