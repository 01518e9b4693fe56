#pragma once

#include <cstdint>

#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace dashboards { class DashboardService; }
namespace dashver { class Service; }
namespace guardian { class Guardians; }
namespace routing { class RouteRegister; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

class DashboardSaving;

/// The versions of a dashboard: listing, comparing and restoring them.
class DashboardVersionAPI {
 public:
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    guardian::Guardians& Guardians;
    dashboards::DashboardService& Dashboards;
    dashver::Service& Versions;
    user::Service& Users;
    const DashboardSaving& Saving;
  };

  explicit DashboardVersionAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetDashboardVersions(models::ReqContext& c) const;
  response::Response GetDashboardVersion(models::ReqContext& c) const;
  response::Response CalculateDashboardDiff(models::ReqContext& c) const;
  response::Response RestoreDashboardVersion(models::ReqContext& c) const;

  /// The id of the dashboard that the path names.
  response::OrAnswer<int64_t> DashboardID(const models::ReqContext& c) const;

  /// Whoever may not save a dashboard sees none of its versions.
  response::OrAnswer<> RequireSaving(const models::ReqContext& c, int64_t dashboardID) const;

  const Services services;
};

}  // namespace lumeris::api
