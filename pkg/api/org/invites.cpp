/*
 * Serves the listing, adding and revoking of invitations, always for the organisation the caller
 * is currently in. Adding looks the person up by login or address and then takes one of two paths:
 * a known user is made a member, an unknown one is saved as a pending temporary user with a random
 * code. Mail comes after the database write on both paths, so an error answer about mail does not
 * mean that nothing was stored. `TRY` and `TRY_OR` leave a handler early with the response for the
 * failure.
 */
#include "pkg/api/org/invites.h"

#include "base/text/strings.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/accounts.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/errors.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/services/org/org.h"
#include "pkg/services/temp_user/temp_user.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/email.h"
#include "pkg/util/encoding.h"

namespace lumeris::api {

// Leaving out `sendEmail` means no mail.
struct AddInviteForm {
  std::string LoginOrEmail;
  std::string Name;
  roletype::RoleType Role;
  bool SendEmail = false;
};
// `Required` is checked before `AddOrgInvite` trims the text, which is why that method tests for
// emptiness again.
DESCRIBE(AddInviteForm, FIELD(LoginOrEmail, .json = "loginOrEmail", .binding = "Required"), FIELD(Name, .json = "name"),
         FIELD(Role, .json = "role", .binding = "Required"), FIELD(SendEmail, .json = "sendEmail"));

namespace {

// The code is all that a link says about its invitation, so it has to be hard to guess.
constexpr size_t CodeLength = 30;

/// People know each other by address rather than by login.
const std::string& InviterOf(const user::SignedInUser& caller) {
  // The name comes first, then the address, then the login. The result refers into `caller` and
  // must not outlive it.
  if (!caller.Name.empty()) {
    return caller.Name;
  }
  return caller.Email.empty() ? caller.Login : caller.Email;
}

// No slash is inserted, so `AppURL` has to end in one.
std::string LinkOf(const setting::Cfg& cfg, std::string_view code) {
  return text::Concat(cfg.AppURL, "invite/", code);
}

}  // namespace

void OrgInvitesAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  // With access control off the organisation's admin role decides; with it on the permission does,
  // so an editor who was granted it gets through.
  const web::Handler mayAdd =
      accesscontrol::Middleware(services.AccessControl)(middleware::RequireOrgAdmin, accesscontrol::ActionOrgUsersAdd);
  const auto addRoutes = [&](routing::RouteRegister& org) {
    org.Get("/invites", mayAdd, Wrap(this, &OrgInvitesAPI::GetPendingOrgInvites));
    // The quota comes after the permission, so callers who may not invite are refused before it is
    // consulted. Only adding can create users, hence no quota on the other routes.
    org.Post("/invites", mayAdd, middleware::Quota(services.Quotas)("user"), Wrap(this, &OrgInvitesAPI::AddOrgInvite));
    org.Patch("/invites/:code/revoke", mayAdd, Wrap(this, &OrgInvitesAPI::RevokeInvite));
  };
  routes.Group("/api/org", addRoutes, middleware::RequireSignedIn);
}

response::Response OrgInvitesAPI::GetPendingOrgInvites(models::ReqContext& c) const {
  // Revoked invitations drop out of the listing through this status filter.
  const models::GetTempUsersQuery query{.OrgId = c.OrgID, .Status = models::TmpUserInvitePending};
  std::vector<models::TempUserDTO> invites = TRY_OR(services.TempUsers.GetTempUsersQuery(c.Ctx(), query),
                                                    response::For(error, "Failed to get invites from db"));
  for (models::TempUserDTO& invite : invites) {
    // Built at listing time, so links follow a changed `AppURL` even for older codes.
    invite.Url = LinkOf(services.Cfg, invite.Code);
  }
  return response::JSON(http::StatusOK, invites);
}

response::Response OrgInvitesAPI::AddOrgInvite(models::ReqContext& c) const {
  auto form = TRY(request::Bound<AddInviteForm>(c));
  form.LoginOrEmail = text::TrimSpace(form.LoginOrEmail);
  if (form.LoginOrEmail.empty()) {
    return response::Error(http::StatusBadRequest, request::BadRequestData);
  }
  // Checked ahead of the lookup, so a role above the caller's own is refused on both paths.
  TRY(RequireAssignableRole(c, form.Role));
  const Result<user::User> found = services.Users.GetByLogin(c.Ctx(), {.LoginOrEmail = form.LoginOrEmail});
  // Not finding the user is the ordinary way to a new invitation; other lookup errors end the
  // request below.
  if (found.Is(user::ErrUserNotFound)) {
    return InviteNewUser(c, form);
  }
  return InviteExistingUserToOrg(c, TRY_OR(found, response::For(error, "Failed to query db for existing user check")),
                                 form);
}

