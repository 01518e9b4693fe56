/*
 * Creates accounts for people who have none, in two ways. For a sign-up, SignUp stores a request
 * with a random code and publishes it; SignUpStep2 checks that code if addresses are verified,
 * creates the user and applies pending invitations. For an invitation, GetInviteInfoByCode shows
 * who invited whom, and CompleteInvite creates the account and the membership together. Both ways
 * write the account inside a transaction, publish SignUpCompleted after it and log the user in
 * last. A step that fails inside a transaction can return a FailedStep, from which AnswerTo takes
 * the caller's message.
 */
#include "pkg/api/signup/signup.h"

#include <set>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/api/login/sign_in.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/accounts.h"
#include "pkg/bus/bus.h"
#include "pkg/events/events.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/errors.h"
#include "pkg/services/login/login.h"
#include "pkg/services/org/org.h"
#include "pkg/services/quota/quota.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/temp_user/temp_user.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/encoding.h"

namespace lumeris::api {
namespace {

constexpr size_t CodeLength = 20;
// Stored with a sign-up request, which belongs to no organisation, unlike an invitation, whose
// OrgId names the one to join.
constexpr int64_t NoOrg = -1;
constexpr std::string_view UpdateFailed = "Failed to update invite status";

struct SignUpForm {
  std::string Email;
};
DESCRIBE(SignUpForm, FIELD(Email, .json = "email", .binding = "Required"));

// No field is marked as required, so SignUpStep2 itself refuses a form that gives neither a user
// name nor an address.
struct SignUpStep2Form {
  std::string Email;
  std::string Name;
  std::string Username;
  std::string Password;
  std::string Code;
  std::string OrgName;
};
DESCRIBE(SignUpStep2Form, FIELD(Email, .json = "email"), FIELD(Name, .json = "name"),
         FIELD(Username, .json = "username"), FIELD(Password, .json = "password"), FIELD(Code, .json = "code"),
         FIELD(OrgName, .json = "orgName"));

struct CompleteInviteForm {
  std::string InviteCode;
  std::string Email;
  std::string Name;
  std::string Username;
  std::string Password;
  std::string ConfirmPassword;  ///< For the front end alone.
};
DESCRIBE(CompleteInviteForm, FIELD(InviteCode, .json = "inviteCode"),
         FIELD(Email, .json = "email", .binding = "Required"), FIELD(Name, .json = "name"),
         FIELD(Username, .json = "username"), FIELD(Password, .json = "password"),
         FIELD(ConfirmPassword, .json = "confirmPassword"));

struct InviteInfo {
  std::string Email;
  std::string Name;
  std::string Username;
  std::string InvitedBy;
};
DESCRIBE(InviteInfo, FIELD(Email, .json = "email"), FIELD(Name, .json = "name"), FIELD(Username, .json = "username"),
         FIELD(InvitedBy, .json = "invitedBy"));

// Used both when a code is looked up and when a step inside a transaction fails with
// ErrUserNotFound, so an invitation that is gone gets a 404 either way.
const response::Case InviteNotFound{models::ErrUserNotFound, 404, "Invite not found", response::Cause::Dropped};

/// Who chooses no user name signs in with the address.
std::string LoginOf(std::string_view username, const std::string& email) {
  // Trimmed before the test, so a name of blanks counts as none: "  " gives the address, " ann "
  // gives "ann".
  const std::string_view login = text::TrimSpace(username);
  return login.empty() ? email : std::string(login);
}

/// A failure inside a transaction, with what the caller is told of it. Whoever runs the transaction still sees the
/// cause.
struct FailedStep {
  // Only a view, so it must point at text that outlives the error, such as a literal or a constant
  // of this namespace.
  std::string_view Message;
  Error Failure;

