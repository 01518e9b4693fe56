#include "pkg/api/admin_users/admin_users.h"

#include "base/text/strings.h"
#include "pkg/api/dtos/user_token.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/errors.h"
#include "pkg/models/user_token_service.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/login/login.h"
#include "pkg/services/user/accesscontrol.h"
#include "pkg/services/user/user.h"
#include "pkg/util/encoding.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

struct AdminCreateUserForm {
  std::string Email;
  std::string Login;
  std::string Name;
  std::string Password;
  int64_t OrgId = 0;
};
DESCRIBE(AdminCreateUserForm, FIELD(Email, .json = "email"), FIELD(Login, .json = "login"), FIELD(Name, .json = "name"),
         FIELD(Password, .json = "password", .binding = "Required"), FIELD(OrgId, .json = "orgId"));

struct UserIdDTO {
  int64_t Id = 0;
  std::string Message;
};
DESCRIBE(UserIdDTO, FIELD(Id, .json = "id"), FIELD(Message, .json = "message"));

struct AdminUpdateUserPasswordForm {
  std::string Password;
};
DESCRIBE(AdminUpdateUserPasswordForm, FIELD(Password, .json = "password", .binding = "Required"));

struct AdminUpdateUserPermissionsForm {
  bool IsZephrinAdmin = false;
};
DESCRIBE(AdminUpdateUserPermissionsForm, FIELD(IsZephrinAdmin, .json = "isZephrinAdmin"));

constexpr size_t ShortestPassword = 4;

const response::Case UserNotFound{user::ErrUserNotFound, 404, "", response::Cause::Dropped};
const response::Case LastServerAdmin{user::ErrLastServerAdmin, 400, "", response::Cause::Dropped};

}  // namespace

void AdminUsersAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  const auto mayOnUser = [&](std::string_view action) {
    return authorize(middleware::RequireServerAdmin, {action, user::ByURLParamScope});
  };

  routes.Group("/api/admin/users", [&](routing::RouteRegister& users) {
    users.Post("/", authorize(middleware::RequireServerAdmin, ActionUsersCreate),
               Wrap(this, &AdminUsersAPI::AdminCreateUser));
    users.Put("/:id/password", mayOnUser(ActionUsersPasswordWrite),
              Wrap(this, &AdminUsersAPI::AdminUpdateUserPassword));
    users.Put("/:id/permissions", mayOnUser(ActionUsersPermissionsWrite),
              Wrap(this, &AdminUsersAPI::AdminUpdateUserPermissions));
    users.Delete("/:id", mayOnUser(ActionUsersDelete), Wrap(this, &AdminUsersAPI::AdminDeleteUser));
    users.Post("/:id/disable", mayOnUser(ActionUsersDisable), Wrap(this, &AdminUsersAPI::AdminDisableUser));
    users.Post("/:id/enable", mayOnUser(ActionUsersEnable), Wrap(this, &AdminUsersAPI::AdminEnableUser));
    users.Post("/:id/logout", mayOnUser(ActionUsersLogout), Wrap(this, &AdminUsersAPI::AdminLogoutUser));
    users.Get("/:id/auth-tokens", mayOnUser(ActionUsersAuthTokenRead),
              Wrap(this, &AdminUsersAPI::AdminGetUserAuthTokens));
    users.Post("/:id/revoke-auth-token", mayOnUser(ActionUsersAuthTokenWrite),
               Wrap(this, &AdminUsersAPI::AdminRevokeUserAuthToken));
  });
}

Response AdminUsersAPI::AdminCreateUser(ReqContext& c) const {
  const auto form = TRY(request::Bound<AdminCreateUserForm>(c));
  const std::string email(text::TrimSpace(form.Email));
  const std::string login(text::TrimSpace(form.Login));
  if (email.empty() && login.empty()) {
    return response::Error(http::StatusBadRequest, "Validation error, need specify either username or email");
  }
  if (form.Password.size() < ShortestPassword) {
    return response::Error(http::StatusBadRequest, "Password is missing or too short");
  }
  const user::User created =
      TRY_OR(services.Login.CreateUser(c.Ctx(), {.Email = email,
                                                 .Login = login.empty() ? email : login,
                                                 .Name = form.Name,
                                                 .OrgID = form.OrgId,
                                                 .Password = form.Password}),
             response::For(error, "failed to create user",
                           {{models::ErrOrganizationNotFound, 400, ""},
                            {user::ErrUserAlreadyExists, 412,
                             text::Format("User with email '%s' or username '%s' already exists", email, login)}}));
  services.Metrics.ApiAdminUserCreated.Inc();
  return response::JSON(http::StatusOK, UserIdDTO{.Id = created.ID, .Message = "User created"});
}

