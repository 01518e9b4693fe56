/*
 * Answers HTTP requests about user accounts: profiles, organizations, teams, passwords and help
 * flags. Handlers for the caller's own account take the user id from the request context, while
 * those for other accounts take it from the URL; both then meet in shared helpers such as
 * UserProfile, OrgList, TeamList, UseOrg and HandleUpdateUser. TRY and TRY_OR leave a handler
 * early with an error answer, so the order of the steps decides which error a client sees and what
 * has been checked before a change is stored. The class keeps only references to services, so
 * lasting state lives in those.
 */
#include "pkg/api/user/user.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/text/strings.h"
#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/index/index_page.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/accounts.h"
#include "pkg/api/steps/steps.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/auth_module_label.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/contexthandler/jwt.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/org/org.h"
#include "pkg/services/searchusers/searchusers.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/team/team.h"
#include "pkg/services/user/accesscontrol.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/encoding.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

// Body sent back after help flags are stored. It carries the resulting flags, so a client needn't
// ask for them again.
struct HelpFlagAnswer {
  user::HelpFlags1 HelpFlags1;
  std::string Message = "Help flag set";
};
DESCRIBE(HelpFlagAnswer, FIELD(HelpFlags1, .json = "helpFlags1"), FIELD(Message, .json = "message"));

constexpr std::string_view HelpFlagFailed = "Failed to update help flag";
// Shared by the token check, the check for an external login and the update itself, so a client
// reads the same words whichever of them refuses.
constexpr std::string_view NoUpdateOfExternalUser = "User info cannot be updated for external Users";

// Used by both profile lookups, so that an unknown user gives 404 there instead of the general
// failure answer.
const response::Case UserNotFound{user::ErrUserNotFound, 404, "", response::Cause::Dropped};

/// Addresses and logins come from forms, where spaces around them are easily left.
void Trim(models::UpdateUserCommand& command) {
  command.Email = text::TrimSpace(command.Email);
  command.Login = text::TrimSpace(command.Login);
}

void RedirectToChangePassword(ReqContext& c) {
  c.Redirect("/profile/password");
}

}  // namespace

void UserAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  // Pairs the server admin guard with an evaluator, so the routes below differ only in the action
  // and scope they ask for.
  const auto may = [&](const Evaluator& evaluator) { return authorize(middleware::RequireServerAdmin, evaluator); };
  // The scope is built from the user id in the URL, so this guard fits only routes that have
  // ":id".
  const auto mayRead = may({ActionUsersRead, user::ByURLParamScope});
  const auto mayWrite = may({ActionUsersWrite, user::ByURLParamScope});

  // Well-known address at which password managers look for the page to change a password. It
  // stands outside the groups and has no guard.
  routes.Get("/.well-known/change-password", RedirectToChangePassword);
  // Two handlers in a row: the second gives the "not found" page when the first returns an empty
  // response.
  routes.Get("/profile/switch-org/:id", middleware::RequireSignedInNoAnonymous,
             Wrap(this, &UserAPI::ChangeActiveOrgAndRedirectToHome),
             Wrap(&services.IndexPage, &IndexPage::NotFoundHandler));

  const auto addOwn = [&](routing::RouteRegister& own) {
    own.Get("/", Wrap(this, &UserAPI::GetSignedInUser));
    own.Put("/", Wrap(this, &UserAPI::UpdateSignedInUser));
    own.Post("/using/:id", Wrap(this, &UserAPI::UserSetUsingOrg));
    own.Get("/orgs", Wrap(this, &UserAPI::GetSignedInUserOrgList));
    own.Get("/teams", Wrap(this, &UserAPI::GetSignedInUserTeamList));
    own.Put("/password", Wrap(this, &UserAPI::ChangeUserPassword));
    own.Put("/helpflags/:id", Wrap(this, &UserAPI::SetHelpFlag));
    own.Get("/helpflags/clear", Wrap(this, &UserAPI::ClearHelpFlags));
  };
  // These handlers work on c.UserID, so the caller must have an account of their own; an anonymous
  // visitor is kept out.
  routes.Group("/api/user", addOwn, middleware::RequireSignedInNoAnonymous);

  const auto addOthers = [&](routing::RouteRegister& users) {
    users.Get("/", may(ActionUsersRead), Wrap(&services.UserSearch, &searchusers::OSSService::SearchUsers));
    users.Get("/search", may(ActionUsersRead),
              Wrap(&services.UserSearch, &searchusers::OSSService::SearchUsersWithPaging));
    users.Get("/:id", mayRead, Wrap(this, &UserAPI::GetUserByID));
    users.Get("/:id/teams", mayRead, Wrap(this, &UserAPI::GetUserTeams));
    users.Get("/:id/orgs", mayRead, Wrap(this, &UserAPI::GetUserOrgList));
    // There is no id in this URL to build a scope from, so the caller needs read access to all
    // users.
    users.Get("/lookup", may({ActionUsersRead, ScopeGlobalUsersAll}), Wrap(this, &UserAPI::GetUserByLoginOrEmail));
    users.Put("/:id", mayWrite, Wrap(this, &UserAPI::UpdateUser));
    users.Post("/:id/using/:orgId", mayWrite, Wrap(this, &UserAPI::UpdateUserActiveOrg));
  };
  routes.Group("/api/users", addOthers, middleware::RequireSignedIn);
}

