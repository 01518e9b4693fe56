/*
 * Assembles the menu that a caller may see. GetNavTree goes through the sections in turn, checks
 * rights, settings and toggles for each, and leaves the links inside to a helper; the apps and the
 * administrative sections are built by other methods of the same class. The nodes are collected in
 * no particular order, since their weights carry the position. An error from the stars, the apps
 * or the administration fails the whole tree. The top navigation toggle changes ids, addresses and
 * nesting in several places, so the helpers must agree on it.
 */
#include "pkg/services/navtree/navtreeimpl/navtree.h"

#include <algorithm>

#include "base/os/environment.h"
#include "base/text/format.h"
#include "pkg/api/dtos/gravatar.h"
#include "pkg/models/dashboard_urls.h"
#include "pkg/models/req_context.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/navtree/navtreeimpl/service.h"
#include "pkg/services/star/star.h"
#include "pkg/setting/cfg.h"

namespace lumeris::navtree {
namespace {

using namespace accesscontrol;
using models::ReqContext;

// The weights of the nodes at the top.
constexpr int64_t WeightStarred = -2000;
// Smaller means further to the front: Dashboards at -1800 precede Explore at -1700. A node without
// a weight has 0 and comes behind all of these.
constexpr int64_t WeightDashboard = -1800;
constexpr int64_t WeightExplore = -1700;
constexpr int64_t WeightAlerting = -1600;
constexpr int64_t WeightDataConnections = -1500;
// The gap before this one is taken by the app plugins (-1400), Configuration (-1300) and Server
// admin (-1200).
constexpr int64_t WeightProfile = -1100;
constexpr int64_t WeightHelp = -1000;

// Bounds the lookups for one menu. It counts the stars tried, not those shown.
constexpr int MaxStarredTried = 51;

/// This edition comes without the help pages.
constexpr std::string_view DomesticEdition = "merevia_domestic";

// Moves the nodes out of its own copy, so a caller that hands its list over with std::move copies
// no subtrees.
void Append(std::vector<NavLink>& links, std::vector<NavLink> more) {
  std::ranges::move(more, std::back_inserter(links));
}

// Dividers share one id, so an id alone doesn't identify a node in the tree.
NavLink Divider() {
  return {.Id = "divider", .Text = "Divider", .Divider = true, .HideFromTabs = true};
}

}  // namespace

// Plain concatenation: the path must bring its leading slash. A server below "/sub" turns
// "/org/users" into "/sub/org/users", and an empty prefix leaves the path as it is.
std::string ServiceImpl::PageURL(std::string_view path) const {
  return services.Cfg.AppSubURL + std::string(path);
}

bool ServiceImpl::IsOn(std::string_view toggle) const {
  return services.Features.IsEnabled(toggle);
}

// Asked again at each use instead of being passed along, by the helpers as well as by GetNavTree.
bool ServiceImpl::HasTopnav() const {
  return IsOn(featuremgmt::FlagTopnav);
}

Result<std::vector<NavLink>> ServiceImpl::GetNavTree(ReqContext& c, bool hasEditPerm) {
  const setting::Cfg& cfg = services.Cfg;
  const AccessCheck hasAccess = HasAccess(services.AccessControl, c);
  std::vector<NavLink> tree;

  // The section appears even without a single star; EmptyMessageId then names the text to show in
  // its place.
  if (hasAccess(FallbackSignedIn, dashboards::ActionDashboardsRead)) {
    std::vector<NavLink> starred = TRY(BuildStarredItemsNavLinks(c));
    tree.push_back({.Id = "starred",
                    .Text = "Starred",
                    .Section = std::string(NavSectionCore),
                    .Icon = "star",
                    .SortWeight = WeightStarred,
                    .Children = std::move(starred),
                    .EmptyMessageId = "starred-empty"});
  }
  // Either right is enough, so a caller who may create dashboards but not read them still gets the
  // section.
  if (hasAccess(FallbackSignedIn, EvalAny(dashboards::ActionDashboardsRead, dashboards::ActionDashboardsCreate))) {
    // The id "dashboards/browse" exists in both layouts: here it names the section itself,
    // otherwise the Browse link that BuildDashboardNavLinks adds.
    tree.push_back({.Id = HasTopnav() ? "dashboards/browse" : "dashboards",
                    .Text = "Dashboards",
                    .Description = "Create and manage dashboards to visualize your data",
                    .Section = std::string(NavSectionCore),
                    .SubTitle = "Manage dashboards and folders",
                    .Icon = "apps",
                    .Url = PageURL("/dashboards"),
                    .SortWeight = WeightDashboard,
                    .Children = BuildDashboardNavLinks(c, hasEditPerm)});
  }
  // Viewers pass, too, when the configuration lets them edit.
  const auto mayExplore = [&cfg](const ReqContext& caller) {
    return FallbackOrgAdminOrEditor(caller) || cfg.ViewersCanEdit;
  };
  if (cfg.ExploreEnabled && hasAccess(mayExplore, datasources::ActionExplore)) {
    tree.push_back({.Id = "explore",
                    .Text = "Explore",
                    .Section = std::string(NavSectionCore),
                    .SubTitle = "Explore your data",
                    .Icon = "compass",
                    .Url = PageURL("/explore"),
                    .SortWeight = WeightExplore});
  }
  // An anonymous caller has no profile to show.
  if (cfg.ProfileEnabled && c.IsSignedIn) {
    tree.push_back(GetProfileNode(c));
  }
  // Legacy alerting goes first: with both kinds enabled only its node appears. A setting that was
  // never made counts as off.
  if (cfg.LegacyAlerting.Enabled.value_or(false)) {
    tree.push_back(AlertingNode("alerting-legacy", BuildLegacyAlertNavLinks(c)));
  } else if (cfg.UnifiedAlerting.IsEnabled() && !cfg.UnifiedAlerting.DisabledOrgs.contains(c.OrgID)) {
    // An organization can be excluded from unified alerting by its id. Unlike the legacy links,
    // these may all be refused, and then the node is left out.
    if (std::vector<NavLink> children = BuildAlertNavLinks(c, hasEditPerm); !children.empty()) {
      tree.push_back(AlertingNode("alerting", std::move(children)));
    }
  }
  // Depends on the toggle alone; the caller's rights aren't asked.
  if (IsOn(featuremgmt::FlagDataConnectionsConsole)) {
    tree.push_back(BuildDataConnectionsNavLink());
  }

  std::vector<NavLink> apps = TRY(GetAppLinks(c));
  // The top navigation gathers the apps under one node, which is there even when the list is empty
  // and, having no weight, sorts behind the weighted ones. Without it each app stands at the top
  // with its own weight.
  if (HasTopnav()) {
    tree.push_back({.Id = "apps",
                    .Text = "Apps",
                    .Description = "App plugins that extend the Lumeris experience",
                    .Section = std::string(NavSectionCore),
                    .Icon = "apps",
                    .Url = PageURL("/apps"),
                    .Children = std::move(apps)});
  } else {
    Append(tree, std::move(apps));
  }

  std::vector<NavLink> administration = TRY(BuildAdministration(c));
  if (IsOn(featuremgmt::FlagLivePipeline)) {
    tree.push_back(LiveNode());
  }
  Append(tree, std::move(administration));
  // The environment is read for each tree. Both the setting and the edition must allow the node.
  if (cfg.HelpEnabled && os::GetEnv("EDITION") != DomesticEdition) {
    tree.push_back(HelpNode(c));
  }
  return tree;
}

// Looks up each starred dashboard, drops what the caller may not view and sorts the rest by title.
// An error from the star service is passed on, while trouble with a single dashboard costs just
// its link.
Result<std::vector<NavLink>> ServiceImpl::BuildStarredItemsNavLinks(const ReqContext& c) const {
  const star::GetUserStarsResult stars = TRY(services.Stars.GetByUser(c.Ctx(), {.UserID = c.UserID}));
  std::vector<models::Dashboard> found;
  int tried = 0;
  for (const auto& [id, isStarred] : stars.UserStars) {
    // The counter rises before the comparison, so 51 stars are tried and the 52nd ends the loop.
    // Stars that lead nowhere use up their turn as well.
    if (++tried > MaxStarredTried) {
      break;
    }
    // The menu needs only title and address, so the dashboard's content isn't asked for. A failed
    // lookup skips the star, and a failed permission check below counts as a refusal.
    Result<models::Dashboard> dashboard =
        services.Dashboards.GetDashboard(c.Ctx(), {.Id = id, .OrgId = c.OrgID, .WithoutData = true});
    // Anybody may star any id, and a title tells something too.
    if (dashboard && services.Guardians.New(c.Ctx(), id, c.OrgID, c.User())->CanView().Or(false)) {
      found.push_back(std::move(*dashboard));
    }
  }
  // Sorting comes after the limit: with more stars than that, the order of UserStars and not the
  // alphabet decides which are tried.
  std::ranges::stable_sort(found, {}, &models::Dashboard::Title);

  std::vector<NavLink> links;
  for (const models::Dashboard& dashboard : found) {
    // A folder can be starred like a dashboard; IsFolder picks the matching kind of address.
    links.push_back({.Id = dashboard.Uid,
                     .Text = dashboard.Title,
                     .Url = models::GetDashboardFolderUrl(dashboard.IsFolder, dashboard.Uid, dashboard.Slug)});
  }
  return links;
}

// Lists the pages for looking at things first and, for callers who may edit, the links that create
// something after a divider.
std::vector<NavLink> ServiceImpl::BuildDashboardNavLinks(const ReqContext& c, bool hasEditPerm) const {
  const AccessCheck hasAccess = HasAccess(services.AccessControl, c);
  std::vector<NavLink> links;
  // With the top navigation the section itself is the browse page, and a link to it would be a
  // duplicate.
  if (!HasTopnav()) {
    links.push_back({.Id = "dashboards/browse", .Text = "Browse", .Icon = "sitemap", .Url = PageURL("/dashboards")});
  }
  links.push_back({.Id = "dashboards/playlists",
                   .Text = "Playlists",
                   .Description = "Groups of dashboards that are displayed in a sequence",
                   .Icon = "presentation-play",
                   .Url = PageURL("/playlists")});
  // Anonymous callers get neither snapshots nor library panels.
  if (c.IsSignedIn) {
    links.push_back({.Id = "dashboards/snapshots",
                     .Text = "Snapshots",
                     .Description = "Interactive, publically available, point-in-time representations of dashboards",
                     .Icon = "camera",
                     .Url = PageURL("/dashboard/snapshots")});
    links.push_back({.Id = "dashboards/library-panels",
                     .Text = "Library panels",
                     .Description = "Reusable panels that can be added to multiple dashboards",
                     .Icon = "library-panel",
                     .Url = PageURL("/library-panels")});
  }
  if (IsOn(featuremgmt::FlagScenes)) {
    links.push_back({.Id = "scenes", .Text = "Scenes", .Icon = "apps", .Url = PageURL("/scenes")});
  }
  // From here on there are only links for editing, so the divider isn't added for mere readers.
  if (!hasEditPerm) {
    return links;
  }

  // The return above has already settled hasEditPerm, which is why the role rule can agree to
  // everybody.
  const auto mayEdit = [](const ReqContext&) { return true; };
  const bool mayCreateDashboards = hasAccess(mayEdit, dashboards::ActionDashboardsCreate);
  links.push_back(Divider());
  if (mayCreateDashboards) {
    links.push_back({.Id = "dashboards/new",
                     .Text = "New dashboard",
                     .Icon = "plus",
                     .Url = PageURL("/dashboard/new"),
                     .HideFromTabs = true,
                     .ShowIconInNavbar = true});
  }
  // For folders the rule asks for the role of an admin or editor again; hasEditPerm alone doesn't
  // satisfy it.
  if (hasAccess(FallbackOrgAdminOrEditor, dashboards::ActionFoldersCreate)) {
    links.push_back({.Id = "dashboards/folder/new",
                     .Text = "New folder",
                     .SubTitle = "Create a new folder to organize your dashboards",
                     .Icon = "plus",
                     .Url = PageURL("/dashboards/folder/new"),
                     .HideFromTabs = true,
                     .ShowIconInNavbar = true});
  }
  // An import creates a dashboard, so it hangs on the same answer as the link for a new one.
  if (mayCreateDashboards) {
    links.push_back({.Id = "dashboards/import",
                     .Text = "Import",
                     .SubTitle = "Import dashboard from file or the public catalogue",
                     .Icon = "plus",
                     .Url = PageURL("/dashboard/import"),
                     .HideFromTabs = true,
                     .ShowIconInNavbar = true});
  }
  return links;
}

// Expects a signed-in caller, which GetNavTree checks before the call.
NavLink ServiceImpl::GetProfileNode(const ReqContext& c) const {
  const std::string name = c.NameOrFallback();
  // The login appears below the name only if it differs: "Ann Lee" with the login "ann" gets the
  // subtitle "ann", but a caller shown as "ann" gets none.
  NavLink profile{.Id = "profile",
                  .Text = name,
                  .Section = std::string(NavSectionConfig),
                  .SubTitle = c.Login != name ? c.Login : "",
                  .Img = dtos::GetGravatarUrl(services.Cfg, c.Email),
                  .Url = PageURL("/profile"),
                  .SortWeight = WeightProfile,
                  .RoundIcon = true};
  // Preferences leads to the same address as the profile node itself.
  profile.Children = {
      {.Id = "profile/settings", .Text = "Preferences", .Icon = "sliders-v-alt", .Url = PageURL("/profile")},
      {.Id = "profile/notifications",
       .Text = "Notification history",
       .Icon = "bell",
       .Url = PageURL("/profile/notifications")}};
  // Without the login form the link for changing the password is left out.
  if (!services.Cfg.DisableLoginForm) {
    profile.Children.push_back(
        {.Id = "profile/password", .Text = "Change password", .Icon = "lock", .Url = PageURL("/profile/password")});
  }
  // Signing out is an action and no page, so the link is kept out of the tabs.
  if (!services.Cfg.DisableSignoutMenu) {
    profile.Children.push_back({.Id = "sign-out",
                                .Text = "Sign out",
                                .Icon = "arrow-from-right",
                                .Url = PageURL("/logout"),
                                .Target = "_self",
                                .HideFromTabs = true});
  }
  return profile;
}

// Serves both kinds of alerting, which differ in id and links but share text, weight and address.
// The top navigation opens an overview page, the old layout goes straight to the list of rules.
NavLink ServiceImpl::AlertingNode(std::string_view id, std::vector<NavLink> children) const {
  return {.Id = std::string(id),
          .Text = "Alerting",
          .Description = "Learn about problems in your systems moments after they occur",
          .Section = std::string(NavSectionCore),
          .SubTitle = "Alert rules and notifications",
          .Icon = "bell",
          .Url = PageURL(HasTopnav() ? "/alerting" : "/alerting/list"),
          .SortWeight = WeightAlerting,
          .Children = std::move(children)};
}

// Returns at least the list of rules, so GetNavTree needn't test for an empty result as it does
// for unified alerting.
std::vector<NavLink> ServiceImpl::BuildLegacyAlertNavLinks(const ReqContext& c) const {
  std::vector<NavLink> links{
      {.Id = "alert-list", .Text = "Alert rules", .Icon = "list-ul", .Url = PageURL("/alerting/list")}};
  if (c.HasRole(roletype::RoleEditor)) {
    links.push_back({.Id = "channels",
                     .Text = "Notification channels",
                     .Icon = "comment-alt-share",
                     .Url = PageURL("/alerting/notifications")});
  }
  return links;
}

// Collects the links of unified alerting. The checks for rules, notifications and instances accept
// either the right to the own ones or the right to external ones. The result is empty if the
// caller passes none of the checks, which makes GetNavTree drop the section.
std::vector<NavLink> ServiceImpl::BuildAlertNavLinks(const ReqContext& c, bool hasEditPerm) const {
  const AccessCheck hasAccess = HasAccess(services.AccessControl, c);
  std::vector<NavLink> links;
  if (hasAccess(FallbackOrgViewer, EvalAny(ActionAlertingRuleRead, ActionAlertingRuleExternalRead))) {
    links.push_back({.Id = "alert-list",
                     .Text = "Alert rules",
                     .Description = "Rules that determine whether an alert will fire",
                     .Icon = "list-ul",
                     .Url = PageURL("/alerting/list")});
  }
  // Contact points and notification policies hang on one check, so they come and go together.
  if (hasAccess(FallbackOrgAdminOrEditor,
                EvalAny(ActionAlertingNotificationsRead, ActionAlertingNotificationsExternalRead))) {
    links.push_back({.Id = "receivers",
                     .Text = "Contact points",
                     .Description = "Decide how your contacts are notified when an alert fires",
                     .SubTitle = "Manage the settings of your contact points",
                     .Icon = "comment-alt-share",
                     .Url = PageURL("/alerting/notifications")});
    links.push_back({.Id = "am-routes",
                     .Text = "Notification policies",
                     .Description = "Determine how alerts are routed to contact points",
                     .Icon = "sitemap",
                     .Url = PageURL("/alerting/routes")});
  }
  if (hasAccess(FallbackOrgViewer, EvalAny(ActionAlertingInstanceRead, ActionAlertingInstancesExternalRead))) {
    links.push_back({.Id = "silences",
                     .Text = "Silences",
                     .Description = "Stop notifications from one or more alerting rules",
                     .Icon = "bell-slash",
                     .Url = PageURL("/alerting/silences")});
    links.push_back({.Id = "groups",
                     .Text = "Alert groups",
                     .Description = "See grouped alerts from an Alertmanager instance",
                     .Icon = "layer-group",
                     .Url = PageURL("/alerting/groups")});
  }
  // Asks for the exact role in the organization and not for a permission, so a permission granted
  // otherwise doesn't bring up this link.
  if (c.OrgRole == roletype::RoleAdmin) {
    links.push_back({.Id = "alerting-admin", .Text = "Admin", .Icon = "cog", .Url = PageURL("/alerting/admin")});
  }
  // Here hasEditPerm is itself the role rule, since no earlier return has tested it as in
  // BuildDashboardNavLinks.
  const auto mayEdit = [hasEditPerm](const ReqContext&) { return hasEditPerm; };
  if (hasAccess(mayEdit, EvalAny(ActionAlertingRuleCreate, ActionAlertingRuleExternalWrite))) {
    // The divider is added together with the link it sets apart, so it never ends the list.
    links.push_back(Divider());
    links.push_back({.Id = "alert",
                     .Text = "New alert rule",
                     .SubTitle = "Create an alert rule",
                     .Icon = "plus",
                     .Url = PageURL("/alerting/new"),
                     .HideFromTabs = true,
                     .ShowIconInNavbar = true});
  }
  return links;
}

// The children extend the section's address, which already holds the prefix: below "/sub" the
// plugins are at "/sub/data-connections/plugins". Passing such an address through PageURL again
// would double the prefix.
NavLink ServiceImpl::BuildDataConnectionsNavLink() const {
  const std::string url = PageURL("/data-connections");
  NavLink connections{.Id = "data-connections",
                      .Text = "Data Connections",
                      .Section = std::string(NavSectionCore),
                      .Icon = "link",
                      .Url = url,
                      .SortWeight = WeightDataConnections};
  connections.Children = {{.Id = "data-connections-datasources",
                           .Text = "Data sources",
                           .Description = "Add and configure data sources",
                           .Icon = "database",
                           .Url = url + "/datasources"},
                          {.Id = "data-connections-plugins",
                           .Text = "Plugins",
                           .Description = "Manage plugins",
                           .Icon = "plug",
                           .Url = url + "/plugins"},
                          {.Id = "data-connections-cloud-integrations",
                           .Text = "Cloud integrations",
                           .Description = "Manage your cloud integrations",
                           .Icon = "bolt",
                           .Url = url + "/cloud-integrations"}};
  return connections;
}

// Has no weight, so it sorts behind the weighted sections, although GetNavTree adds it before the
// administrative ones.
NavLink ServiceImpl::LiveNode() const {
  NavLink live{.Id = "live",
               .Text = "Live",
               .Section = std::string(NavSectionConfig),
               .SubTitle = "Event streaming",
               .Icon = "exchange-alt",
               .Url = PageURL("/live"),
               .HideFromTabs = true};
  // The status page shares the address of the section itself.
  live.Children = {
      {.Id = "live-status", .Text = "Status", .Icon = "exchange-alt", .Url = PageURL("/live")},
      {.Id = "live-pipeline", .Text = "Pipeline", .Icon = "arrow-to-right", .Url = PageURL("/live/pipeline")},
      {.Id = "live-cloud", .Text = "Cloud", .Icon = "cloud-upload", .Url = PageURL("/live/cloud")}};
  return live;
}

// Shows the running version in the subtitle, unless the configuration hides it from anonymous
// callers; whoever is signed in sees it in any case.
NavLink ServiceImpl::HelpNode(const ReqContext& c) const {
  const setting::Cfg& cfg = services.Cfg;
  const bool hidesVersion = cfg.AnonymousHideVersion && !c.IsSignedIn;
  // Version 1.2.3 built from commit abc123 reads as the application's name followed by "v1.2.3
  // (abc123)". The address "#" leads to no page: the help itself is reached through the child.
  NavLink help{.Id = "help",
               .Text = "Help",
               .Section = std::string(NavSectionConfig),
               .SubTitle = hidesVersion ? std::string(setting::ApplicationName)
                                        : text::Format("%s v%s (%s)", setting::ApplicationName, cfg.BuildVersion,
                                                       cfg.BuildCommit),
               .Icon = "question-circle",
               .Url = "#",
               .SortWeight = WeightHelp};
  // The address is relative and doesn't go through PageURL, so the browser resolves it against the
  // base of the page. It opens in a new tab.
  help.Children = {{.Text = "Documentation",
                    .Icon = "fa fa-fw fa-file",
                    .Url = "public/plugins/qzt-qj-app/help/index.html",
                    .Target = "_blank"}};
  return help;
}

// Each call makes a new instance, owned by the caller.
std::unique_ptr<Service> ProvideService(const Services& services) {
  return std::make_unique<ServiceImpl>(services);
}

}  // namespace lumeris::navtree
