#pragma once

#include "pkg/api/dashboards/saving.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace coremodel { class DashboardSchema; }
namespace db { class DB; }
namespace dtos { struct AnnotationActions; struct DashboardMeta; }
namespace featuremgmt { class FeatureToggles; }
namespace guardian { class Guardians; }
namespace libraryelements { class Service; }
namespace preference { class Service; }
namespace publicdashboards { class Service; }
namespace routing { class RouteRegister; }
namespace star { class Service; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Single dashboards: reading, saving and deleting them, and the home dashboard.
class DashboardAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    db::DB& DB;
    const featuremgmt::FeatureToggles& Features;
    metrics::Catalogue& Metrics;
    accesscontrol::AccessControl& AccessControl;
    guardian::Guardians& Guardians;
    dashboards::DashboardService& Dashboards;
    dashboards::DashboardProvisioningService& ProvisionedDashboards;
    star::Service& Stars;
    user::Service& Users;
    preference::Service& Preferences;
    const DashboardSaving& Saving;
    const provisioning::DashboardReaders& Provisioning;
    const coremodel::DashboardSchema& Schema;
    librarypanels::Service* LibraryPanels = nullptr;        ///< Null: models are answered as they are stored.
    libraryelements::Service* LibraryElements = nullptr;    ///< Null: there are no connections to forget.
    publicdashboards::Service* PublicDashboards = nullptr;  ///< Null: none is public.
    live::DashboardActivityChannel* Live = nullptr;         ///< Null: nobody is told.
  };

  explicit DashboardAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetDashboard(models::ReqContext& c) const;
  response::Response PostDashboard(models::ReqContext& c) const;
  response::Response DeleteDashboardByUID(models::ReqContext& c) const;
  response::Response GetHomeDashboard(models::ReqContext& c) const;
  response::Response GetDashboardTags(models::ReqContext& c) const;
  response::Response GetDashboardUIDs(models::ReqContext& c) const;
  response::Response TrimDashboard(models::ReqContext& c) const;

  // Parts of the metadata that is sent with a dashboard's model.
  response::OrAnswer<> AddPermissions(models::ReqContext& c, int64_t dashboardID, dtos::DashboardMeta& meta) const;
  response::OrAnswer<> AddFolder(const models::ReqContext& c, int64_t folderID, dtos::DashboardMeta& meta) const;
  response::OrAnswer<> AddFile(const models::ReqContext& c, int64_t dashboardID, dtos::DashboardMeta& meta) const;
  dtos::AnnotationActions GetAnnotationPermissionsByScope(const models::ReqContext& c, std::string_view scope) const;

  const Services services;
};

}  // namespace lumeris::api
