#pragma once

#include <cstdint>
#include <string_view>

#include "pkg/infra/log/log.h"
#include "pkg/models/dashboard.h"
#include "pkg/services/publicdashboards/models.h"
#include "pkg/services/publicdashboards/publicdashboards.h"
#include "plugin-sdk/backend/data.h"

// clang-format off
namespace lumeris {
namespace dashboards { class DashboardService; }
namespace db { class DB; }
namespace dtos { struct MetricRequest; }
namespace query { class Service; }
namespace tasks { class Clock; }
namespace user { struct SignedInUser; }
}  // namespace lumeris
// clang-format on

namespace lumeris::publicdashboards {

/// Public dashboards as their API needs them. What a member may do with the dashboard is checked before.
class PublicDashboardServiceImpl final : public Service {
 public:
  struct Services {
    db::DB& DB;
    const tasks::Clock& Clock;
    dashboards::DashboardService& Dashboards;
    query::Service& Queries;
  };

  explicit PublicDashboardServiceImpl(const Services& services) : services(services) {}

  struct SharedDashboard {
    PublicDashboard Configuration;
    models::Dashboard Dashboard;
  };

  /// What the token opens at present, or `ErrPublicDashboardNotFound`.
  Result<SharedDashboard> GetPublicDashboard(const Context& ctx, std::string_view accessToken);

  Result<bool> PublicDashboardEnabled(const Context& ctx, int64_t orgID, std::string_view dashboardUID) override;

  /// A dashboard without a configuration gets an empty one, which isn't stored.
  Result<PublicDashboard> GetPublicDashboardConfig(const Context& ctx, int64_t orgID, std::string_view dashboardUID);

  /// For a dashboard of the user's current organisation. Changes its configuration, or makes its first. Of several it
  /// changes the one with the uid of `wanted`, else the one that `GetPublicDashboardConfig` returns; and switching off
  /// disables all. Only the time settings and the switch are taken from `wanted`.
  Result<PublicDashboard> SavePublicDashboardConfig(const Context& ctx, const user::SignedInUser& user,
                                                    std::string_view dashboardUID, const PublicDashboard& wanted);

  /// Runs the stored queries of a panel, for the time range of the dashboard. The answer doesn't show the queries.
  Result<backend::QueryDataResponse> GetQueryDataResponse(const Context& ctx, bool skipCache,
                                                          const PublicDashboardQueryDTO& query, int64_t panelID,
                                                          std::string_view accessToken);

 private:
  Result<models::Dashboard> GetDashboard(const Context& ctx, int64_t orgID, std::string_view uid) const;
  Result<dtos::MetricRequest> GetMetricRequest(const models::Dashboard& dashboard, int64_t panelID,
                                               const PublicDashboardQueryDTO& query) const;

  const Services services;
  const log::Logger logger = log::New("publicdashboards.service");
};

}  // namespace lumeris::publicdashboards
