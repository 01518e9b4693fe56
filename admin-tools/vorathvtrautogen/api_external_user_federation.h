#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct UserFederation {
  std::string Id;
  std::string Name;
  int32_t Priority = 0;
  std::string UserAuthenticationProtocol;
  std::string Vendor;
  std::string ConnectionUrl;
  std::string BaseDn;
  std::string BindDn;
  std::string BindPassword;
  std::vector<std::string> GroupEntryDnList;
  std::string KerberosRealm;
  bool Enabled = false;
  bool DefaultGroupMappingEnabled = false;
  std::map<std::string, std::string> Config;
};
RECORD(UserFederation);

struct TestLdapConnection {
  std::string Action;
  std::string ConnectionUrl;
  std::string BindDn;
  std::string BindCredential;
};
RECORD(TestLdapConnection);

struct TestLdapSearchLimit {
  std::string ConnectionUrl;
  std::string BindDn;
  std::string BindPassword;
  std::string BaseDn;
  std::string ObjectClasses;
  int32_t SearchScope = 0;
  std::string UsernameLDAPAttribute;
  std::string CustomUserSearchFilter;
};
RECORD(TestLdapSearchLimit);

struct SearchCountResult {
  int32_t Count = 0;
  int32_t MaxValue = 0;
};
RECORD(SearchCountResult);

/// Directories from which the server takes users.
class ExternalUserFederationApiService {
 public:
  explicit ExternalUserFederationApiService(const restclient::APIClient& client) : client(client) {}

  Result<http::Response> CreateUserFederation(const Context& ctx, const UserFederation& userFederation) const;
  Result<http::Response> DeleteUserFederation(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<UserFederation>> GetUserFederation(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<std::vector<UserFederation>>> ListUserFederations(const Context& ctx) const;
  Result<http::Response> RemoveImportedUsersOfUserFederation(const Context& ctx, std::string_view id) const;
  Result<http::Response> SyncAllUsersOfUserFederation(const Context& ctx, std::string_view id) const;
  Result<http::Response> SyncGroupsOfUserFederation(const Context& ctx, std::string_view id) const;
  Result<http::Response> TestConnection(const Context& ctx, const TestLdapConnection& testLdapConnection) const;
  Result<restclient::Answer<SearchCountResult>> TestSearchLimitExceeded(
      const Context& ctx, const TestLdapSearchLimit& testLdapSearchLimit) const;
  Result<http::Response> UpdateUserFederation(const Context& ctx, std::string_view id,
                                              const UserFederation& userFederation) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
