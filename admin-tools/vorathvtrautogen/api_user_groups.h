/*
 * Defines the records for groups, users, portal roles and access policies, and a service that
 * manages groups over HTTP. The users' service includes this header for User and UserGroup, so a
 * change to them reaches both. Records that hold others by value come after them: first the
 * presentation, then role and object, then the policy. The service keeps nothing but a borrowed
 * client, so no call depends on an earlier one through it.
 */
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

// The defaults are also what an absent key leaves behind, so an empty string or a false cannot
// show whether the server sent it.
struct UserGroup {
  std::string Id;
  std::string Name;
  std::string Path;
  std::string Dn;
  std::string Description;
  bool Builtin = false;
  bool Essential = false;
  bool External = false;
};
RECORD(UserGroup);

struct FederatedIdentitiy {
  std::string Alias;
  std::string DisplayName;
};
RECORD(FederatedIdentitiy);

struct User {
  std::string Id;
  std::string Username;
  std::string FirstName;
  std::string LastName;
  std::string Email;
  std::string Dn;
  std::string Description;
  // Starts as false, so a User filled in by hand is not enabled until this is set.
  bool Enabled = false;
  bool Builtin = false;
  std::vector<FederatedIdentitiy> FederatedIdentities;
};
RECORD(User);

struct ApplicationServiceAccessControlPresentation {
  std::string ReferencePageUri;
};
RECORD(ApplicationServiceAccessControlPresentation);

// Has the same fields as ApplicationServiceAccessControlObject but is a type of its own, so the
// compiler keeps the two halves of a policy apart.
struct ApplicationServiceAccessControlRole {
  std::string ReferenceId;
  std::string ReferenceName;
  ApplicationServiceAccessControlPresentation Presentation;
};
RECORD(ApplicationServiceAccessControlRole);

struct ApplicationServiceAccessControlObject {
  std::string ReferenceId;
  std::string ReferenceName;
  ApplicationServiceAccessControlPresentation Presentation;
};
RECORD(ApplicationServiceAccessControlObject);

// Pairs one role with one object, so a role over two objects takes two policies.
struct ApplicationServiceAccessControlPolicy {
  ApplicationServiceAccessControlRole Role;
  ApplicationServiceAccessControlObject Object;
};
RECORD(ApplicationServiceAccessControlPolicy);

struct PortalRole {
  std::string Id;
  std::string Name;
  std::string Description;
  bool Builtin = false;
  bool Essential = false;
};
RECORD(PortalRole);

/// Groups of users, with their roles and rights.
class UserGroupsApiService {
 public:
  explicit UserGroupsApiService(const restclient::APIClient& client) : client(client) {}

  Result<http::Response> AssignPortalRoleMappingToUserGroup(const Context& ctx, std::string_view id,
                                                            std::string_view roleName) const;
  Result<http::Response> CreateUserGroup(const Context& ctx, const UserGroup& userGroup) const;
  Result<http::Response> DeleteUserGroup(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<std::vector<User>>> GetMembersOfUserGroup(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<UserGroup>> GetUserGroup(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<std::vector<ApplicationServiceAccessControlPolicy>>>
  ListApplicationServiceAccessControlPoliciesOfUserGroup(const Context& ctx, std::string_view id,
                                                         std::string_view applicationServiceId) const;
  Result<restclient::Answer<std::vector<PortalRole>>> ListAvailablePortalRolesOfUserGroup(const Context& ctx,
                                                                                          std::string_view id) const;
  Result<restclient::Answer<std::vector<PortalRole>>> ListPortalRoleMappingsOfUserGroup(const Context& ctx,
                                                                                        std::string_view id) const;
  // Leaving search out asks without a filter; an empty string sends an empty filter.
  Result<restclient::Answer<std::vector<UserGroup>>> ListUserGroups(
      const Context& ctx, const std::optional<std::string>& search = std::nullopt) const;
  Result<http::Response> RemovePortalRoleMappingFromUserGroup(const Context& ctx, std::string_view id,
                                                              std::string_view roleName) const;
  Result<http::Response> UpdateUserGroup(const Context& ctx, std::string_view id, const UserGroup& userGroup) const;

 private:
  // A reference, so the client must outlive the service, and the service cannot be assigned to.
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