Response UserAPI::GetSignedInUser(ReqContext& c) const {
  return UserProfile(c, c.UserID);
}

Response UserAPI::GetUserByID(ReqContext& c) const {
  return UserProfile(c, TRY(request::IDParam(c, ":id")));
}

Response UserAPI::UserProfile(const ReqContext& c, int64_t userID) const {
  models::UserProfileDTO profile = TRY_OR(services.Users.GetUserProfile(c.Ctx(), {.UserId = userID}),
                                          response::For(error, "Failed to get user", {UserNotFound}));
  // Creates an empty list first, so a user without an external login has a list with no labels
  // rather than no list.
  profile.AuthLabels.emplace();
  // A failed lookup is treated like a missing link: the profile is still sent, only without a
  // label and without the external mark.
  if (const auto link = services.AuthInfo.GetAuthInfo(c.Ctx(), {.UserId = userID})) {
    profile.AuthLabels->emplace_back(models::AuthModuleLabel(link->AuthModule));
    profile.IsExternal = true;
  }
  // Tells what the caller may do with this user, judged in the caller's current organization and
  // not in one of the user's.
  profile.AccessControl =
      GetAccessControlMetadata(services.AccessControl, c, c.OrgID, user::ScopeIDPrefix, std::to_string(userID));
  profile.AvatarUrl = dtos::GetGravatarUrl(services.Cfg, profile.Email);
  return response::JSON(http::StatusOK, profile);
}

// Copies chosen fields instead of going through UserProfile, so labels, avatar and access metadata
// aren't filled in here.
Response UserAPI::GetUserByLoginOrEmail(ReqContext& c) const {
  const user::User found = TRY_OR(services.Users.GetByLogin(c.Ctx(), {.LoginOrEmail = c.Query("loginOrEmail")}),
                                  response::For(error, "Failed to get user", {UserNotFound}));
  return response::JSON(http::StatusOK, models::UserProfileDTO{.Id = found.ID,
                                                               .Email = found.Email,
                                                               .Name = found.Name,
                                                               .Login = found.Login,
                                                               .Theme = found.Theme,
                                                               .OrgId = found.OrgID,
                                                               .IsZephrinAdmin = found.IsAdmin,
                                                               .UpdatedAt = found.Updated,
                                                               .CreatedAt = found.Created});
}

Response UserAPI::UpdateSignedInUser(ReqContext& c) const {
  auto command = TRY(request::Bound<models::UpdateUserCommand>(c));
  Trim(command);
  TRY(CheckAuthProxyProperty(c, command));
  TRY(CheckTokenEmail(c, command));
  // Set after binding, so the account to change comes from the session whatever the request body
  // held.
  command.UserId = c.UserID;
  command.IsOwnChange = true;
  return HandleUpdateUser(c.Ctx(), command);
}

Response UserAPI::UpdateUser(ReqContext& c) const {
  auto command = TRY(request::Bound<models::UpdateUserCommand>(c));
  Trim(command);
  command.UserId = TRY(request::IDParam(c, ":id"));
  // An admin may reach their own account by id too: caller 7 with "/api/users/7" counts as an own
  // change, with "/api/users/8" not.
  command.IsOwnChange = command.UserId == c.UserID;
  return HandleUpdateUser(c.Ctx(), command);
}

response::OrAnswer<> UserAPI::CheckAuthProxyProperty(const ReqContext& c,
                                                     const models::UpdateUserCommand& command) const {
  if (!services.Cfg.AuthProxyEnabled) {
    return {};
  }
  const std::string& property = services.Cfg.AuthProxyHeaderProperty;
  if (property == "email" && command.Email != c.Email) {
    return response::Error(http::StatusBadRequest,
                           "Not allowed to change email when auth proxy is using email property");
  }
  if (property == "username" && command.Login != c.Login) {
    return response::Error(http::StatusBadRequest,
                           "Not allowed to change username when auth proxy is using username property");
  }
  return {};
}

