/*
 * Registers the HTTP routes for organisations, users, teams, keys, preferences, quotas and server
 * administration. Serve builds each area from services already in the graph, leaves the object
 * with the graph and lets it add its own routes. No area made here is passed to another, so they
 * meet only in the services they share. The feature flag listing is the exception: it is routed by
 * hand, and only while its toggle is on.
 */
#include "pkg/api/admin/admin.h"
#include "pkg/api/admin/encryption.h"
#include "pkg/api/admin_users/admin_users.h"
#include "pkg/api/apikey/apikey.h"
#include "pkg/api/org/invites.h"
#include "pkg/api/org/members.h"
#include "pkg/api/org/orgs.h"
#include "pkg/api/preferences/preferences.h"
#include "pkg/api/quota/quota.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/signup/password_reset.h"
#include "pkg/api/signup/signup.h"
#include "pkg/api/team/team.h"
#include "pkg/api/user/user.h"
#include "pkg/middleware/guards.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/featuremgmt/featuremgmtimpl/manager.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {

// The services below are dereferenced on the spot with no null check, so they all have to be set
// in the graph before this is called.
void WireAccountRoutes(Graph& graph) {
  // Designated initialisers must follow the order in which Services declares its fields, so a new
  // service goes in at its declared place and not simply at the end.
  Serve<api::OrgsAPI>(graph, {.Cfg = *graph.Cfg,
                              .Metrics = *graph.Metrics,
                              .AccessControl = *graph.AccessControl,
                              .AccessService = *graph.AccessService,
                              .Quotas = *graph.Quotas,
                              .Users = *graph.Users,
                              .Orgs = *graph.Orgs});
  // The one graph.SQLStore goes out under several field names: SQLStore here and for teams, DB for
  // sign-up, Store for quotas and administration.
  Serve<api::OrgMembersAPI>(graph, {.Cfg = *graph.Cfg,
                                    .AccessControl = *graph.AccessControl,
                                    .AccessService = *graph.AccessService,
                                    .Quotas = *graph.Quotas,
                                    .Dashboards = *graph.Dashboards,
                                    .Teams = *graph.Teams,
                                    .Users = *graph.Users,
                                    .SQLStore = *graph.SQLStore});
  // Invites and sign-up receive the same TempUsers object, so a change to that service reaches
  // both.
  Serve<api::OrgInvitesAPI>(graph, {.Cfg = *graph.Cfg,
                                    .AccessControl = *graph.AccessControl,
                                    .Quotas = *graph.Quotas,
                                    .Users = *graph.Users,
                                    .Orgs = *graph.Orgs,
                                    .TempUsers = *graph.TempUsers,
                                    .Notifications = *graph.Notifications});
  Serve<api::SignUpAPI>(graph, {.Cfg = *graph.Cfg,
                                .Clock = *graph.Clock,
                                .Metrics = *graph.Metrics,
                                .Bus = *graph.Bus,
                                .DB = *graph.SQLStore,
                                .Quotas = *graph.Quotas,
                                .Users = *graph.Users,
                                .Orgs = *graph.Orgs,
                                .TempUsers = *graph.TempUsers,
                                .Login = *graph.LoginService,
                                .SignIn = *graph.SignIn});
  // Password resets, like sign-up and the encryption area, are not handed AccessControl; a
  // permission check there would first need the service added to their Services.
  Serve<api::PasswordResetAPI>(
      graph,
      {.Cfg = *graph.Cfg, .Users = *graph.Users, .AuthInfo = *graph.AuthInfo, .PasswordResets = *graph.PasswordResets});
  // IndexPage is the pointer that WireShellRoutes stores in the graph. Calling this function
  // before that one would dereference a page that has not been made.
  Serve<api::UserAPI>(graph, {.Cfg = *graph.Cfg,
                              .AccessControl = *graph.AccessControl,
                              .Users = *graph.Users,
                              .Orgs = *graph.Orgs,
                              .Teams = *graph.Teams,
                              .AuthInfo = *graph.AuthInfo,
                              .UserSearch = *graph.UserSearch,
                              .IndexPage = *graph.IndexPage});
  Serve<api::TeamAPI>(graph, {.Cfg = *graph.Cfg,
                              .AccessControl = *graph.AccessControl,
                              .AccessService = *graph.AccessService,
                              .TeamPermissions = *graph.TeamPermissions,
                              .Teams = *graph.Teams,
                              .TeamGuardian = *graph.TeamGuardian,
                              .SQLStore = *graph.SQLStore,
                              .Preferences = *graph.Preferences,
                              .Dashboards = *graph.Dashboards});
  Serve<api::PreferencesAPI>(
      graph,
      {.AccessControl = *graph.AccessControl, .Preferences = *graph.Preferences, .Dashboards = *graph.Dashboards});
  Serve<api::QuotaAPI>(graph, {.Cfg = *graph.Cfg,
                               .AccessControl = *graph.AccessControl,
                               .AccessService = *graph.AccessService,
                               .Users = *graph.Users,
                               .Store = *graph.SQLStore});
  Serve<api::APIKeyAPI>(
      graph,
      {.Cfg = *graph.Cfg, .AccessControl = *graph.AccessControl, .Quotas = *graph.Quotas, .APIKeys = *graph.APIKeys});
  Serve<api::AdminAPI>(
      graph, {.AccessControl = *graph.AccessControl, .Settings = *graph.SettingsProvider, .Store = *graph.SQLStore});
  // The toggle is read once, while wiring. With it off the path is not registered here at all, and
  // switching it later changes nothing until the routes are wired again.
  if (graph.Toggles->IsEnabled(featuremgmt::FlagShowFeatureFlagsInUI)) {
    // authorize is a local that ends with this block, so the guard it returns for the route must
    // not depend on it afterwards.
    const accesscontrol::Middleware authorize(*graph.AccessControl);
    // Serve does not fit here, since FeatureManager already belongs to the graph and supplies a
    // single handler. The &* turns the graph's handle into the plain pointer that Wrap is given,
    // so the manager has to live as long as the route can be called.
    graph.RouteRegister->Get("/api/admin/settings/features",
                             authorize(middleware::RequireServerAdmin, accesscontrol::ActionSettingsRead),
                             routing::Wrap(&*graph.FeatureManager, &featuremgmt::FeatureManager::HandleGetSettings));
  }
  // Two names are easy to swap: Migrator comes from SecretsMigrator, while Migrations comes from
  // SecretMigrations.
  Serve<api::AdminEncryptionAPI>(graph, {.Lifetime = *graph.Lifetime,
                                         .Secrets = *graph.Secrets,
                                         .Migrator = *graph.SecretsMigrator,
                                         .SecretsPlugins = *graph.SecretsPlugins,
                                         .SecretsPlugin = *graph.SecretsPlugin,
                                         .SecretsStore = *graph.SecretsStore,
                                         .Migrations = *graph.SecretMigrations});
  Serve<api::AdminUsersAPI>(graph, {.Metrics = *graph.Metrics,
                                    .AccessControl = *graph.AccessControl,
                                    .Login = *graph.LoginService,
                                    .AuthInfo = *graph.AuthInfo,
                                    .Users = *graph.Users,
                                    .AuthTokens = *graph.AuthTokens});
}

}  // namespace lumeris::wiring
