#pragma once

#include "pkg/api/dtos/index.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class Service; }
namespace dashboards { class DashboardService; }
namespace featuremgmt { class FeatureToggles; }
namespace hooks { class HooksService; }
namespace models { class ReqContext; }
namespace preference { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace updatechecker { class ZephrinService; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

class FrontendSettingsAPI;

/// The one page that answers every address of the front end, which finds in its boot data who is calling and what there
/// is to show. Safe to use from any thread.
class IndexPage {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const featuremgmt::FeatureToggles& Features;
    const FrontendSettingsAPI& FrontendSettings;
    const hooks::HooksService& Hooks;
    const updatechecker::ZephrinService& UpdateChecker;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
    dashboards::DashboardService& Dashboards;
    preference::Service& Preferences;
    user::Service& Users;
    navtree::Service& Navigation;
  };

  explicit IndexPage(const Services& services);

  /// Adds the routes of all pages that need no other handler before `Index`.
  void RegisterRoutes(routing::RouteRegister& routes) const;

  /// The handler of a page's route.
  void Index(models::ReqContext& c) const;

  /// Answers with JSON for an address of the API, and otherwise with the page and status 404.
  void NotFoundHandler(models::ReqContext& c) const;

  /// For handlers that have a say in the boot data, before they `Render` it.
  Result<dtos::IndexViewData> SetIndexViewData(models::ReqContext& c) const;

  /// The front end's script, as pages name it: "public/build/app.js?CHECKSUM", or its address on a delivery network.
  const std::string& AppScript() const { return appScript; }

  static void Render(const models::ReqContext& c, int status, const dtos::IndexViewData& data);

 private:
  void Answer(models::ReqContext& c, int status) const;
  bool EditorInAnyFolder(const models::ReqContext& c) const;
  Result<dtos::CurrentUser> MakeCurrentUser(const models::ReqContext& c) const;

  const Services services;
  const std::string contentDeliveryURL;
  const std::string appScript;
};

}  // namespace lumeris::api