response::Response OrgInvitesAPI::InviteExistingUserToOrg(const models::ReqContext& c, const user::User& user,
                                                          const AddInviteForm& form) const {
  // The route checked the permission without naming a user. Here it must also cover this one: for
  // user 7 the scope is "users:id:7". Without access control the admin check at the route is
  // enough.
  if (!services.AccessControl.IsDisabled()) {
    const std::string scope = accesscontrol::Scope({"users", "id", std::to_string(user.ID)});
    const bool mayAdd = TRY_OR(services.AccessControl.Evaluate(c.Ctx(), c, {accesscontrol::ActionOrgUsersAdd, scope}),
                               response::For(error, "Failed to evaluate permissions"));
    if (!mayAdd) {
      return response::Error(http::StatusForbidden,
                             "Permission denied: not permitted to add an existing user to this organisation");
    }
  }

  // Repeats what the caller typed instead of the account's name.
  const std::string alreadyAdded = text::Format("User %s is already added to organization", form.LoginOrEmail);
  TRY_OR(services.Orgs.AddOrgUser(c.Ctx(), {.Role = form.Role, .OrgId = c.OrgID, .UserId = user.ID}),
         response::For(error, "Error while trying to create org user",
                       {{models::ErrUserAlreadyInOrganization, 412, alreadyAdded}}));

  const std::string name = user.NameOrFallback();
  // A missing or malformed stored address skips the mail without changing the answer.
  if (form.SendEmail && util::IsEmail(user.Email)) {
    const models::SendEmailCommand mail{.To = {user.Email},
                                        .Template = "invited_to_org",
                                        .Data = {{"Name", name}, {"OrgName", c.OrgName}, {"InvitedBy", InviterOf(c)}}};
    // The membership is already stored at this point and stays if the mail fails.
    TRY_OR(services.Notifications.SendEmailCommandHandler(c.Ctx(), mail),
           response::For(error, "Failed to send email invited_to_org"));
  }
  const std::string message =
      text::Format("Existing Ardentix lumeris Tessaly user %s added to org %s", name, c.OrgName);
  return response::JSON(http::StatusOK, json::Value::Object({{"message", message}, {"userId", user.ID}}));
}

response::Response OrgInvitesAPI::InviteNewUser(const models::ReqContext& c, const AddInviteForm& form) const {
  // Stands before anything is saved. Existing users never come here, so they can still be added
  // while the login form is off.
  if (services.Cfg.DisableLoginForm) {
    return response::Error(http::StatusBadRequest, "Cannot invite when login is disabled.");
  }
  // `Email` takes whatever was typed, which may be a plain login such as "new".
  const models::CreateTempUserCommand invite{.Email = form.LoginOrEmail,
                                             .Name = form.Name,
                                             .OrgId = c.OrgID,
                                             .InvitedByUserId = c.UserID,
                                             .Status = models::TmpUserInvitePending,
                                             .Code = util::GetRandomString(CodeLength),
                                             .Role = form.Role,
                                             .RemoteAddr = c.Req().RemoteAddr};
  TRY_OR(services.TempUsers.CreateTempUser(c.Ctx(), invite), response::For(error, "Failed to save invite to database"));
  // Text that is no address cannot be mailed even if mail was asked for. The invitation is saved
  // all the same, and its link can be taken from the listing.
  if (!form.SendEmail || !util::IsEmail(invite.Email)) {
    return response::Success("Created invite for " + invite.Email);
  }

  // Dividing by `1h` gives a plain number: a lifetime of 24h becomes 24. The address takes the
  // place of a missing name.
  const models::SendEmailCommand mail{.To = {invite.Email},
                                      .Template = "new_user_invite",
                                      .Data = {{"Name", invite.Name.empty() ? invite.Email : invite.Name},
                                               {"OrgName", c.OrgName},
                                               {"Email", c.Email},
                                               {"LinkUrl", LinkOf(services.Cfg, invite.Code)},
                                               {"ValidHours", services.Cfg.UserInviteMaxLifetime / 1h},
                                               {"InvitedBy", InviterOf(c)}}};
  // The invitation stays pending if this fails; a console without mail set up answers 412 to set
  // that apart from other failures.
  TRY_OR(services.Notifications.SendEmailCommandHandler(c.Ctx(), mail),
         response::For(error, "Failed to send email invite", {{models::ErrSmtpNotConfigured, 412, ""}}));
  // Comes last, so that an invitation is not marked as sent when handing over the mail failed.
  TRY_OR(services.TempUsers.UpdateTempUserWithEmailSent(c.Ctx(), {.Code = invite.Code}),
         response::For(error, "Failed to update invite with email sent info"));
  return response::Success("Sent invite to " + invite.Email);
}

// The status update goes by code alone, so the invitation is fetched first to compare its
// organisation with the caller's. The unknown code is ruled out before `TRY_OR`, which would turn
// it into an error; real database failures are still reported.
response::Response OrgInvitesAPI::RevokeInvite(models::ReqContext& c) const {
  constexpr std::string_view failed = "Failed to update invite status";
  const std::string& code = request::Param(c, ":code");
  const Result<models::TempUserDTO> invite = services.TempUsers.GetTempUserByCode(c.Ctx(), {.Code = code});
  // Callers are not told whether a code is another organisation's or nobody's.
  if (!invite.Is(models::ErrUserNotFound) && TRY_OR(invite, response::For(error, failed)).OrgId == c.OrgID) {
    TRY_OR(services.TempUsers.UpdateTempUserStatus(c.Ctx(), {.Code = code, .Status = models::TmpUserRevoked}),
           response::For(error, failed));
  }
  return response::Success("Invite revoked");
}

}  // namespace lumeris::api