  std::string_view Text() const { return Failure.Text(); }
  Error Cause() const { return Failure; }
};

/// `message` is for a failure that is no `FailedStep`.
response::NormalResponse AnswerTo(const Error& failure, std::string_view message,
                                  std::initializer_list<response::Case> cases) {
  // A step's own message replaces the general one: a failed SetUsingOrg brings "Failed to set org
  // as active", not "failed to create user". The cases are handed on unchanged with the whole
  // failure.
  const auto* step = failure.As<FailedStep>();
  return response::For(failure, step != nullptr ? step->Message : message, cases);
}

}  // namespace

void SignUpAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  routes.Get("/api/user/signup/options", Wrap(this, &SignUpAPI::GetSignUpOptions));
  // This guard turns callers away early; SignUpStep2 looks at the quota again, under a lock, when
  // it creates the user.
  const auto quota = middleware::Quota(services.Quotas);
  routes.Post("/api/user/signup", quota("user"), Wrap(this, &SignUpAPI::SignUp));
  routes.Post("/api/user/signup/step2", quota("user"), Wrap(this, &SignUpAPI::SignUpStep2));
  routes.Get("/api/user/invite/:code", Wrap(this, &SignUpAPI::GetInviteInfoByCode));
  routes.Post("/api/user/invite/complete", Wrap(this, &SignUpAPI::CompleteInvite));
}

response::Response SignUpAPI::GetSignUpOptions(models::ReqContext& /*c*/) const {
  return response::JSON(http::StatusOK, json::Value::Object({{"verifyEmailEnabled", services.Cfg.VerifyEmailEnabled},
                                                             {"autoAssignOrg", services.Cfg.AutoAssignOrg}}));
}

response::Response SignUpAPI::SignUp(models::ReqContext& c) const {
  const auto form = TRY(request::Bound<SignUpForm>(c));
  if (!services.Cfg.AllowUserSignUp) {
    return response::Error(http::StatusUnauthorized, "User signup is disabled");
  }
  const std::string email =
      TRY_OR(ValidateAndNormalizeEmail(form.Email), response::Error(http::StatusBadRequest, "Invalid email address"));
  if (services.Users.GetByLogin(c.Ctx(), {.LoginOrEmail = email})) {
    return response::Error(http::StatusUnprocessableEntity, "User with same email address already exists");
  }
  const models::CreateTempUserCommand request{.Email = email,
                                              .OrgId = NoOrg,
                                              .InvitedByUserId = c.UserID,
                                              .Status = models::TmpUserSignUpStarted,
                                              .Code = util::GetRandomString(CodeLength),
                                              .RemoteAddr = c.Req().RemoteAddr};
  // Stored before the event goes out, so whoever receives the code from the event can already have
  // it looked up. Both carry the same request.Code.
  TRY_OR(services.TempUsers.CreateTempUser(c.Ctx(), request), response::For(error, "Failed to create signup"));
  const events::SignUpStarted started{.Timestamp = services.Clock.Now(), .Email = email, .Code = request.Code};
  TRY_OR(services.Bus.Publish(c.Ctx(), started), response::For(error, "Failed to publish event"));
  services.Metrics.ApiUserSignupStarted.Inc();
  return response::JSON(http::StatusOK, json::Value::Object({{"status", "SignUpCreated"}}));
}

