#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "pkg/api/response/or_answer.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/annotations/models.h"

// clang-format off
namespace lumeris {
namespace annotations { class Repository; }
namespace dashboards { class DashboardService; }
namespace featuremgmt { class FeatureToggles; }
namespace guardian { class Guardians; }
namespace models { class ReqContext; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Annotations, for the panels that draw them and the programs that write them. Permissions are held on their types, so
/// the guards of single annotations need the resolver that is registered with the routes.
class AnnotationsAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const featuremgmt::FeatureToggles& Features;
    accesscontrol::AccessControl& AccessControl;
    guardian::Guardians& Guardians;
    dashboards::DashboardService& Dashboards;
    annotations::Repository& Annotations;
  };

  explicit AnnotationsAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetAnnotations(models::ReqContext& c) const;
  response::Response PostAnnotation(models::ReqContext& c) const;
  response::Response PostGraphiteAnnotation(models::ReqContext& c) const;
  response::Response UpdateAnnotation(models::ReqContext& c) const;
  response::Response PatchAnnotation(models::ReqContext& c) const;
  response::Response MassDeleteAnnotations(models::ReqContext& c) const;
  response::Response GetAnnotationByID(models::ReqContext& c) const;
  response::Response DeleteAnnotationByID(models::ReqContext& c) const;
  response::Response GetAnnotationTags(models::ReqContext& c) const;

  response::OrAnswer<annotations::ItemDTO> FindAnnotationByID(const models::ReqContext& c, int64_t id) const;

  /// By the ids of the dashboards that the annotations belong to. Without those that can't be found.
  std::map<int64_t, std::string> DashboardUIDsOf(const models::ReqContext& c,
                                                 const std::vector<annotations::ItemDTO>& annotations) const;

  /// Puts the id of the dashboard with that uid, if one is given, in place of `id`. False when there is none.
  response::OrAnswer<bool> TranslateUID(const models::ReqContext& c, const std::string& uid, int64_t& id) const;

  Result<bool> CanSaveAnnotation(const models::ReqContext& c, const annotations::ItemDTO& annotation) const;
  Result<bool> CanCreateAnnotation(const models::ReqContext& c, int64_t dashboardID) const;
  Result<bool> CanMassDeleteAnnotations(const models::ReqContext& c, int64_t dashboardID) const;
  Result<bool> CanEditDashboard(const models::ReqContext& c, int64_t dashboardID) const;

  const Services services;
};

/// Finds the scope of its type for a scope that names an annotation by its id.
accesscontrol::ScopeAttributeResolver AnnotationTypeScopeResolver(annotations::Repository& annotations);

}  // namespace lumeris::api
