/*
 * Creates, reads, changes and removes users, resets their passwords, and puts them in and out of
 * groups. User and UserGroup come from the groups' header, so both services exchange the same
 * types.
 */
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "admin-tools/vorathvtrautogen/api_user_groups.h"
#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

// Both fields are free text that is passed on as given; no check is made here.
struct Credential {
  std::string Type;
  std::string Value;
};
RECORD(Credential);

/// Users, with their groups and passwords.
class UsersApiService {
 public:
  explicit UsersApiService(const restclient::APIClient& client) : client(client) {}

  Result<http::Response> AddUserToUserGroup(const Context& ctx, std::string_view id,
                                            std::string_view userGroupId) const;
  Result<http::Response> CreateUser(const Context& ctx, const User& user) const;
  Result<http::Response> DeleteUser(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<User>> GetUser(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<std::vector<UserGroup>>> ListUserGroupsOfUser(const Context& ctx,
                                                                          std::string_view id) const;
  // The default, nullopt, sends no search at all, which is not the same as sending an empty one.
  Result<restclient::Answer<std::vector<User>>> ListUsers(
      const Context& ctx, const std::optional<std::string>& search = std::nullopt) const;
  Result<http::Response> RemoveUserFromUserGroup(const Context& ctx, std::string_view id,
                                                 std::string_view userGroupId) const;
  Result<http::Response> Resetpassword(const Context& ctx, std::string_view id, const Credential& credential) const;
  Result<http::Response> UpdateUser(const Context& ctx, std::string_view id, const User& user) const;

 private:
  // Borrowed, not owned: keep the client alive as long as this service.
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