response::Response SignUpAPI::SignUpStep2(models::ReqContext& c) const {
  const auto form = TRY(request::Bound<SignUpStep2Form>(c));
  if (!services.Cfg.AllowUserSignUp) {
    return response::Error(http::StatusUnauthorized, "User signup is disabled");
  }
  const std::string email(text::TrimSpace(form.Email));
  const std::string login = LoginOf(form.Username, email);
  if (login.empty()) {
    return response::Error(http::StatusBadRequest, "Invalid email address");
  }
  // A failed VerifyUserSignUpEmail returns at once, so past that check true means that the address
  // is proved. The flag then decides three things: EmailVerified, IsSelfNamed and whether pending
  // invitations are applied.
  const bool isVerified = services.Cfg.VerifyEmailEnabled;
  if (isVerified) {
    TRY(VerifyUserSignUpEmail(c.Ctx(), email, form.Code));
  }

  const user::User user = TRY(CreateUserWithinQuota(c,
                                                    {.Email = email,
                                                     .Login = login,
                                                     .Name = form.Name,
                                                     .OrgName = form.OrgName,
                                                     .Password = form.Password,
                                                     .EmailVerified = isVerified,
                                                     .IsSelfNamed = !isVerified},
                                                    form.Code));
  // Nobody signs up a second time, so from here on a browser that leaves must not leave anything undone.
  const Context ctx = c.Ctx().Detached();
  // Without a verified address anybody could take another person's memberships by typing theirs.
  response::OrAnswer<bool> joined = isVerified ? ApplyPendingInvites(ctx, user, email) : false;
  // The outcome of the invitations is held back until the announcement is out: the account exists
  // by now, so it is announced even if an invitation failed. Only then does TRY return that
  // failure, before the login.
  TRY(AnnounceNewUser(ctx, user));
  const bool hasJoined = TRY(std::move(joined));
  TRY_OR(services.SignIn.LoginUserWithUser(user, c), response::For(error, "failed to login user"));
  services.Metrics.ApiUserSignupCompleted.Inc();
  return response::JSON(
      http::StatusOK,
      json::Value::Object({{"message", "User sign up completed successfully"},
                           {"code", hasJoined ? "redirect-to-select-org" : "redirect-to-landing-page"}}));
}

response::Response SignUpAPI::GetInviteInfoByCode(models::ReqContext& c) const {
  const models::TempUserDTO invite =
      TRY_OR(services.TempUsers.GetTempUserByCode(c.Ctx(), {.Code = request::Param(c, ":code")}),
             response::For(error, "Failed to get invite", {InviteNotFound}));
  // An invitation that is no longer pending gets the same status and text as an unknown code.
  if (invite.Status != models::TmpUserInvitePending) {
    return response::Error(http::StatusNotFound, "Invite not found");
  }
  // Built only to borrow NameOrFallback, so the inviter is named by the same rule as an account.
  const user::User inviter{
      .Email = invite.InvitedByEmail, .Name = invite.InvitedByName, .Login = invite.InvitedByLogin};
  return response::JSON(
      http::StatusOK,
      InviteInfo{
          .Email = invite.Email, .Name = invite.Name, .Username = invite.Email, .InvitedBy = inviter.NameOrFallback()});
}

response::Response SignUpAPI::CompleteInvite(models::ReqContext& c) const {
  const auto form = TRY(request::Bound<CompleteInviteForm>(c));
  const std::string email = TRY_OR(ValidateAndNormalizeEmail(form.Email),
                                   response::Error(http::StatusBadRequest, "Invalid email address provided"));
  const models::TempUserDTO invite = TRY_OR(services.TempUsers.GetTempUserByCode(c.Ctx(), {.Code = form.InviteCode}),
                                            response::For(error, "Failed to get invite", {InviteNotFound}));
  // An early refusal that can name the status. The invitation may still change until AcceptInvite
  // runs inside the transaction.
  if (invite.Status != models::TmpUserInvitePending) {
    return response::Error(http::StatusPreconditionFailed,
                           text::Format("Invite cannot be used in status %s", invite.Status));
  }
  // Somebody who was invited by a user name may have any address.
  const Result<std::string> invitedEmail = ValidateAndNormalizeEmail(invite.Email);
  // The form's address was normalised above, so both sides are written alike. An invitation whose
  // Email is no valid address leaves invitedEmail without a value, and the comparison is skipped.
  if (invitedEmail && *invitedEmail != email) {
    return response::Error(http::StatusBadRequest,
                           "The provided email is different from the address that is found in the invite");
  }

  const std::string login = LoginOf(form.Username, email);
  // Either may be the one that is taken, so the text names both. With the user name "ann" the
  // login is ann; with a blank one the address appears twice.
  const std::string exists = text::Format("User with email '%s' or username '%s' already exists", email, login);
  // Administrators of the organisation see the code, so it doesn't tell who reads the invited address.
  const user::CreateUserCommand account{.Email = email,
                                        .Login = login,
                                        .Name = form.Name,
                                        .Password = form.Password,
                                        .SkipOrgSetup = true,
                                        .IsSelfNamed = true};
  // One transaction covers the account, the membership and the active organisation: if the
  // invitation can't be accepted any more, no account is left behind. The membership comes from
  // ApplyUserInvite, so SetUsingOrg has to follow it.
  const auto join = [&](const Context& inside) -> Result<user::User> {
    user::User user = TRY(services.Login.CreateUser(inside, account));
    TRY(ApplyUserInvite(inside, user, invite));
    TRY_OR(services.Users.SetUsingOrg(inside, {.UserId = user.ID, .OrgId = invite.OrgId}),
           errors::Of(FailedStep{"Failed to set org as active", error}));
    return user;
  };
  const Context ctx = c.Ctx().Detached();
  const user::User user =
      TRY_OR(services.DB.FromSharedTransaction(ctx, join),
             AnswerTo(error, "failed to create user", {{user::ErrUserAlreadyExists, 412, exists}, InviteNotFound}));
  // Published after the transaction, so nobody hears of an account that was rolled back.
  TRY(AnnounceNewUser(ctx, user));
  TRY_OR(services.SignIn.LoginUserWithUser(user, c), response::For(error, "failed to accept invite"));
  services.Metrics.ApiUserSignupCompleted.Inc();
  services.Metrics.ApiUserSignupInvite.Inc();
  return response::JSON(http::StatusOK,
                        json::Value::Object({{"message", "User created and logged in"}, {"id", user.ID}}));
}