response::OrAnswer<> UserAPI::CheckTokenEmail(const ReqContext& c, const models::UpdateUserCommand& command) {
  const std::string* ofToken = c.Ctx().Value(contexthandler::TokenEmailKey);
  // The null test has to stay first, since the later conditions read through the pointer.
  if (ofToken == nullptr || ofToken->empty() || c.IsZephrinAdmin || command.Email.empty() ||
      sqlstore::IsSameIdentity(c.Email, command.Email) || sqlstore::IsSameIdentity(*ofToken, command.Email)) {
    return {};
  }
  return response::Error(http::StatusForbidden, NoUpdateOfExternalUser);
}

response::OrAnswer<> UserAPI::RefuseExternalUser(const Context& ctx, int64_t userID) const {
  const auto link = services.AuthInfo.GetAuthInfo(ctx, {.UserId = userID});
  if (link) {
    return response::Error(http::StatusForbidden, NoUpdateOfExternalUser);
  }
  // "Not found" here means that no external login is linked, which is the case that may go on. Any
  // other error stops the update, because it leaves open whether the user is external.
  if (!link.Is(user::ErrUserNotFound)) {
    return response::For(link.Err(), "Failed to validate User");
  }
  return {};
}

// Both update handlers end here, with UserId already set. The external login check runs first, so
// such a user is refused before the fields are looked at.
Response UserAPI::HandleUpdateUser(const Context& ctx, const models::UpdateUserCommand& command) const {
  TRY(RefuseExternalUser(ctx, command.UserId));
  models::UpdateUserCommand change = command;
  if (change.Login.empty()) {
    change.Login = change.Email;
  }
  if (change.Login.empty()) {
    return response::Error(http::StatusBadRequest, "Validation error, need to specify either username or email");
  }
  // The two listed errors get their own status and text; others fall back to the general message.
  TRY_OR(services.Users.Update(ctx, change),
         response::For(error, "Failed to update user",
                       {{user::ErrCaseInsensitive, 409, "Update would result in user login conflict"},
                        {user::ErrHasExternalLogin, 403, NoUpdateOfExternalUser}}));
  return response::Success("User updated");
}

Response UserAPI::GetSignedInUserOrgList(ReqContext& c) const {
  return OrgList(c.Ctx(), c.UserID);
}

Response UserAPI::GetUserOrgList(ReqContext& c) const {
  return OrgList(c.Ctx(), TRY(request::IDParam(c, ":id")));
}

Response UserAPI::OrgList(const Context& ctx, int64_t userID) const {
  return response::JSON(http::StatusOK, TRY_OR(services.Orgs.GetUserOrgList(ctx, {.UserId = userID}),
                                               response::For(error, "Failed to get user organizations")));
}

Response UserAPI::GetSignedInUserTeamList(ReqContext& c) const {
  return TeamList(c, c.UserID);
}

Response UserAPI::GetUserTeams(ReqContext& c) const {
  return TeamList(c, TRY(request::IDParam(c, ":id")));
}

Response UserAPI::TeamList(const ReqContext& c, int64_t userID) const {
  // Looks in the caller's current organization, also when the teams of another user are asked for,
  // and hands over the caller as SignedInUser.
  std::vector<models::TeamDTO> teams =
      TRY_OR(services.Teams.GetTeamsByUser(c.Ctx(), {.OrgId = c.OrgID, .UserId = userID, .SignedInUser = &c.User()}),
             response::For(error, "Failed to get user teams"));
  // Iterates by reference, since the avatar address has to be written into the list that is sent.
  for (models::TeamDTO& team : teams) {
    team.AvatarUrl = dtos::GetGravatarUrlWithDefault(services.Cfg, team.Email, team.Name);
  }
  return response::JSON(http::StatusOK, teams);
}

bool UserAPI::ValidateUsingOrg(const Context& ctx, int64_t userID, int64_t orgID) const {
  const auto orgs = services.Orgs.GetUserOrgList(ctx, {.UserId = userID});
  // The result is tested before it is dereferenced, so a failed lookup gives false. For a member
  // of organizations 1 and 4, 4 gives true and 7 false.
  return orgs && std::ranges::find(*orgs, orgID, &models::UserOrgDTO::OrgId) != orgs->end();
}

