#pragma once

#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace dashboards { class DashboardService; }
namespace preference { class Service; struct GetPreferenceQuery; struct SavePreferenceCommand; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The display preferences of the caller and of the current organisation. The routes of teams use the two public
/// operations too, which check no rights.
class PreferencesAPI {
 public:
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    preference::Service& Preferences;
    dashboards::DashboardService& Dashboards;
  };

  explicit PreferencesAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

  /// What is stored for the owner itself, without defaults from anywhere else.
  response::Response GetPreferencesFor(const Context& ctx, const preference::GetPreferenceQuery& owner) const;

  /// Replaces all that is stored for the command's owner.
  response::Response UpdatePreferencesFor(const Context& ctx, preference::SavePreferenceCommand command) const;

 private:
  response::Response GetUserPreferences(models::ReqContext& c) const;
  response::Response UpdateUserPreferences(models::ReqContext& c) const;
  response::Response PatchUserPreferences(models::ReqContext& c) const;
  response::Response SetHomeDashboard(models::ReqContext& c) const;

  response::Response GetOrgPreferences(models::ReqContext& c) const;
  response::Response UpdateOrgPreferences(models::ReqContext& c) const;
  response::Response PatchOrgPreferences(models::ReqContext& c) const;

  template <class Command>
  using Write = Result<> (preference::Service::*)(const Context& ctx, const Command& command);

  template <class Command>
  response::Response Change(const Context& ctx, Command command, Write<Command> write) const;

  /// Sets the id by the uid, if the command has one. The empty uid stands for no dashboard.
  template <class Command>
  response::OrAnswer<> FindHomeDashboard(const Context& ctx, Command& command) const;

  const Services services;
};

}  // namespace lumeris::api
