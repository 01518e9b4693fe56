/*
 * Turns each call on user groups into one HTTP request and names the type that a JSON answer is to
 * become. The DESCRIBE tables tie the records to their keys; some records nest, so that a policy
 * holds a role and an object, and both of these hold a presentation. The methods keep no state:
 * they fill a path, a query or a body and pass it to client.Call with the caller's context. A
 * refusal by the server comes back as the error of the Result.
 */
#include "admin-tools/vorathvtrautogen/api_user_groups.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(UserGroup, FIELD(Id, .json = "id,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Path, .json = "path,omitempty"), FIELD(Dn, .json = "dn,omitempty"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Builtin, .json = "builtin,omitempty"),
         FIELD(Essential, .json = "essential,omitempty"), FIELD(External, .json = "external,omitempty"));

DESCRIBE(FederatedIdentitiy, FIELD(Alias, .json = "alias,omitempty"),
         FIELD(DisplayName, .json = "displayName,omitempty"));

// The users' service sends and reads User through these keys too, so a change here reaches both
// services.
DESCRIBE(User, FIELD(Id, .json = "id,omitempty"), FIELD(Username, .json = "username,omitempty"),
         FIELD(FirstName, .json = "firstName,omitempty"), FIELD(LastName, .json = "lastName,omitempty"),
         FIELD(Email, .json = "email,omitempty"), FIELD(Dn, .json = "dn,omitempty"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Enabled, .json = "enabled,omitempty"),
         FIELD(Builtin, .json = "builtin,omitempty"),
         FIELD(FederatedIdentities, .json = "federatedIdentities,omitempty"));

DESCRIBE(ApplicationServiceAccessControlPresentation, FIELD(ReferencePageUri, .json = "referencePageUri,omitempty"));

DESCRIBE(ApplicationServiceAccessControlRole, FIELD(ReferenceId, .json = "referenceId,omitempty"),
         FIELD(ReferenceName, .json = "referenceName,omitempty"), FIELD(Presentation, .json = "presentation"));

DESCRIBE(ApplicationServiceAccessControlObject, FIELD(ReferenceId, .json = "referenceId,omitempty"),
         FIELD(ReferenceName, .json = "referenceName,omitempty"), FIELD(Presentation, .json = "presentation"));

// Role, object and the presentation inside them have no omitempty, so their keys are written even
// when nothing is filled in: an empty policy gives
// {"role":{"presentation":{}},"object":{"presentation":{}}}.
DESCRIBE(ApplicationServiceAccessControlPolicy, FIELD(Role, .json = "role"), FIELD(Object, .json = "object"));

DESCRIBE(PortalRole, FIELD(Id, .json = "id,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Builtin, .json = "builtin,omitempty"),
         FIELD(Essential, .json = "essential,omitempty"));

Result<http::Response> UserGroupsApiService::AssignPortalRoleMappingToUserGroup(const Context& ctx, std::string_view id,
                                                                                std::string_view roleName) const {
  // Path values fill the template by position, not by name. Both are string_views, so swapping
  // them would compile and ask for the wrong path. With group and role the path is
  // /security/v1/user-groups/group/role-mappings/portal/role.
  return client.Call(ctx, {"POST", "/security/v1/user-groups/{id}/role-mappings/portal/{roleName}"},
                     {.Path = {id, roleName}});
}

Result<http::Response> UserGroupsApiService::CreateUserGroup(const Context& ctx, const UserGroup& userGroup) const {
  // Since 409 is listed, the server's message about a conflicting group reaches the caller in the
  // error's Model.
  return client.Call(ctx, {"POST", "/security/v1/user-groups", {400, 409, 500}}, {.Body = userGroup});
}

Result<http::Response> UserGroupsApiService::DeleteUserGroup(const Context& ctx, std::string_view id) const {
  return client.Call(ctx, {"DELETE", "/security/v1/user-groups/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<std::vector<User>>> UserGroupsApiService::GetMembersOfUserGroup(const Context& ctx,
                                                                                          std::string_view id) const {
  return client.Call<std::vector<User>>(ctx, {"GET", "/security/v1/user-groups/{id}/users"}, {.Path = {id}});
}

Result<restclient::Answer<UserGroup>> UserGroupsApiService::GetUserGroup(const Context& ctx,
                                                                         std::string_view id) const {
  return client.Call<UserGroup>(ctx, {"GET", "/security/v1/user-groups/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<std::vector<ApplicationServiceAccessControlPolicy>>>
UserGroupsApiService::ListApplicationServiceAccessControlPoliciesOfUserGroup(
    const Context& ctx, std::string_view id, std::string_view applicationServiceId) const {
  return client.Call<std::vector<ApplicationServiceAccessControlPolicy>>(
      ctx, {"GET", "/security/v1/user-groups/{id}/application-services/{applicationServiceId}/access-control-policies"},
      {.Path = {id, applicationServiceId}});
}

Result<restclient::Answer<std::vector<PortalRole>>> UserGroupsApiService::ListAvailablePortalRolesOfUserGroup(
    const Context& ctx, std::string_view id) const {
  // Gives the same type as ListPortalRoleMappingsOfUserGroup; the trailing /available is all that
  // tells the two requests apart.
  return client.Call<std::vector<PortalRole>>(
      ctx, {"GET", "/security/v1/user-groups/{id}/role-mappings/portal/available"}, {.Path = {id}});
}

Result<restclient::Answer<std::vector<PortalRole>>> UserGroupsApiService::ListPortalRoleMappingsOfUserGroup(
    const Context& ctx, std::string_view id) const {
  return client.Call<std::vector<PortalRole>>(ctx, {"GET", "/security/v1/user-groups/{id}/role-mappings/portal"},
                                              {.Path = {id}});
}

Result<restclient::Answer<std::vector<UserGroup>>> UserGroupsApiService::ListUserGroups(
    const Context& ctx, const std::optional<std::string>& search) const {
  // No search sends no query at all, while an empty string still sends search= with nothing after
  // it, so these are two different requests. The text is escaped on the way: a & goes out as
  // search=a+%26.
  return client.Call<std::vector<UserGroup>>(ctx, {"GET", "/security/v1/user-groups", {400, 500}},
                                             {.Query = search ? url::Values{{"search", *search}} : url::Values{}});
}

Result<http::Response> UserGroupsApiService::RemovePortalRoleMappingFromUserGroup(const Context& ctx,
                                                                                  std::string_view id,
                                                                                  std::string_view roleName) const {
  // Mirrors AssignPortalRoleMappingToUserGroup, with the same path and order of values but DELETE
  // for POST.
  return client.Call(ctx, {"DELETE", "/security/v1/user-groups/{id}/role-mappings/portal/{roleName}"},
                     {.Path = {id, roleName}});
}

Result<http::Response> UserGroupsApiService::UpdateUserGroup(const Context& ctx, std::string_view id,
                                                             const UserGroup& userGroup) const {
  // Lists no statuses, so a 409 still fails but leaves the error's Model empty, unlike in
  // CreateUserGroup. The id argument alone picks the group; userGroup.Id plays no part in the
  // path.
  return client.Call(ctx, {"PUT", "/security/v1/user-groups/{id}"}, {.Path = {id}, .Body = userGroup});
}

}  // namespace lumeris::vorathvtrautogen
