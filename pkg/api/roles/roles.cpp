/*
 * Builds the table of fixed roles and hands it to the access control service in one call. Each
 * registration pairs permissions, made by `Allow` from actions and an optional scope, with the
 * roles that are granted them. The functions share no state: each returns its registrations by
 * value, and `DeclareFixedRoles` joins them. The configuration changes only who is granted a role,
 * in `DataSourceRoles` and `TeamRoles`, and never what a role permits.
 */
#include "pkg/api/roles/roles.h"

#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/fixed_roles.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/models.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using accesscontrol::Allow;
using accesscontrol::ConcatPermissions;
using accesscontrol::RoleRegistration;
using accesscontrol::RoleServerAdmin;

/// The uid of the data source that every organisation has.
constexpr std::string_view BuiltInDataSourceUID = "zephrin";

// Goes to the server administrator alone and to no role within an organisation. The grants are
// owned strings, hence the explicit conversion.
RoleRegistration ProvisioningWriter() {
  return {.Role = {.Name = "fixed:provisioning:writer",
                   .DisplayName = "Provisioning writer",
                   .Description = "Reload provisioning.",
                   .Group = "Provisioning",
                   .Permissions = Allow({accesscontrol::ActionProvisioningReload}, "provisioners:*")},
          .Grants = {std::string(RoleServerAdmin)}};
}

// Reading and querying come in two widths, all data sources and the built in one. The writer
// repeats the wide one, so it is complete without the reader role. Only the explorer's grants
// depend on `cfg`.
std::vector<RoleRegistration> DataSourceRoles(const setting::Cfg& cfg) {
  using namespace datasources;
  const std::string all = Scopes.GetResourceAllScope();
  // Part of both the reader and the writer, so an action added here reaches Viewer as well as
  // Admin. The built in reader lists the same two actions itself and does not follow a change
  // here.
  const auto read = Allow({ActionRead, ActionQuery}, all);
  // The grants are {"Editor"}, or {"Editor", "Viewer"} when `ViewersCanEdit` is set.
  std::vector<std::string> explorers{"Editor"};
  if (cfg.ViewersCanEdit) {
    explorers.emplace_back("Viewer");
  }
  // Creating and exploring take no scope, since neither names an existing data source. The other
  // actions do name one and carry either the scope of all data sources or that of the built in
  // one.
  return {
      {.Role = {.Name = "fixed:datasources:reader",
                .DisplayName = "Data source reader",
                .Description = "Read and query all data sources.",
                .Group = "Data sources",
                .Permissions = read},
       .Grants = {"Viewer"}},
      {.Role = {.Name = "fixed:datasources.builtin:reader",
                .DisplayName = "Built in data source reader",
                .Description = "Read and query Lumeris's built in test data sources.",
                .Group = "Data sources",
                .Permissions = Allow({ActionRead, ActionQuery}, Scopes.GetResourceScopeUID(BuiltInDataSourceUID)),
                .Hidden = true},
       .Grants = {"Viewer"}},
      {.Role = {.Name = "fixed:datasources:writer",
                .DisplayName = "Data source writer",
                .Description = "Create, update, delete, read, or query data sources.",
                .Group = "Data sources",
                .Permissions = ConcatPermissions(
                    {read, Allow({ActionWrite}, all), Allow({ActionCreate}), Allow({ActionDelete}, all)})},
       .Grants = {"Admin"}},
      {.Role = {.Name = "fixed:datasources.id:reader",
                .DisplayName = "Data source ID reader",
                .Description = "Read the ID of a data source based on its name.",
                .Group = "Infrequently used",
                .Permissions = Allow({ActionIDRead}, all)},
       .Grants = {"Viewer"}},
      {.Role = {.Name = "fixed:datasources:explorer",
                .DisplayName = "Data source explorer",
                .Description = "Enable the Explore feature. Data source permissions still apply; you can only query "
                               "data sources for which you have query permissions.",
                .Group = "Data sources",
                .Permissions = Allow({ActionExplore})},
       .Grants = explorers},
  };
}

// The three roles share one read list and use no scopes. The maintainer is no superset of the
// writer: it adds creating, deleting and writing quotas, but lacks both preferences actions.
std::vector<RoleRegistration> OrganizationRoles() {
  using namespace accesscontrol;
  // An action added here opens to viewers too, because the reader role is granted to Viewer.
  const auto read = Allow({ActionOrgsRead, ActionOrgsQuotasRead});
  return {
      {.Role = {.Name = "fixed:organization:reader",
                .DisplayName = "Organization reader",
                .Description = "Read an organization, such as its ID, name, address, or quotas.",
                .Group = "Organizations",
                .Permissions = read},
       .Grants = {"Viewer", std::string(RoleServerAdmin)}},
      {.Role = {.Name = "fixed:organization:writer",
                .DisplayName = "Organization writer",
                .Description = "Read an organization, its quotas, or its preferences. Update organization properties, "
                               "or its preferences.",
                .Group = "Organizations",
                .Permissions = ConcatPermissions(
                    {read, Allow({ActionOrgsPreferencesRead, ActionOrgsWrite, ActionOrgsPreferencesWrite})})},
       .Grants = {"Admin"}},
      {.Role = {.Name = "fixed:organization:maintainer",
                .DisplayName = "Organization maintainer",
                .Description = "Create, read, write, or delete an organization. Read or write an organization's "
                               "quotas. Needs to be assigned globally.",
                .Group = "Organizations",
                .Permissions = ConcatPermissions(
                    {read, Allow({ActionOrgsCreate, ActionOrgsWrite, ActionOrgsDelete, ActionOrgsQuotasWrite})})},
       .Grants = {std::string(RoleServerAdmin)}},
  };
}