Response AdminUsersAPI::AdminUpdateUserPassword(ReqContext& c) const {
  const auto form = TRY(request::Bound<AdminUpdateUserPasswordForm>(c));
  const int64_t id = TRY(request::IDParam(c, ":id"));
  if (form.Password.size() < ShortestPassword) {
    return response::Error(http::StatusBadRequest, "New password too short");
  }
  const user::User user =
      TRY_OR(services.Users.GetByID(c.Ctx(), {.Id = id}), response::For(error, "Could not read user from database"));
  TRY_OR(services.Users.ChangePassword(c.Ctx(),
                                       {.NewPassword = util::EncodePassword(form.Password, user.Salt), .UserId = id}),
         response::For(error, "Failed to update user password"));
  return response::Success("User password updated");
}

Response AdminUsersAPI::AdminUpdateUserPermissions(ReqContext& c) const {
  const auto form = TRY(request::Bound<AdminUpdateUserPermissionsForm>(c));
  const int64_t id = TRY(request::IDParam(c, ":id"));
  TRY_OR(services.Users.UpdatePermissions(id, form.IsZephrinAdmin),
         response::For(error, "Failed to update user permissions", {LastServerAdmin}));
  return response::Success("User permissions updated");
}

Response AdminUsersAPI::AdminDeleteUser(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":id"));
  TRY_OR(services.Users.Delete(c.Ctx(), {.UserId = id}),
         response::For(error, "Failed to delete user", {UserNotFound, LastServerAdmin}));
  return response::Success("User deleted");
}

response::OrAnswer<> AdminUsersAPI::RefuseExternalUser(const Context& ctx, int64_t userID,
                                                       std::string_view message) const {
  if (services.AuthInfo.GetAuthInfo(ctx, {.UserId = userID}).Is(user::ErrUserNotFound)) {
    return {};
  }
  return response::Error(http::StatusInternalServerError, message);
}

Response AdminUsersAPI::AdminDisableUser(ReqContext& c) const {
  constexpr std::string_view failed = "Failed to disable user";
  const int64_t id = TRY(request::IDParam(c, ":id"));
  TRY(RefuseExternalUser(c.Ctx(), id, "Could not disable external user"));
  TRY_OR(services.Users.Disable(c.Ctx(), {.UserId = id, .IsDisabled = true}),
         response::For(error, failed, {UserNotFound}));
  // Detached, so that the sessions end even if the caller leaves meanwhile.
  TRY_OR(services.AuthTokens.RevokeAllUserTokens(c.Ctx().Detached(), id), response::For(error, failed));
  return response::Success("User disabled");
}

Response AdminUsersAPI::AdminEnableUser(ReqContext& c) const {
  constexpr std::string_view failed = "Failed to enable user";
  const int64_t id = TRY(request::IDParam(c, ":id"));
  TRY(RefuseExternalUser(c.Ctx(), id, "Could not enable external user"));
  const user::SignedInUser account =
      TRY_OR(services.Users.GetSignedInUser(c.Ctx(), {.UserId = id}), response::For(error, failed, {UserNotFound}));
  if (account.IsDisabled) {
    // A login that was under way when the user was disabled may have left a session, which would count again.
    TRY_OR(services.AuthTokens.RevokeAllUserTokens(c.Ctx(), id), response::For(error, failed));
  }
  TRY_OR(services.Users.Disable(c.Ctx(), {.UserId = id, .IsDisabled = false}),
         response::For(error, failed, {UserNotFound}));
  return response::Success("User enabled");
}

Response AdminUsersAPI::AdminLogoutUser(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":id"));
  if (id == c.UserID) {
    return response::Error(http::StatusBadRequest, "You cannot logout yourself");
  }
  return sessions.LogoutUserFromAllDevicesInternal(c.Ctx(), id);
}

Response AdminUsersAPI::AdminGetUserAuthTokens(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":id"));
  return sessions.GetUserAuthTokensInternal(c, id);
}

Response AdminUsersAPI::AdminRevokeUserAuthToken(ReqContext& c) const {
  const auto command = TRY(request::Bound<dtos::RevokeAuthTokenCmd>(c));
  const int64_t id = TRY(request::IDParam(c, ":id"));
  return sessions.RevokeUserAuthTokenInternal(c, id, command.AuthTokenId);
}

}  // namespace lumeris::api
