/*
 * Makes the handlers that let a request go on to its route or answer it with a denial. A guard
 * parses the templates in its scopes once, when it is made; each request then fills in its
 * organisation and URL parameters and has the result evaluated. A guard writes no answer when the
 * user passes. If the evaluation fails, the request is denied as if the permission were missing.
 * For another organisation, a copy of the caller is first given the role, teams and permissions
 * held there, and that copy is evaluated.
 */
#include "pkg/services/accesscontrol/middleware.h"

#include "base/text/numbers.h"
#include "base/tmpl/template.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/errors.h"
#include "pkg/models/req_context.h"
#include "pkg/models/user.h"
#include "pkg/services/accesscontrol/permissions.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/process.h"
#include "pkg/util/encoding.h"

namespace lumeris::accesscontrol {
namespace {

using models::ReqContext;

/// What the template in a scope sees.
struct ScopeParams {
  int64_t OrgID = 0;
  std::map<std::string, std::string> URLParams;
};
DESCRIBE(ScopeParams, FIELD(OrgID), FIELD(URLParams));

struct Denial {
  std::string Title = "Access denied";
  std::string Message;
  std::string AccessErrorID;
};
DESCRIBE(Denial, FIELD(Title, .json = "title"), FIELD(Message, .json = "message"),
         FIELD(AccessErrorID, .json = "accessErrorId"));

/// Lets an administrator find in the log the denial that a user reports.
std::string NewAccessErrorID() {
  return "ACE" + util::GetRandomString(10, "0123456789");
}

// A request gets one answer, so the function returns as soon as one has been given. The needed
// permissions and the id appear only in the JSON for API requests, not in the redirect of a page.
void AnswerDenied(const ReqContext& c, std::string_view needed, const std::string& accessErrorID) {
  if (middleware::AnswerIdentityFailure(c)) {
    return;
  }
  if (!c.IsApiRequest()) {
    c.Redirect(setting::Process().AppSubUrl + "/");
    return;
  }
  const std::string message =
      text::Format("You'll need additional permissions to perform this action. Permissions needed: %s", needed);
  c.JSON(http::StatusForbidden, Denial{.Message = message, .AccessErrorID = accessErrorID});
}

// The log gets the scopes as well, the user only the actions: "action:teams:read
// scopes:teams:id:6" against "teams:read".
void Deny(const ReqContext& c, const Evaluator& evaluator) {
  const std::string id = NewAccessErrorID();
  c.Logger.Info("Access denied", "userID", c.UserID, "accessErrorID", id, "permissions", evaluator.GoString());
  AnswerDenied(c, evaluator.String(), id);
}

// Looks first whether the client has left, so that a cancelled request isn't logged as an error.
// `needed` stays empty when the failure comes before the evaluator was filled.
void DenyAfterFailure(const ReqContext& c, const Error& error, std::string_view needed = "") {
  if (c.AnswerIfClientLeft(error)) {
    return;
  }
  const std::string id = NewAccessErrorID();
  c.Logger.Error("Error from access control system", "error", error, "accessErrorID", id);
  AnswerDenied(c, needed, id);
}

/// The evaluator of a route, with the templates in its scopes parsed once for all requests.
class RouteEvaluator {
 public:
  RouteEvaluator(AccessControl& accessControl, const Evaluator& evaluator)
      : accessControl(accessControl), evaluator(evaluator) {
    for (const std::string& scope : evaluator.Scopes()) {
      // A template that can't be parsed is kept as an error beside the good ones. It comes out in
      // FillScopes, so that only requests to this route fail.
      if (scope.contains("{{")) {
        templates.emplace(scope, Parse(scope));
      }
    }
  }

  /// Writes nothing if the user passes.
  void Authorize(const ReqContext& c, user::SignedInUser& user) const {
    // Without templates, the evaluator is the same for all requests and needs no copy.
    if (templates.empty()) {
      Decide(c, user, evaluator);
      return;
    }
    const Evaluator filled = TRY_OR(FillScopes(c, user.OrgID),
                                    c.JsonApiErr(http::StatusInternalServerError, "Internal server error", error));
    Decide(c, user, filled);
  }

 private:
  static Result<tmpl::Set> Parse(std::string_view scope) {
    tmpl::Set parsed;
    TRY(parsed.Parse("scope", scope));
    return parsed;
  }

  Result<Evaluator> FillScopes(const ReqContext& c, int64_t orgID) const {
    const web::RouteParams& routeParams = web::Params(c.Req());
    const ScopeParams params{orgID, {routeParams.begin(), routeParams.end()}};
    const auto fill = [&](const Context&, const std::string& scope) -> Result<std::vector<std::string>> {
      // Only scopes with a template have an entry; the others stay as they are.
      const auto found = templates.find(scope);
      if (found == templates.end()) {
        return std::vector{scope};
      }
      TRY(found->second.Status());
      // The result isn't parsed again: a parameter with the text "{{5}}" stays that text.
      std::string filled = TRY(found->second->Render("scope", tmpl::Value::Of(params)));
      return std::vector{std::move(filled)};
    };
    return evaluator.MutateScopes(c.Ctx(), fill);
  }