// The creator may read the organisation's users but holds no action on existing teams. The writer
// is the reverse: it manages all teams but cannot read users by itself. Admin is granted both.
std::vector<RoleRegistration> TeamRoles(const setting::Cfg& cfg) {
  using namespace accesscontrol;
  // The creators are {"Admin"}, or {"Admin", "Editor"} when `EditorsCanAdmin` is set. The writer
  // role does not use this list, so the setting gives editors no rights over all teams here.
  std::vector<std::string> creators{"Admin"};
  if (cfg.EditorsCanAdmin) {
    creators.emplace_back("Editor");
  }
  return {
      {.Role = {.Name = "fixed:teams:creator",
                .DisplayName = "Team creator",
                .Description = "Create teams and read organisation users (required to manage the created teams).",
                .Group = "Teams",
                .Permissions =
                    ConcatPermissions({Allow({ActionTeamsCreate}), Allow({ActionOrgUsersRead}, ScopeUsersAll)})},
       .Grants = creators},
      {.Role = {.Name = "fixed:teams:writer",
                .DisplayName = "Team writer",
                .Description = "Create, read, write, or delete a team as well as controlling team memberships.",
                .Group = "Teams",
                .Permissions = ConcatPermissions(
                    {Allow({ActionTeamsCreate}), Allow({ActionTeamsDelete, ActionTeamsPermissionsRead,
                                                        ActionTeamsPermissionsWrite, ActionTeamsRead, ActionTeamsWrite},
                                                       ScopeTeamsAll)})},
       .Grants = {"Admin"}},
  };
}

// The two writing roles carry the same three actions and differ only in scope: Viewer gets
// annotations of the dashboard type, Editor gets all. Neither includes reading, which has its own
// role.
std::vector<RoleRegistration> AnnotationRoles() {
  using namespace accesscontrol;
  // The array behind this list lives as long as the variable, so both `Allow` calls below may read
  // it. Returned or stored beyond this function, the list would dangle.
  const std::initializer_list<std::string_view> write{ActionAnnotationsCreate, ActionAnnotationsDelete,
                                                      ActionAnnotationsWrite};
  return {
      {.Role = {.Name = "fixed:annotations:reader",
                .DisplayName = "Annotation reader",
                .Description = "Read annotations and tags",
                .Group = "Annotations",
                .Permissions = Allow({ActionAnnotationsRead}, AnnotationsAllScope)},
       .Grants = {"Viewer"}},
      {.Role = {.Name = "fixed:annotations.dashboard:writer",
                .DisplayName = "Dashboard annotation writer",
                .Description = "Update annotations associated with dashboards.",
                .Group = "Annotations",
                .Permissions = Allow(write, AnnotationsDashboardTypeScope)},
       .Grants = {"Viewer"}},
      {.Role = {.Name = "fixed:annotations:writer",
                .DisplayName = "Annotation writer",
                .Description = "Update all annotations.",
                .Group = "Annotations",
                .Permissions = Allow(write, AnnotationsAllScope)},
       .Grants = {"Editor"}},
  };
}

// Two kinds of scope meet here. Reading, changing and deleting name dashboards, but creating names
// the folder that the new dashboard goes into. So the creator is held to the general folder, while
// the writer may create in all folders.
std::vector<RoleRegistration> DashboardRoles() {
  using namespace dashboards;
  const std::string all = DashboardScopes.GetResourceAllScope();
  const std::string allFolders = FolderScopes.GetResourceAllScope();
  const auto read = Allow({ActionDashboardsRead}, all);
  return {
      {.Role = {.Name = "fixed:dashboards:creator",
                .DisplayName = "Dashboard creator",
                .Description = "Create dashboard in general folder.",
                .Group = "Dashboards",
                .Permissions = Allow({ActionFoldersRead, ActionDashboardsCreate},
                                     FolderScopes.GetResourceScopeUID(GeneralFolderUID))},
       .Grants = {"Editor"}},
      {.Role = {.Name = "fixed:dashboards:reader",
                .DisplayName = "Dashboard reader",
                .Description = "Read all dashboards.",
                .Group = "Dashboards",
                .Permissions = read},
       .Grants = {"Admin"}},
      {.Role = {.Name = "fixed:dashboards:writer",
                .DisplayName = "Dashboard writer",
                .Description = "Create, read, write or delete all dashboards and their permissions.",
                .Group = "Dashboards",
                .Permissions = ConcatPermissions(
                    {read, Allow({ActionDashboardsWrite, ActionDashboardsDelete}, all),
                     Allow({ActionDashboardsCreate}, allFolders),
                     Allow({ActionDashboardsPermissionsRead, ActionDashboardsPermissionsWrite}, all)})},
       .Grants = {"Admin"}},
  };
}

