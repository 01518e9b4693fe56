/*
 * Registers the routes that all lead to `IndexPage::Index` and differ only in who may pass. Small
 * helpers, one for each kind of guard, put the checks before the shared handler. Those that take
 * an evaluator go by permissions when access control is on and by the role check given with it
 * when it is off. The page is the same behind each route, so these guards decide who can open an
 * address, not what the data behind it allows.
 */
#include "pkg/api/index/index_page.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/middleware/redirects.h"
#include "pkg/models/req_context.h"
#include "pkg/plugins/accesscontrol.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/serviceaccounts/accesscontrol.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using namespace accesscontrol;
using namespace middleware;

// Stands in for two guards where `authorize` takes a single one. The check of `Written` is needed
// because these are plain calls: after a redirect to the sign-in page, the second guard would
// otherwise answer the same request again.
void RequireSignedInAndCanEdit(models::ReqContext& c) {
  RequireSignedIn(c);
  if (!c.Resp().Written()) {
    EnsureEditorOrViewerCanEdit(c);
  }
}

}  // namespace

void IndexPage::RegisterRoutes(routing::RouteRegister& routes) const {
  const accesscontrol::Middleware authorize(services.AccessControl);
  const AuthorizeInOrgMiddleware authorizeInOrg(services.AccessControl, services.AccessService, services.Users);
  const web::Handler canAccessTeams = AdminOrEditorAndFeatureEnabled(services.Cfg.EditorsCanAdmin);
  const web::Handler redirectFromLegacyPanelEditURL = RedirectFromLegacyPanelEditURL(services.Cfg);
  // The handler holds a pointer to this object, which must therefore outlive the routes.
  const web::Handler index = routing::Wrap(this, &IndexPage::Index);

  // Adds no guard to the route, for pages that people must reach before they have an account or a
  // session.
  const auto open = [&](std::string_view pattern) { routes.Get(pattern, index); };
  const auto signedIn = [&](std::string_view pattern) { routes.Get(pattern, RequireSignedIn, index); };
  const auto serverAdmin = [&](std::string_view pattern) { routes.Get(pattern, RequireServerAdmin, index); };
  const auto orgAdmin = [&](std::string_view pattern, const Evaluator& evaluator) {
    routes.Get(pattern, authorize(RequireOrgAdmin, evaluator), index);
  };
  // For teams the fallback is wider than for other pages of the organisation: editors can pass too
  // if `EditorsCanAdmin` is set.
  const auto teams = [&](std::string_view pattern, const Evaluator& evaluator) {
    routes.Get(pattern, authorize(canAccessTeams, evaluator), index);
  };
  const auto administration = [&](std::string_view pattern, const Evaluator& evaluator) {
    routes.Get(pattern, authorize(RequireServerAdmin, evaluator), index);
  };
  // These pages concern organisations as a whole, so the permission is looked up in the global
  // organisation and not in the one the caller is working in.
  const auto allOrgs = [&](std::string_view pattern, const Evaluator& evaluator) {
    routes.Get(pattern, authorizeInOrg(RequireServerAdmin, UseGlobalOrg, evaluator), index);
  };

  signedIn("/");
  open("/invite/:code");
  open("/verify");
  open("/signup");
  routes.Get("/user/password/send-reset-email", ReqNotSignedIn, index);
  open("/user/password/reset");
  routes.Get("/profile/", RequireSignedInNoAnonymous, index);
  routes.Get("/profile/password", RequireSignedInNoAnonymous, index);
  signedIn("/styleguide");

  orgAdmin("/org/", OrgPrefsPageAccess);
  allOrgs("/org/new", OrgCreationAccess);
  orgAdmin("/org/users", ActionOrgUsersRead);
  // Has no evaluator, so the role in the organisation decides here even with access control on.
  routes.Get("/org/users/new", RequireOrgAdmin, index);
  orgAdmin("/org/users/invite", ActionOrgUsersAdd);
  teams("/org/teams", ActionTeamsRead);
  teams("/org/teams/edit/*", TeamEditAccess);
  teams("/org/teams/new", ActionTeamsCreate);
  orgAdmin("/org/serviceaccounts", serviceaccounts::ActionRead);
  orgAdmin("/org/serviceaccounts/:serviceAccountId", serviceaccounts::ActionRead);
  orgAdmin("/org/apikeys/", APIKeyListAccess);

  namespace ds = datasources;
  orgAdmin("/datasources/", ds::ConfigurationPageAccess);
  orgAdmin("/datasources/new", EvalAll(ds::ActionRead, ds::ActionCreate));
  // Needs both permissions: being able to read a data source is not enough to open its editor.
  orgAdmin("/datasources/edit/*", EvalAll(ds::ActionRead, ds::ActionWrite));
  orgAdmin("/datasources/correlations", ds::ActionRead);
  routes.Get("/explore", authorize(RequireSignedInAndCanEdit, ds::ActionExplore), index);

  serverAdmin("/configuration");
  serverAdmin("/admin");
  administration("/admin/settings", ActionSettingsRead);
  // The list shows every user, so the permission must cover all of them. The page of a single user
  // below names no scope.
  administration("/admin/users", {ActionUsersRead, ScopeGlobalUsersAll});
  administration("/admin/users/create", ActionUsersCreate);
  administration("/admin/users/edit/:id", ActionUsersRead);
  allOrgs("/admin/orgs", OrgListAccess);
  allOrgs("/admin/orgs/edit/:id", OrgListAccess);
  administration("/admin/stats", ActionServerStatsRead);
  serverAdmin("/admin/storage/*");
  administration("/admin/ldap", ActionLDAPStatusRead);
  serverAdmin("/live");
  serverAdmin("/live/pipeline");
  serverAdmin("/live/cloud");

  signedIn("/plugins");
  signedIn("/plugins/:id/");
  signedIn("/plugins/:id/edit");
  signedIn("/plugins/:id/page/:page");
  // The scope is filled in from the address: for "/a/my-app/settings" the caller needs access to
  // the app "my-app", and access to another app doesn't help. Both patterns below share it, with
  // and without a path after the ID.
  const web::Handler mayOpenApp =
      authorize(RequireSignedIn, {plugins::ActionAppAccess, plugins::Scopes.GetResourceScope(Parameter(":id"))});
  routes.Get("/a/:id/*", mayOpenApp, index);
  routes.Get("/a/:id", mayOpenApp, index);

  // The order matters: the caller must be signed in before an old panel address is redirected, and
  // the redirect must come before the page is built.
  routes.Get("/d/:uid/:slug", RequireSignedIn, redirectFromLegacyPanelEditURL, index);
  routes.Get("/d/:uid", RequireSignedIn, redirectFromLegacyPanelEditURL, index);
  signedIn("/d-solo/:uid/:slug");
  signedIn("/d-solo/:uid");
  signedIn("/dashboard/import/");
  signedIn("/dashboard/new");
  signedIn("/dashboard/script/*");
  signedIn("/dashboard-solo/script/*");
  signedIn("/import/dashboard");
  signedIn("/dashboards/");
  signedIn("/dashboards/*");
  // Read once, while routes are added; switching the feature later doesn't add or remove the
  // route.
  if (services.Features.IsEnabled(featuremgmt::FlagDashboardsFromStorage)) {
    signedIn("/g/*");
  }
  open("/dashboard-solo/snapshot/*");
  routes.Get("/dashboard/snapshot/*", NoAuth(), index);
  signedIn("/dashboard/snapshots/");
  signedIn("/playlists/");
  signedIn("/playlists/*");
  signedIn("/alerting/");
  signedIn("/alerting/*");
}

}  // namespace lumeris::api
