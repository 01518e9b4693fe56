#pragma once

#include "base/http/client.h"
#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace dashboardsnapshots { struct CreateDashboardSnapshotCommand; struct DashboardSnapshot; struct GetDashboardSnapshotQuery; class Service; }
namespace guardian { class Guardians; }
namespace metrics { class Catalogue; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Snapshots of dashboards, for whoever has their keys. They are kept here, or on the server that [snapshots]
/// external_snapshot_url names; then here is only a pointer, and deleting it deletes both.
class DashboardSnapshotAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const tasks::Clock& Clock;
    metrics::Catalogue& Metrics;
    dashboardsnapshots::Service& Snapshots;
    guardian::Guardians& Guardians;
  };

  explicit DashboardSnapshotAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  using Command = dashboardsnapshots::CreateDashboardSnapshotCommand;
  using Snapshot = dashboardsnapshots::DashboardSnapshot;

  response::Response GetSharingOptions(models::ReqContext& c) const;
  response::Response CreateDashboardSnapshot(models::ReqContext& c) const;
  response::Response GetDashboardSnapshot(models::ReqContext& c) const;
  response::Response DeleteDashboardSnapshotByDeleteKey(models::ReqContext& c) const;
  response::Response DeleteDashboardSnapshot(models::ReqContext& c) const;
  response::Response SearchDashboardSnapshots(models::ReqContext& c) const;

  response::OrAnswer<Snapshot> Find(const models::ReqContext& c,
                                    const dashboardsnapshots::GetDashboardSnapshotQuery& query) const;
  /// Whether the caller may delete a snapshot of which he has only the key.
  response::OrAnswer<> CheckDeletion(const models::ReqContext& c, const Snapshot& snapshot) const;
  response::Response Delete(const models::ReqContext& c, const Snapshot& snapshot) const;

  /// Publishes the dashboard on another server, and replaces it in the command by its keys and URLs there.
  Result<> CreateExternalDashboardSnapshot(const Context& ctx, Command& command) const;
  Result<> DeleteExternalDashboardSnapshot(const Context& ctx, const std::string& deleteURL) const;

  const Services services;
  const http::Client client{.Timeout = 5s};
};

}  // namespace lumeris::api