/// The route's guard lets in all who come at the same moment, though the quota may leave room for one alone.
response::OrAnswer<user::User> SignUpAPI::CreateUserWithinQuota(const models::ReqContext& c,
                                                                const user::CreateUserCommand& command,
                                                                const std::string& code) const {
  constexpr std::string_view failed = "Failed to create user";
  // Declared outside the if, so the lock is held until the function returns and covers the whole
  // transaction. With quotas off it stays empty, and accounts are created side by side.
  tasks::Mutex::Guard turn;
  if (services.Cfg.Quota.Enabled) {
    turn = TRY_OR(lastPlace.Lock(c.Ctx()), response::For(error, failed));
    // With a limit of 10 and 9 users, two callers can pass the route's guard. The first takes the
    // lock and creates the tenth; the second waits, finds the quota reached and gets 403.
    if (TRY_OR(services.Quotas.QuotaReached(c, "user"), response::For(error, failed))) {
      return response::Error(http::StatusForbidden, "user Quota reached");
    }
  }
  // If the status can't be updated, the account is rolled back too. After the commit the request
  // is completed, a status that VerifyUserSignUpEmail refuses, so a verified code can't be used
  // again.
  const auto create = [&](const Context& inside) -> Result<user::User> {
    user::User user = TRY(services.Login.CreateUser(inside, command));
    TRY_OR(services.TempUsers.UpdateTempUserStatus(inside, {.Code = code, .Status = models::TmpUserCompleted}),
           errors::Of(FailedStep{UpdateFailed, error}));
    return user;
  };
  // The lock is waited for under the request's context, but the transaction runs detached, so a
  // browser that leaves doesn't cut it off half way.
  return TRY_OR(services.DB.FromSharedTransaction(c.Ctx().Detached(), create),
                AnswerTo(error, failed,
                         {{user::ErrUserAlreadyExists, 401, "User with same email address already exists"},
                          {models::ErrOrganizationNameTaken, 409, "Organization name taken"}}));
}

response::OrAnswer<> SignUpAPI::VerifyUserSignUpEmail(const Context& ctx, std::string_view email,
                                                      const std::string& code) const {
  // An unknown code and one with the wrong status get the same text and the same 404.
  constexpr std::string_view invalidCode = "Invalid email verification code";
  const models::TempUserDTO request =
      TRY_OR(services.TempUsers.GetTempUserByCode(ctx, {.Code = code}),
             response::For(error, "Failed to read temp user", {{models::ErrUserNotFound, 404, invalidCode}}));
  // An administrator sees the codes of invitations, so those say nothing about who reads the invited address.
  if (request.Status != models::TmpUserSignUpStarted) {
    return response::Error(http::StatusNotFound, invalidCode);
  }
  // The comparison is exact and ties the code to the address it was made for: otherwise a code
  // mailed to one address would prove another.
  if (request.Email != email) {
    return response::Error(http::StatusNotFound, "Email verification code does not match email");
  }
  return {};
}