Response UserAPI::UserSetUsingOrg(ReqContext& c) const {
  return UseOrg(c.Ctx(), c.UserID, TRY(request::IDParam(c, ":id")));
}

Response UserAPI::UpdateUserActiveOrg(ReqContext& c) const {
  // Read one after the other because C++ doesn't fix the order in which arguments are evaluated;
  // this way a bad ":id" is reported before a bad ":orgId".
  const int64_t userID = TRY(request::IDParam(c, ":id"));
  const int64_t orgID = TRY(request::IDParam(c, ":orgId"));
  return UseOrg(c.Ctx(), userID, orgID);
}

// Membership is tested for the user being switched, not for the caller, so an admin can't move
// someone into an organization they don't belong to. A failed membership lookup also ends in 401.
Response UserAPI::UseOrg(const Context& ctx, int64_t userID, int64_t orgID) const {
  if (!ValidateUsingOrg(ctx, userID, orgID)) {
    return response::Error(http::StatusUnauthorized, "Not a valid organization");
  }
  TRY_OR(services.Users.SetUsingOrg(ctx, {.UserId = userID, .OrgId = orgID}),
         response::For(error, "Failed to change active organization"));
  return response::Success("Active organization changed");
}

Response UserAPI::ChangeActiveOrgAndRedirectToHome(ReqContext& c) const {
  const int64_t orgID = TRY(request::IDParam(c, ":id"));
  // The short circuit keeps the change from being stored unless membership was confirmed. Either
  // failure returns the empty response that passes control to the next handler.
  if (!ValidateUsingOrg(c.Ctx(), c.UserID, orgID) ||
      !services.Users.SetUsingOrg(c.Ctx(), {.UserId = c.UserID, .OrgId = orgID})) {
    return {};
  }
  // Keeps the prefix under which the application is served: "/app" leads to "/app/", and an empty
  // prefix to "/".
  return response::Redirect(services.Cfg.AppSubURL + "/");
}

Response UserAPI::ChangeUserPassword(ReqContext& c) const {
  const auto command = TRY(request::Bound<models::ChangeUserPasswordCommand>(c));
  const user::User user = TRY_OR(services.Users.GetByID(c.Ctx(), {.Id = c.UserID}),
                                 response::For(error, "Could not read user from database"));
  // Asked before the old password is compared, as a password kept in another system can't be
  // changed here.
  if (HasPasswordElsewhere(c.Ctx(), services.AuthInfo, user.ID)) {
    return response::Error(http::StatusBadRequest, "Not allowed to reset password for LDAP or Auth Proxy user");
  }
  // The stored value is encoded with the user's salt, so the typed password is encoded the same
  // way first. The comparison takes equally long wherever the values differ, so timing doesn't
  // tell how much matched.
  if (!crypto::ConstantTimeEqual(util::EncodePassword(command.OldPassword, user.Salt), user.Password)) {
    return response::Error(http::StatusUnauthorized, "Invalid old password");
  }
  return ChangePassword(c.Ctx(), services.Users, user, command.NewPassword);
}

Response UserAPI::SetHelpFlag(ReqContext& c) const {
  // The number in the URL is the flag's bit value, not its position: 4 is passed on as binary 100.
  const int64_t bits = TRY(request::IDParam(c, ":id"));
  // The caller's own record may be some seconds old, and lack the flag that was set last.
  user::HelpFlags1 flags = TRY_OR(services.Users.GetSignedInUser(c.Ctx(), {.UserId = c.UserID, .OrgId = c.OrgID}),
                                  response::For(error, HelpFlagFailed))
                               .HelpFlags1;
  // Adds to the flags just read, because the store call receives the whole set and not a single
  // flag.
  flags.AddFlag({static_cast<uint64_t>(bits)});
  return StoreHelpFlags(c, flags);
}

// Needs no read beforehand, since a fresh, default set replaces whatever was stored.
Response UserAPI::ClearHelpFlags(ReqContext& c) const {
  return StoreHelpFlags(c, {});
}

Response UserAPI::StoreHelpFlags(const ReqContext& c, user::HelpFlags1 flags) const {
  TRY_OR(services.Users.SetUserHelpFlag(c.Ctx(), {.HelpFlags1 = flags, .UserId = c.UserID}),
         response::For(error, HelpFlagFailed));
  return response::JSON(http::StatusOK, HelpFlagAnswer{.HelpFlags1 = flags});
}

}  // namespace lumeris::api
