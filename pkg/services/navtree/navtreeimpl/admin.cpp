/*
 * Builds the administrative part of the menu: a Configuration section for the organization and a
 * Server admin section for the whole installation. BuildAdministration takes their links from
 * SetupConfigNodes and BuildAdminNavLinks, which add a link when its access check, and in places a
 * toggle or setting, lets it through. A section without links is left out. With the top navigation
 * the server section moves into the other one. A failed lookup of the API keys fails the whole
 * call.
 */
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/models/req_context.h"
#include "pkg/plugins/accesscontrol.h"
#include "pkg/services/apikey/apikey.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/navtree/navtreeimpl/service.h"
#include "pkg/services/serviceaccounts/accesscontrol.h"
#include "pkg/services/serviceaccounts/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::navtree {
namespace {

using namespace accesscontrol;
using models::ReqContext;

// Lighter than Server admin, so Configuration stands before it; both fall between the app plugins
// (-1400) and the profile (-1100).
constexpr int64_t WeightConfig = -1300;
constexpr int64_t WeightAdmin = -1200;

}  // namespace

// Returns no, one or two sections. If there is a Configuration section it is the first, which the
// nesting below relies on.
Result<std::vector<NavLink>> ServiceImpl::BuildAdministration(ReqContext& c) const {
  std::vector<NavLink> sections;
  // The test for emptiness also protects front() below, as the section's address may be that of
  // its first link.
  if (std::vector<NavLink> children = TRY(SetupConfigNodes(c)); !children.empty()) {
    NavLink config{.Id = "cfg",
                   .Text = "Configuration",
                   .Section = std::string(NavSectionConfig),
                   .SubTitle = "Organization: " + c.OrgName,
                   .Icon = "cog",
                   .Url = HasTopnav() ? "/admin" : children.front().Url,
                   .SortWeight = WeightConfig};
    // Moved only after the address was read from the first child.
    config.Children = std::move(children);
    sections.push_back(std::move(config));
  }
  // This list can't fail: it asks for rights and settings but loads no records.
  std::vector<NavLink> children = BuildAdminNavLinks(c);
  if (children.empty()) {
    return sections;
  }
  NavLink admin{
      .Id = "admin",
      .Text = "Server admin",
      .Description = "Manage server-wide settings and access to resources such as organizations, users, and licenses",
      .Section = std::string(NavSectionConfig),
      .SubTitle = "Manage all users and orgs",
      .Icon = "shield",
      .Url = children.front().Url,
      .SortWeight = WeightAdmin,
      .HideFromTabs = true};
  admin.Children = std::move(children);
  // Without a Configuration section there is nothing to nest in, so the server section stays at
  // the top even with the top navigation.
  if (HasTopnav() && !sections.empty()) {
    // As a nested node it gets a page of its own instead of its first child's, and shows up among
    // the tabs. The outer section now covers both areas, hence its new name.
    admin.Url = "/admin/server";
    admin.HideFromTabs = false;
    sections.front().Text = "Administration";
    sections.front().Children.push_back(std::move(admin));
  } else {
    sections.push_back(std::move(admin));
  }
  return sections;
}

