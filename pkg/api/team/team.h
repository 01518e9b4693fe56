#pragma once

#include "pkg/api/preferences/preferences.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class PermissionsService; class Service; }
namespace models { struct CreateTeamCommand; struct Team; }
namespace setting { struct Cfg; }
namespace sqlstore { class Store; }
namespace team { class Service; }
namespace teamguardian { class TeamGuardian; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The teams of the current organisation, their members and their preferences.
///
/// With access control the routes' guards decide alone. Without it an operation on one team also asks the guardian of
/// teams, and who is no Admin of the organisation finds only the own teams.
class TeamAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
    accesscontrol::PermissionsService& TeamPermissions;
    team::Service& Teams;
    teamguardian::TeamGuardian& TeamGuardian;
    sqlstore::Store& SQLStore;
    preference::Service& Preferences;
    dashboards::DashboardService& Dashboards;
  };

  explicit TeamAPI(const Services& services)
      : services(services),
        preferences({.AccessControl = services.AccessControl,
                     .Preferences = services.Preferences,
                     .Dashboards = services.Dashboards}) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  // team.cpp
  response::Response CreateTeam(models::ReqContext& c) const;
  response::Response UpdateTeam(models::ReqContext& c) const;
  response::Response DeleteTeamByID(models::ReqContext& c) const;
  response::Response SearchTeams(models::ReqContext& c) const;
  response::Response GetTeamByID(models::ReqContext& c) const;
  response::Response GetTeamPreferences(models::ReqContext& c) const;
  response::Response UpdateTeamPreferences(models::ReqContext& c) const;

  /// With the caller as its administrator. If only that fails, it is logged.
  Result<models::Team> CreateOwnTeam(const models::ReqContext& c, const models::CreateTeamCommand& command) const;

  /// Refuses with `message` who may not administer the team.
  response::OrAnswer<> RequireTeamAdmin(const models::ReqContext& c, int64_t teamID, std::string_view message) const;

  /// The member whose teams the caller may find; 0 for all teams.
  int64_t UserIDFilter(const models::ReqContext& c) const;

  // members.cpp
  response::Response GetTeamMembers(models::ReqContext& c) const;
  response::Response AddTeamMember(models::ReqContext& c) const;
  response::Response UpdateTeamMember(models::ReqContext& c) const;
  response::Response RemoveTeamMember(models::ReqContext& c) const;

  /// "Member" or "Admin"; the permission service writes the membership too.
  Result<> SetTeamMemberPermission(const Context& ctx, int64_t userID, int64_t orgID, int64_t teamID,
                                   std::string_view level) const;

  const Services services;
  const PreferencesAPI preferences;
};

}  // namespace lumeris::api
