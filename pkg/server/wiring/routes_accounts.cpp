#include "pkg/api/org/invites.h"
#include "pkg/api/org/members.h"
#include "pkg/api/org/orgs.h"
#include "pkg/api/signup/password_reset.h"
#include "pkg/api/signup/signup.h"
#include "pkg/server/wiring/routes.h"

namespace lumeris::wiring {

void WireAccountRoutes(Graph& graph) {
  Serve<api::OrgsAPI>(graph, {.Cfg = *graph.Cfg,
                              .Metrics = *graph.Metrics,
                              .AccessControl = *graph.AccessControl,
                              .AccessService = *graph.AccessService,
                              .Quotas = *graph.Quotas,
                              .Users = *graph.Users,
                              .Orgs = *graph.Orgs});
  Serve<api::OrgMembersAPI>(graph, {.Cfg = *graph.Cfg,
                                    .AccessControl = *graph.AccessControl,
                                    .AccessService = *graph.AccessService,
                                    .Quotas = *graph.Quotas,
                                    .Dashboards = *graph.Dashboards,
                                    .Teams = *graph.Teams,
                                    .Users = *graph.Users,
                                    .SQLStore = *graph.SQLStore});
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
                                .Quotas = *graph.Quotas,
                                .Users = *graph.Users,
                                .Orgs = *graph.Orgs,
                                .TempUsers = *graph.TempUsers,
                                .Login = *graph.LoginService,
                                .SignIn = *graph.SignIn});
  Serve<api::PasswordResetAPI>(
      graph,
      {.Cfg = *graph.Cfg, .Users = *graph.Users, .AuthInfo = *graph.AuthInfo, .PasswordResets = *graph.PasswordResets});
}

}  // namespace lumeris::wiring