// The links appear in the order of the checks. Each check gets a rule based on the caller's role
// and the permission that the page asks for.
Result<std::vector<NavLink>> ServiceImpl::SetupConfigNodes(const ReqContext& c) const {
  const AccessCheck hasAccess = HasAccess(services.AccessControl, c);
  // Editors pass as well if the configuration lets them administer teams.
  const auto reqCanAdminTeams = [&cfg = services.Cfg](const ReqContext& caller) {
    return FallbackOrgAdmin(caller) || (cfg.EditorsCanAdmin && caller.OrgRole == roletype::RoleEditor);
  };
  const auto mayAdministerPlugins = [&cfg = services.Cfg](const ReqContext& caller) {
    return FallbackOrgAdmin(caller) || (cfg.PluginAdminEnabled && caller.IsZephrinAdmin);
  };
  // Looked up before any link is built: an error here leaves the caller without a menu.
  const bool hidesAPIKeys = TRY(HidesAPIKeys(c));

  std::vector<NavLink> links;
  if (hasAccess(FallbackOrgAdmin, datasources::ConfigurationPageAccess)) {
    links.push_back({.Id = "datasources",
                     .Text = "Data sources",
                     .Description = "Add and configure data sources",
                     .Icon = "database",
                     .Url = PageURL("/datasources")});
  }
  // The toggle is asked first; with it off nobody gets the link, whatever his rights.
  if (IsOn(featuremgmt::FlagCorrelations) && hasAccess(FallbackOrgAdmin, datasources::ActionRead)) {
    links.push_back({.Id = "correlations",
                     .Text = "Correlations",
                     .Description = "Add and configure correlations",
                     .Icon = "zq-glue",
                     .Url = PageURL("/datasources/correlations")});
  }
  if (hasAccess(FallbackOrgAdmin, ActionOrgUsersRead)) {
    links.push_back({.Id = "users",
                     .Text = "Users",
                     .Description = "Invite and assign roles to users",
                     .Icon = "user",
                     .Url = PageURL("/org/users")});
  }
  if (hasAccess(reqCanAdminTeams, TeamsPageAccess)) {
    links.push_back({.Id = "teams",
                     .Text = "Teams",
                     .Description = "Groups of users that have common dashboard and permission needs",
                     .Icon = "users-alt",
                     .Url = PageURL("/org/teams")});
  }
  // The role rule is asked on its own first, so whoever fulfils it gets the link even where the
  // permission check would refuse him.
  if (mayAdministerPlugins(c) || hasAccess(mayAdministerPlugins, plugins::AdminAccessEvaluator)) {
    links.push_back({.Id = "plugins",
                     .Text = "Plugins",
                     .Description = "Extend the Lumeris experience with plugins",
                     .Icon = "plug",
                     .Url = PageURL("/plugins")});
  }
  if (hasAccess(FallbackOrgAdmin, OrgPrefsPageAccess)) {
    links.push_back({.Id = "org-settings",
                     .Text = "Preferences",
                     .Description = "Manage preferences across an organization",
                     .Icon = "sliders-v-alt",
                     .Url = PageURL("/org")});
  }
  if (!hidesAPIKeys && hasAccess(FallbackOrgAdmin, APIKeyListAccess)) {
    links.push_back({.Id = "apikeys",
                     .Text = "API keys",
                     .Description = "Manage and create API keys that are used to interact with Lumeris HTTP APIs",
                     .Icon = "key-skeleton-alt",
                     .Url = PageURL("/org/apikeys")});
  }
  if (hasAccess(FallbackOrgAdmin, serviceaccounts::PageAccess)) {
    links.push_back({.Id = "serviceaccounts",
                     .Text = "Service accounts",
                     .Description = "Use service accounts to run automated workloads in Lumeris",
                     .Icon = "zq-service-account",
                     .Url = PageURL("/org/serviceaccounts")});
  }
  return links;
}

// The link is hidden only when the organization's flag is set and no key is left. With the flag
// set and two keys remaining the answer is false, so that the keys can still be managed.
Result<bool> ServiceImpl::HidesAPIKeys(const ReqContext& c) const {
  const Result<std::optional<std::string>> flag =
      services.KVStore.Get(c.Ctx(), c.OrgID, serviceaccounts::FlagNamespace, serviceaccounts::HideApiKeysFlag);
  // A failed read counts like a missing flag, and the link stays. A failure to list the keys, in
  // contrast, is passed on.
  if (flag.Or({}) != serviceaccounts::FlagSet) {
    return false;
  }
  return TRY(services.APIKeys.GetAllAPIKeys(c.Ctx(), c.OrgID)).empty();
}

// These links concern the whole server, so the role rule is that of the server admin throughout.
std::vector<NavLink> ServiceImpl::BuildAdminNavLinks(ReqContext& c) const {
  const AccessCheck hasAccess = HasAccess(services.AccessControl, c);
  // Used for the list of organizations alone; the other links go through hasAccess.
  const AccessCheck hasGlobalAccess = HasGlobalAccess(services.AccessControl, services.AccessService, c);
  std::vector<NavLink> links;
  if (hasAccess(FallbackServerAdmin, {ActionUsersRead, ScopeGlobalUsersAll})) {
    links.push_back({.Id = "global-users",
                     .Text = "Users",
                     .Description = "Manage and create users across the whole Lumeris server",
                     .Icon = "user",
                     .Url = PageURL("/admin/users")});
  }
  if (hasGlobalAccess(FallbackServerAdmin, OrgListAccess)) {
    links.push_back({.Id = "global-orgs",
                     .Text = "Organizations",
                     .Description = "Isolated instances of Lumeris running on the same server",
                     .Icon = "building",
                     .Url = PageURL("/admin/orgs")});
  }
  if (hasAccess(FallbackServerAdmin, ActionSettingsRead)) {
    links.push_back({.Id = "server-settings",
                     .Text = "Settings",
                     .Description = "View the settings defined in your Lumeris config",
                     .Icon = "sliders-v-alt",
                     .Url = PageURL("/admin/settings")});
    // Storage has no check of its own: it needs the toggle and the right to read the settings.
    if (IsOn(featuremgmt::FlagStorage)) {
      links.push_back({.Id = "storage",
                       .Text = "Storage",
                       .Description = "Manage file storage",
                       .Icon = "cube",
                       .Url = PageURL("/admin/storage")});
    }
  }
  // A server without LDAP doesn't offer its status page, not even to an admin.
  if (services.Cfg.LDAPEnabled && hasAccess(FallbackServerAdmin, ActionLDAPStatusRead)) {
    links.push_back({.Id = "ldap", .Text = "LDAP", .Icon = "book", .Url = PageURL("/admin/ldap")});
  }
  return links;
}

}  // namespace lumeris::navtree