// Dashboard actions are scoped by folder here. The writer holds all six actions of
// `fixed:dashboards:writer`, reached through the folders that contain the dashboards.
std::vector<RoleRegistration> FolderRoles() {
  using namespace dashboards;
  // Here `all` means all folders; in `DashboardRoles` the same name means all dashboards.
  // Permissions moved between the two functions change their meaning.
  const std::string all = FolderScopes.GetResourceAllScope();
  const auto read = Allow({ActionFoldersRead, ActionDashboardsRead}, all);
  return {
      {.Role = {.Name = "fixed:folders:creator",
                .DisplayName = "Folder creator",
                .Description = "Create folders.",
                .Group = "Folders",
                .Permissions = Allow({ActionFoldersCreate})},
       .Grants = {"Editor"}},
      {.Role = {.Name = "fixed:folders:reader",
                .DisplayName = "Folder reader",
                .Description = "Read all folders and dashboards.",
                .Group = "Folders",
                .Permissions = read},
       .Grants = {"Admin"}},
      {.Role = {.Name = "fixed:folders:writer",
                .DisplayName = "Folder writer",
                .Description = "Create, read, write or delete all folders and dashboards and their permissions.",
                .Group = "Folders",
                .Permissions = ConcatPermissions(
                    {read, Allow({ActionFoldersCreate}),
                     Allow({ActionFoldersWrite, ActionFoldersDelete, ActionDashboardsWrite, ActionDashboardsDelete,
                            ActionDashboardsCreate, ActionDashboardsPermissionsRead, ActionDashboardsPermissionsWrite},
                           all)})},
       .Grants = {"Admin"}},
  };
}

// The writer contains the reader's list. Creating takes no scope because the key does not exist
// yet, while deleting covers all keys.
std::vector<RoleRegistration> APIKeyRoles() {
  using namespace accesscontrol;
  constexpr std::string_view all = "apikeys:*";
  const auto read = Allow({ActionAPIKeyRead}, all);
  return {
      {.Role = {.Name = "fixed:apikeys:reader",
                .DisplayName = "APIKeys reader",
                .Description = "Gives access to read api keys.",
                .Group = "API Keys",
                .Permissions = read},
       .Grants = {"Admin"}},
      {.Role = {.Name = "fixed:apikeys:writer",
                .DisplayName = "APIKeys writer",
                .Description = "Gives access to add and delete api keys.",
                .Group = "API Keys",
                .Permissions =
                    ConcatPermissions({read, Allow({ActionAPIKeyCreate}), Allow({ActionAPIKeyDelete}, all)})},
       .Grants = {"Admin"}},
  };
}

// Carries no read permission of its own; Admin, the only grantee, has that from
// `fixed:dashboards:reader`.
RoleRegistration PublicDashboardWriter() {
  return {.Role = {.Name = "fixed:dashboards.public:writer",
                   .DisplayName = "Public Dashboard writer",
                   .Description = "Create, write or disable a public dashboard.",
                   .Group = "Dashboards",
                   .Permissions = Allow({dashboards::ActionDashboardsPublicWrite},
                                        dashboards::DashboardScopes.GetResourceAllScope())},
          .Grants = {"Admin"}};
}

}  // namespace

// Lists the two single roles first, then the groups in the order written: 2 + 5 + 3 + 2 + 3 + 3 +
// 3 + 2 = 23 registrations. A new function takes effect only once it is called here. No two roles
// share a name, and a new one should keep to that.
Result<> DeclareFixedRoles(accesscontrol::Service& service, const setting::Cfg& cfg) {
  std::vector<RoleRegistration> roles{ProvisioningWriter(), PublicDashboardWriter()};
  // The braced list keeps its vectors alive until the loop ends. Its elements are const, so
  // registrations are copied out of them.
  for (const auto& group : {DataSourceRoles(cfg), OrganizationRoles(), TeamRoles(cfg), AnnotationRoles(),
                            DashboardRoles(), FolderRoles(), APIKeyRoles()}) {
    roles.insert(roles.end(), group.begin(), group.end());
  }
  // An error from the service goes back to the caller unchanged.
  return service.DeclareFixedRoles(std::move(roles));
}

}  // namespace lumeris::api
