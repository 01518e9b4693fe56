#pragma once

#include <string>
#include <vector>

#include "pkg/models/roletype/roletype.h"
#include "pkg/web/handler.h"

namespace lumeris::dashboards {
class DashboardService;
}

namespace lumeris::quota {
class Service;
}

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::team {
class Service;
}

// Guards stand before a route's handler and either write nothing, or refuse: an API request with 401 or 403 and
// JSON, a page with a redirect to the login or the home page. The services and settings must outlive them.
namespace lumeris::middleware {

struct AuthOptions {
  bool ReqZephrinAdmin = false;
  bool ReqSignedIn = false;
  /// Without it an anonymous visitor counts as signed in, unless the URL forces a login or names another organisation.
  bool ReqNoAnonymous = false;
};

web::Handler Auth(AuthOptions options);

/// The caller has exactly one of the roles. Higher roles and server administrators get nothing for free.
web::Handler RoleAuth(std::vector<roletype::RoleType> roles);

void RequireServerAdmin(models::ReqContext& context);
void RequireSignedIn(models::ReqContext& context);
void RequireSignedInNoAnonymous(models::ReqContext& context);
void RequireEditorRole(models::ReqContext& context);
void RequireOrgAdmin(models::ReqContext& context);

/// Editors and administrators of either kind, or everybody where viewers may edit.
void EnsureEditorOrViewerCanEdit(models::ReqContext& context);

/// Administrators of the organisation, and editors when `enabled`.
web::Handler AdminOrEditorAndFeatureEnabled(bool enabled);

web::Handler SnapshotPublicModeOrSignedIn(const setting::Cfg& cfg);

/// Sends those who are signed in to the home page.
void ReqNotSignedIn(models::ReqContext& context);

/// Everybody, unless the URL forces a login.
web::Handler NoAuth();

/// Administrators of the organisation, or of at least one dashboard, folder or team in it.
web::Handler OrgAdminDashOrFolderAdminOrTeamAdmin(dashboards::DashboardService& dashboards, team::Service& teams);

/// Makes guards that answer 403 once the quota of a target, such as "dashboard", is used up.
std::function<web::Handler(std::string target)> Quota(quota::Service& quotas);

// What other guards are made of.

/// Whether anonymous access applies, and the URL neither forces a login nor names another organisation.
bool MayStayAnonymous(const models::ReqContext& context);

/// Answers an API request with 500 if the look-up of its session has failed, and tells whether it did. Whoever refuses
/// a request asks this first: the caller may well be signed in, and a front end takes a 401 for the end of the session.
bool AnswerIdentityFailure(const models::ReqContext& context);

/// Has the next login lead back to the requested page, without the parameter that would force another one.
void WriteRedirectCookie(const models::ReqContext& context);

/// Asks for a login: with 401, or with a redirect to the login page and a cookie that leads back from there.
void NotAuthorized(const models::ReqContext& context);

/// Asks for a login, with the reason, if the caller's session has been revoked. Tells whether it did.
bool RefuseRevokedSession(const models::ReqContext& context);

}  // namespace lumeris::middleware
