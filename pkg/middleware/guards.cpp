/*
 * Guards that decide from the request context whether a request may go on. A guard that is content
 * writes nothing; one that refuses writes the answer itself, as JSON for API requests and as a
 * redirect for pages. Most refusals end in `NotAuthorized`, which asks for a login, or in
 * `AccessForbidden`, which doesn't. Both first let `AnswerIdentityFailure` report a fault in
 * finding out who is asking.
 */
#include "pkg/middleware/guards.h"

#include <algorithm>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/middleware/cookies/cookies.h"
#include "pkg/models/req_context.h"
#include "pkg/models/user_token.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/quota/quota.h"
#include "pkg/services/team/team.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"

namespace lumeris::middleware {
namespace {

using models::ReqContext;
using roletype::RoleAdmin;
using roletype::RoleEditor;

const std::string& SubPath() {
  return setting::Process().AppSubUrl;
}

/// A JWT in the URL is a credential, and no cookie is to keep it.
std::string WithoutAuthToken(const std::string& target) {
  const auto [path, query, hasQuery] = text::Cut(target, "?");
  url::Values parameters;
  parameters.AddEncoded(query).Ignore();
  // Without the token the target is returned untouched, since encoding the query again could
  // change its spelling.
  if (!parameters.Has("auth_token")) {
    return target;
  }
  parameters.Del("auth_token");
  const std::string rest = parameters.Encode();
  // The question mark goes when nothing is left: "/d/1?auth_token=x" becomes "/d/1".
  return text::Concat(path, rest.empty() ? "" : "?", rest);
}

// An API client whose identity could not be established gets the server error first, as
// "Permission denied" would blame its rights for a fault.
void AccessForbidden(const ReqContext& context) {
  if (AnswerIdentityFailure(context)) {
    return;
  }
  if (context.IsApiRequest()) {
    context.JsonApiErr(http::StatusForbidden, "Permission denied");
  } else {
    context.Redirect(SubPath() + "/");
  }
}

void ForbidUnless(bool allowed, const ReqContext& context) {
  if (!allowed) {
    AccessForbidden(context);
  }
}

bool ShouldForceLogin(const url::Values& query) {
  // A missing or unreadable value counts as false.
  return text::ParseBool(query.Get("forceLogin")).Or(false);
}

// The login is settled first and the admin flag after it, so a visitor without a login is asked to
// sign in and not told that rights are missing. `RefuseRevokedSession` returns true once it has
// answered, which keeps `NotAuthorized` from writing a second answer.
void Authorize(const ReqContext& context, AuthOptions options) {
  const bool lacksLogin =
      options.ReqSignedIn && !context.IsSignedIn && (options.ReqNoAnonymous || !MayStayAnonymous(context));
  if (!lacksLogin) {
    ForbidUnless(!options.ReqZephrinAdmin || context.IsZephrinAdmin, context);
  } else if (!RefuseRevokedSession(context)) {
    NotAuthorized(context);
  }
}

bool IsEditorOrAdmin(const ReqContext& context) {
  return context.OrgRole == RoleEditor || context.OrgRole == RoleAdmin;
}

}  // namespace

// Anonymous access covers one organisation. With the context in organisation 1, `orgId=2` calls
// for a login, while `orgId=1`, 0 or an unreadable number doesn't.
bool MayStayAnonymous(const ReqContext& context) {
  if (!context.AllowAnonymous) {
    return false;
  }
  const url::Values query = context.Req().URL.Query();
  const int64_t orgID = text::ParseInt(query.Get("orgId")).Or(0);
  const bool asksForOtherOrg = orgID > 0 && orgID != context.OrgID;
  return !ShouldForceLogin(query) && !asksForOtherOrg;
}

// True means that the answer is written and the caller must stop. Page requests get false here,
// and their callers go on to redirect.
bool AnswerIdentityFailure(const ReqContext& context) {
  if (!context.IdentityFailure || !context.IsApiRequest()) {
    return false;
  }
  context.JsonApiErr(http::StatusInternalServerError, "Internal Server Error", context.IdentityFailure);
  return true;
}

// Remembers where to return after the login. Under the sub-path "/console",
// "/d/1?orgId=2&forceLogin=true" is kept as "/console/d/1?orgId=2".
void WriteRedirectCookie(const ReqContext& context) {
  std::string target = WithoutAuthToken(context.Req().RequestURI);
  if (!target.starts_with(SubPath())) {
    target = SubPath() + target;
  }
  // The form with "&" is removed first, since removing the bare one first would leave the "&"
  // behind. If the parameter stayed, the return after the login would demand another login.
  target = text::ReplaceAll(text::ReplaceAll(target, "&forceLogin=true", ""), "forceLogin=true", "");
  cookies::WriteCookie(context.Resp(), "redirect_to", url::QueryEscape(target), 0);
}

void NotAuthorized(const ReqContext& context) {
  if (AnswerIdentityFailure(context)) {
    return;
  }
  if (context.IsApiRequest()) {
    context.JsonApiErr(http::StatusUnauthorized, "Unauthorized");
  } else {
    // The cookie is a header, so it must be written before the redirect sends the answer.
    WriteRedirectCookie(context);
    context.Redirect(SubPath() + "/login");
  }
}

// Tells API clients that their session was revoked and what the limit of concurrent sessions is.
// Pages take the usual way to the login. False means that nothing was written.
bool RefuseRevokedSession(const ReqContext& context) {
  const auto* revoked = context.LookupTokenErr ? context.LookupTokenErr->As<models::TokenRevokedError>() : nullptr;
  if (revoked == nullptr) {
    return false;
  }
  if (context.IsApiRequest()) {
    const auto error =
        json::Value::Object({{"id", "ERR_TOKEN_REVOKED"}, {"maxConcurrentSessions", revoked->MaxConcurrentSessions}});
    context.JSON(http::StatusUnauthorized, json::Value::Object({{"message", "Token revoked"}, {"error", error}}));
  } else {
    NotAuthorized(context);
  }
  return true;
}

web::Handler Auth(AuthOptions options) {
  return [options](ReqContext& context) { Authorize(context, options); };
}

// The role must be in the list exactly: a higher role doesn't stand in for a lower one, and an
// empty list refuses everybody.
web::Handler RoleAuth(std::vector<roletype::RoleType> roles) {
  return [roles = std::move(roles)](ReqContext& context) {
    ForbidUnless(std::find(roles.begin(), roles.end(), context.OrgRole) != roles.end(), context);
  };
}

void RequireServerAdmin(ReqContext& context) {
  Authorize(context, {.ReqZephrinAdmin = true, .ReqSignedIn = true});
}

// Visitors who may stay anonymous pass as well; `RequireSignedInNoAnonymous` turns them away.
void RequireSignedIn(ReqContext& context) {
  Authorize(context, {.ReqSignedIn = true});
}

void RequireSignedInNoAnonymous(ReqContext& context) {
  Authorize(context, {.ReqSignedIn = true, .ReqNoAnonymous = true});
}

// Only the role counts here, so a visitor without a login who lacks it is refused as forbidden and
// not sent to the login.
void RequireEditorRole(ReqContext& context) {
  ForbidUnless(IsEditorOrAdmin(context), context);
}

void RequireOrgAdmin(ReqContext& context) {
  ForbidUnless(context.OrgRole == RoleAdmin, context);
}

void EnsureEditorOrViewerCanEdit(ReqContext& context) {
  ForbidUnless(context.IsZephrinAdmin || IsEditorOrAdmin(context) || setting::Process().ViewersCanEdit, context);
}

// The choice is made once, when the handler is created, and not for each request.
web::Handler AdminOrEditorAndFeatureEnabled(bool enabled) {
  return enabled ? RequireEditorRole : RequireOrgAdmin;
}

// Keeps a reference to `cfg`, which must outlive the handler; the mode is read at each request.
// Anonymous access doesn't help here, as only `IsSignedIn` is asked.
web::Handler SnapshotPublicModeOrSignedIn(const setting::Cfg& cfg) {
  return [&cfg](ReqContext& context) {
    if (!cfg.SnapshotPublicMode && !context.IsSignedIn) {
      NotAuthorized(context);
    }
  };
}

void ReqNotSignedIn(ReqContext& context) {
  if (context.IsSignedIn) {
    context.Redirect(SubPath() + "/");
  }
}

web::Handler NoAuth() {
  return [](ReqContext& context) {
    if (ShouldForceLogin(context.Req().URL.Query())) {
      NotAuthorized(context);
    }
  };
}

// The role is tested first because it needs no lookup, and teams are asked only when the folders
// gave no permission. A failed lookup is answered with 500 and never counts as permission. Both
// services must outlive the handler.
web::Handler OrgAdminDashOrFolderAdminOrTeamAdmin(dashboards::DashboardService& dashboards, team::Service& teams) {
  return [&dashboards, &teams](ReqContext& context) -> void {
    if (context.OrgRole == RoleAdmin) {
      return;
    }
    const bool isFolderAdmin =
        TRY_OR(dashboards.HasAdminPermissionInDashboardsOrFolders(context.Ctx(), context.User()),
               context.JsonApiErr(http::StatusInternalServerError, "Failed to check if user is a folder admin", error));
    if (isFolderAdmin) {
      return;
    }
    const bool isTeamAdmin =
        TRY_OR(teams.IsAdminOfTeams(context.Ctx(), context.User()),
               context.JsonApiErr(http::StatusInternalServerError, "Failed to check if user is a team admin", error));
    ForbidUnless(isTeamAdmin, context);
  };
}

// Works in two steps: the service is bound once, then each route names its target.
// `Quota(quotas)("user")` refuses with "user Quota reached" when the limit is met. `quotas` must
// outlive the handlers.
std::function<web::Handler(std::string target)> Quota(quota::Service& quotas) {
  return [&quotas](std::string target) -> web::Handler {
    return [&quotas, target = std::move(target)](ReqContext& context) -> void {
      const bool reached = TRY_OR(quotas.QuotaReached(context, target),
                                  context.JsonApiErr(http::StatusInternalServerError, "Failed to get quota", error));
      if (reached) {
        context.JsonApiErr(http::StatusForbidden, target + " Quota reached");
      }
    };
  };
}

}  // namespace lumeris::middleware