// Both ways in call this once the account's transaction is over, so a failure here changes the
// answer but not the account.
response::OrAnswer<> SignUpAPI::AnnounceNewUser(const Context& ctx, const user::User& user) const {
  const events::SignUpCompleted completed{
      .Timestamp = services.Clock.Now(), .Name = user.NameOrFallback(), .Email = user.Email};
  TRY_OR(services.Bus.Publish(ctx, completed), response::For(error, "failed to publish event"));
  return {};
}

response::OrAnswer<bool> SignUpAPI::ApplyPendingInvites(const Context& ctx, const user::User& user,
                                                        const std::string& email) const {
  std::vector<models::TempUserDTO> invites =
      TRY_OR(services.TempUsers.GetTempUsersQuery(ctx, {.Email = email, .Status = models::TmpUserInvitePending}),
             response::For(error, "Failed to query database for invites"));
  // Databases take more addresses for equal, such as "ann@exámple.org" and "ann@example.org".
  std::erase_if(invites,
                [&](const models::TempUserDTO& invite) { return !sqlstore::IsSameIdentity(invite.Email, email); });
  // An invitation that fails costs no other membership: who has an account can't accept an invitation any more.
  response::OrAnswer<bool> joined = !invites.empty();
  // Filled only after a commit. If the newest invitation to organisation 3 fails, the next one can
  // still set the role; if it succeeds as Editor, an older one as Viewer is accepted without
  // touching the role. The loop therefore needs the query to return the newest first.
  std::set<int64_t> joinedOrgs;
  for (const models::TempUserDTO& invite : invites) {
    const auto join = [&](const Context& inside) -> Result<> {
      TRY(ApplyUserInvite(inside, user, invite));
      // The newest invitation to an organisation decides the role: the one before it was perhaps a mistake.
      if (joinedOrgs.contains(invite.OrgId)) {
        return {};
      }
      // Signing up has already made the user a member of the organisation that everybody joins.
      return services.Orgs.RaiseOrgUserRole(inside, {.Role = invite.Role, .OrgId = invite.OrgId, .UserId = user.ID});
    };
    // Each invitation has its own transaction, so a failure undoes that one alone.
    if (const Result<> applied = services.DB.InTransaction(ctx, join); applied) {
      joinedOrgs.insert(invite.OrgId);
    } else if (joined.Ok()) {
      // Just the first failure is kept, since joined is no longer Ok afterwards, and the loop goes
      // on with the rest.
      joined = AnswerTo(applied.Err(), UpdateFailed, {InviteNotFound});
    }
  }
  return joined;
}

Result<> SignUpAPI::ApplyUserInvite(const Context& inside, const user::User& user,
                                    const models::TempUserDTO& invite) const {
  // The invitation was read a while ago. Since then it may have been revoked, or have let in somebody else.
  TRY_OR(services.TempUsers.AcceptInvite(inside, invite.Code), errors::Of(FailedStep{UpdateFailed, error}));
  // Runs after AcceptInvite, so an invitation that can't be accepted adds nobody.
  const Result<> added =
      services.Orgs.AddOrgUser(inside, {.Role = invite.Role, .OrgId = invite.OrgId, .UserId = user.ID});
  // Being a member already counts as success, since signing up may have added the user. A plain
  // success also enters the branch, where TRY_OR lets it pass.
  if (!added.Is(models::ErrUserAlreadyInOrganization)) {
    TRY_OR(added, errors::Of(FailedStep{"Error while trying to create org user", error}));
  }
  return {};
}

}  // namespace lumeris::api
