#include "pkg/api/login/sign_in.h"
#include "pkg/login/authenticator.h"
#include "pkg/login/social/socialimpl/service.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/rendering.h"
#include "pkg/services/auth/authimpl/active_tokens.h"
#include "pkg/services/auth/authimpl/user_tokens.h"
#include "pkg/services/auth/jwt/auth.h"
#include "pkg/services/contexthandler/anonymous.h"
#include "pkg/services/contexthandler/api_key.h"
#include "pkg/services/contexthandler/auth_proxy.h"
#include "pkg/services/contexthandler/basic_auth.h"
#include "pkg/services/contexthandler/context_handler.h"
#include "pkg/services/contexthandler/jwt.h"
#include "pkg/services/contexthandler/render_key.h"
#include "pkg/services/contexthandler/session.h"
#include "pkg/services/ldap/groups.h"
#include "pkg/services/ldap/settings.h"
#include "pkg/services/login/authinfoservice/service.h"
#include "pkg/services/login/loginservice/service.h"
#include "pkg/services/loginattempt/loginattemptimpl/service.h"
#include "pkg/services/multildap/directory.h"
#include "pkg/services/oauthtoken/oauth_token.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {
namespace {

template <class Service>
Service* Make(Graph& graph, const typename Service::Services& services) {
  return graph.Keep(std::make_unique<Service>(services));
}

/// The first that handles a request wins.
std::vector<contexthandler::IdentityMethod*> IdentityMethods(Graph& graph) {
  using namespace contexthandler;
  const auto* authProxy = Make<authproxy::AuthProxy>(
      graph, {*graph.Cfg, *graph.RemoteCache, *graph.LoginService, *graph.SQLStore, *graph.LDAPConfig});
  return {
      Make<RenderKeyMethod>(graph, {*graph.Clock, *graph.Tracer, *graph.Rendering->Service, *graph.Users}),
      Make<JWTMethod>(graph, {*graph.Cfg, *graph.JWT, *graph.LoginService, *graph.Users, *graph.AuthInfo}),
      Make<APIKeyMethod>(graph, {*graph.Clock, *graph.Tracer, *graph.APIKeys, *graph.Users}),
      Make<BasicAuthMethod>(graph, {*graph.Cfg, *graph.Tracer, *graph.Authenticator, *graph.Users}),
      Make<AuthProxyMethod>(graph, {*graph.Cfg, *graph.Tracer, *authProxy}),
      Make<SessionMethod>(graph, {*graph.Cfg, *graph.Tracer, *graph.AuthTokens, *graph.Users}),
      Make<AnonymousMethod>(graph, {*graph.Cfg, *graph.Tracer, *graph.SQLStore}),
  };
}

}  // namespace

void WireSignInRecords(Graph& graph) {
  graph.ActiveTokens = graph.Keep(auth::ProvideActiveAuthTokenService(*graph.Cfg, *graph.SQLStore, *graph.Clock));
}

Result<> WireSignIn(Graph& graph) {
  auto* tokens = Make<auth::UserAuthTokenService>(graph, {.Cfg = *graph.Cfg,
                                                          .Clock = *graph.Clock,
                                                          .DB = *graph.SQLStore,
                                                          .ServerLock = *graph.ServerLock,
                                                          .RemoteCache = *graph.RemoteCache,
                                                          .Features = *graph.Toggles});
  graph.AuthTokens = tokens;
  graph.AuthTokenCleanup = tokens;

  auto* authInfo = Make<authinfoservice::Implementation>(graph, {.Cfg = *graph.Cfg,
                                                                 .Clock = *graph.Clock,
                                                                 .DB = *graph.SQLStore,
                                                                 .Secrets = *graph.Secrets,
                                                                 .AuthTokens = *graph.AuthTokens,
                                                                 .Users = *graph.Users});
  graph.AuthInfo = authInfo;
  graph.AuthInfoMetrics = authInfo;

  graph.LoginAttempts = graph.Keep(loginattempt::ProvideService(*graph.SQLStore, *graph.Clock));
  graph.LoginService = graph.Keep(loginservice::ProvideService({.Cfg = *graph.Cfg,
                                                                .SQLStore = *graph.SQLStore,
                                                                .Users = *graph.Users,
                                                                .Quotas = *graph.Quotas,
                                                                .AuthInfo = *graph.AuthInfo,
                                                                .Orgs = *graph.Orgs}));
  graph.LDAPConfig = graph.Keep(std::make_unique<ldap::ConfigFile>(*graph.Cfg));
  graph.LDAPGroups = graph.Keep(ldap::OSSGroups());
  auto* directory = graph.Keep(multildap::Directory(*graph.Cfg, *graph.LDAPConfig));
  graph.Authenticator = Make<login::Authenticator>(graph, {.Cfg = *graph.Cfg,
                                                           .Clock = *graph.Clock,
                                                           .LoginService = *graph.LoginService,
                                                           .LoginAttempts = *graph.LoginAttempts,
                                                           .Users = *graph.Users,
                                                           .Directory = *directory});
  graph.SignIn = Make<api::SignIn>(
      graph, {.Cfg = *graph.Cfg, .AuthTokens = *graph.AuthTokens, .Secrets = *graph.Secrets, .Users = *graph.Users});
  graph.Social = graph.Keep(social::ProvideService(*graph.Cfg, *graph.Clock));
  graph.OAuthTokens = Make<oauthtoken::OAuthTokenService>(graph, {.Clock = *graph.Clock,
                                                                  .Social = *graph.Social,
                                                                  .AuthInfo = *graph.AuthInfo,
                                                                  .ServerLock = *graph.ServerLock,
                                                                  .Lifetime = *graph.Lifetime});
  graph.JWT = graph.Keep(TRY(jwt::ProvideService(*graph.Cfg, *graph.RemoteCache, *graph.Clock)));
  graph.ContextHandler = graph.Keep(contexthandler::ContextHandler({.Cfg = *graph.Cfg,
                                                                    .Clock = *graph.Clock,
                                                                    .Tracer = *graph.Tracer,
                                                                    .Features = *graph.Toggles,
                                                                    .Users = *graph.Users},
                                                                   IdentityMethods(graph)));
  return {};
}

}  // namespace lumeris::wiring
