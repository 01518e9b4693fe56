#include "pkg/api/ldap/ldap_debug.h"
#include "pkg/api/login/login.h"
#include "pkg/api/oauth/login_oauth.h"
#include "pkg/api/usertoken/user_token.h"
#include "pkg/server/wiring/routes.h"

namespace lumeris::wiring {

void WireSignInRoutes(Graph& graph) {
  Serve<api::LoginAPI>(graph, {.Cfg = *graph.Cfg,
                               .Settings = *graph.SettingsProvider,
                               .Metrics = *graph.Metrics,
                               .Hooks = *graph.Hooks,
                               .Quotas = *graph.Quotas,
                               .Authenticator = *graph.Authenticator,
                               .SignIn = *graph.SignIn,
                               .AuthTokens = *graph.AuthTokens,
                               .AuthInfo = *graph.AuthInfo,
                               .Social = *graph.Social,
                               .IndexPage = *graph.IndexPage});
  Serve<api::OAuthLoginAPI>(graph, {.Cfg = *graph.Cfg,
                                    .Metrics = *graph.Metrics,
                                    .Hooks = *graph.Hooks,
                                    .Quotas = *graph.Quotas,
                                    .Social = *graph.Social,
                                    .Login = *graph.LoginService,
                                    .SignIn = *graph.SignIn});
  Serve<api::UserTokenAPI>(graph, {.Users = *graph.Users, .AuthTokens = *graph.AuthTokens});
  Serve<api::LDAPDebugAPI>(graph, {.Cfg = *graph.Cfg,
                                   .AccessControl = *graph.AccessControl,
                                   .LDAPConfig = *graph.LDAPConfig,
                                   .LDAPGroups = *graph.LDAPGroups,
                                   .Users = *graph.Users,
                                   .Orgs = *graph.Orgs,
                                   .Login = *graph.LoginService,
                                   .AuthInfo = *graph.AuthInfo,
                                   .AuthTokens = *graph.AuthTokens});
}

}  // namespace lumeris::wiring
