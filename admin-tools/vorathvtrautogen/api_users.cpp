/*
 * Manages users by turning each call into one request through the borrowed client. Of the records
 * used here, Credential alone has its JSON keys set in this place; User and UserGroup are
 * described with the groups' service. Membership is added with PUT and removed with DELETE on one
 * path made of both ids.
 */
#include "admin-tools/vorathvtrautogen/api_users.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(Credential, FIELD(Type, .json = "type,omitempty"), FIELD(Value, .json = "value,omitempty"));

Result<http::Response> UsersApiService::AddUserToUserGroup(const Context& ctx, std::string_view id,
                                                           std::string_view userGroupId) const {
  // The values fill the path in order, first the user's id and then the group's.
  return client.Call(ctx, {"PUT", "/security/v1/users/{id}/user-groups/{userGroupId}"}, {.Path = {id, userGroupId}});
}

Result<http::Response> UsersApiService::CreateUser(const Context& ctx, const User& user) const {
  return client.Call(ctx, {"POST", "/security/v1/users", {400, 409, 500}}, {.Body = user});
}

Result<http::Response> UsersApiService::DeleteUser(const Context& ctx, std::string_view id) const {
  return client.Call(ctx, {"DELETE", "/security/v1/users/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<User>> UsersApiService::GetUser(const Context& ctx, std::string_view id) const {
  return client.Call<User>(ctx, {"GET", "/security/v1/users/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<std::vector<UserGroup>>> UsersApiService::ListUserGroupsOfUser(const Context& ctx,
                                                                                         std::string_view id) const {
  return client.Call<std::vector<UserGroup>>(ctx, {"GET", "/security/v1/users/{id}/user-groups"}, {.Path = {id}});
}

Result<restclient::Answer<std::vector<User>>> UsersApiService::ListUsers(
    const Context& ctx, const std::optional<std::string>& search) const {
  // The query is built only if search has a value: none asks for /security/v1/users, an empty one
  // for /security/v1/users?search=.
  return client.Call<std::vector<User>>(ctx, {"GET", "/security/v1/users", {400, 500}},
                                        {.Query = search ? url::Values{{"search", *search}} : url::Values{}});
}

Result<http::Response> UsersApiService::RemoveUserFromUserGroup(const Context& ctx, std::string_view id,
                                                                std::string_view userGroupId) const {
  return client.Call(ctx, {"DELETE", "/security/v1/users/{id}/user-groups/{userGroupId}"}, {.Path = {id, userGroupId}});
}

Result<http::Response> UsersApiService::Resetpassword(const Context& ctx, std::string_view id,
                                                      const Credential& credential) const {
  // The body carries just the credential; the path alone says whose it is.
  return client.Call(ctx, {"PUT", "/security/v1/users/{id}/reset-password", {400, 500}},
                     {.Path = {id}, .Body = credential});
}

Result<http::Response> UsersApiService::UpdateUser(const Context& ctx, std::string_view id, const User& user) const {
  // Unlike in CreateUser, 409 is not listed, so do not count on a Model after a conflict.
  return client.Call(ctx, {"PUT", "/security/v1/users/{id}", {400, 500}}, {.Path = {id}, .Body = user});
}

}  // namespace lumeris::vorathvtrautogen