  void Decide(const ReqContext& c, user::SignedInUser& user, const Evaluator& filled) const {
    // The user is passed as changeable, so permissions that the evaluation reads anew can stay
    // with it for the rest of the request.
    if (!TRY_OR(accessControl.EvaluateAnew(c.Ctx(), user, filled), DenyAfterFailure(c, error, filled.String()))) {
      Deny(c, filled);
    }
  }

  AccessControl& accessControl;
  // A copy, because the guard outlives the argument it was made from.
  Evaluator evaluator;
  std::map<std::string, Result<tmpl::Set>> templates;  ///< By their texts.
};

/// The caller as a member of another organisation, with the permissions there.
Result<user::SignedInUser> CallerIn(int64_t orgID, const ReqContext& c, Service& service, user::Service& users) {
  user::SignedInUser caller = InGlobalOrg(c.User());
  if (orgID != GlobalOrgID) {
    user::SignedInUser member = TRY(users.GetSignedInUserWithCacheCtx(c.Ctx(), {.UserId = c.UserID, .OrgId = orgID}));
    // Role and teams change together with the organisation; otherwise an Admin at home would count
    // as Admin in the target too.
    caller.OrgID = member.OrgID;
    caller.OrgName = std::move(member.OrgName);
    caller.OrgRole = std::move(member.OrgRole);
    caller.Teams = std::move(member.Teams);
  }
  // What the request already holds for the target isn't loaded again, for example when the target
  // is the caller's current organisation.
  if (!c.Permissions.contains(caller.OrgID)) {
    caller.Permissions[caller.OrgID] = TRY(service.GetUserPermissions(c.Ctx(), caller));
  }
  return caller;
}

}  // namespace

web::Handler Middleware::operator()(web::Handler fallback, const Evaluator& evaluator) const {
  if (accessControl.IsDisabled()) {
    return fallback;
  }
  // Shared and const: copies of the handler use the same parsed templates, and no request can
  // change them.
  return [route = std::make_shared<const RouteEvaluator>(accessControl, evaluator)](ReqContext& c) {
    if (c.AllowAnonymous && !c.IsSignedIn && !middleware::MayStayAnonymous(c)) {
      middleware::NotAuthorized(c);
    } else if (!middleware::RefuseRevokedSession(c)) {
      route->Authorize(c, c.User());
    }
  };
}

Result<int64_t> UseOrgFromContextParams(const ReqContext& c) {
  // A missing parameter and one that isn't a number become 0, and so end in the same refusal as
  // "0" itself.
  const int64_t orgID = text::ParseInt(web::Params(c.Req())[":orgId"]).Or(0);
  // For a negative id the look-up of the caller would return the role in the caller's own organisation.
  if (orgID <= 0) {
    return models::ErrOrganizationNotFound;
  }
  return orgID;
}

Result<int64_t> UseGlobalOrg(const ReqContext& /*c*/) {
  return GlobalOrgID;
}

web::Handler AuthorizeInOrgMiddleware::operator()(web::Handler fallback, OrgIDGetter targetOrg,
                                                  const Evaluator& evaluator) const {
  if (accessControl.IsDisabled()) {
    return fallback;
  }
  // Binds the services themselves and not `this`, so the middleware object may be gone when a
  // request comes.
  return [&service = service, &users = users, targetOrg = std::move(targetOrg),
          route = std::make_shared<const RouteEvaluator>(accessControl, evaluator)](ReqContext& c) -> void {
    const int64_t orgID =
        TRY_OR(targetOrg(c), DenyAfterFailure(c, errors::Format("failed to get target org: %w", error)));
    user::SignedInUser caller =
        TRY_OR(CallerIn(orgID, c, service, users),
               DenyAfterFailure(c, errors::Format("failed to authenticate user in target org: %w", error)));
    route->Authorize(c, caller);
    // Has to follow Authorize, which still needs these permissions and may renew them. The rest of
    // the copy is dropped: the request keeps its own organisation, role and teams.
    c.Permissions = std::move(caller.Permissions);
  };
}

web::Handler LoadPermissionsMiddleware(Service& service) {
  return [&service](ReqContext& c) -> void {
    // Asked at each request, unlike in the guards, which ask once when they are made.
    if (service.IsDisabled()) {
      return;
    }
    user::PermissionSet permissions =
        TRY_OR(service.GetUserPermissions(c.Ctx(), c.User()), c.JsonApiErr(http::StatusForbidden, "", error));
    // Sets only the entry of the current organisation; the guards for another one add theirs
    // later.
    c.Permissions[c.OrgID] = std::move(permissions);
  };
}

}  // namespace lumeris::accesscontrol
