#include "admin-tools/vorathvtrautogen/api_external_user_federation.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(UserFederation, FIELD(Id, .json = "id,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Priority, .json = "priority,omitempty"),
         FIELD(UserAuthenticationProtocol, .json = "userAuthenticationProtocol,omitempty"),
         FIELD(Vendor, .json = "vendor,omitempty"), FIELD(ConnectionUrl, .json = "connectionUrl,omitempty"),
         FIELD(BaseDn, .json = "baseDn,omitempty"), FIELD(BindDn, .json = "bindDn,omitempty"),
         FIELD(BindPassword, .json = "bindPassword,omitempty"),
         FIELD(GroupEntryDnList, .json = "groupEntryDnList,omitempty"),
         FIELD(KerberosRealm, .json = "kerberosRealm,omitempty"), FIELD(Enabled, .json = "enabled,omitempty"),
         FIELD(DefaultGroupMappingEnabled, .json = "defaultGroupMappingEnabled,omitempty"),
         FIELD(Config, .json = "config,omitempty"));

DESCRIBE(TestLdapConnection, FIELD(Action, .json = "action,omitempty"),
         FIELD(ConnectionUrl, .json = "connectionUrl,omitempty"), FIELD(BindDn, .json = "bindDn,omitempty"),
         FIELD(BindCredential, .json = "bindCredential,omitempty"));

DESCRIBE(TestLdapSearchLimit, FIELD(ConnectionUrl, .json = "connectionUrl"), FIELD(BindDn, .json = "bindDn"),
         FIELD(BindPassword, .json = "bindPassword"), FIELD(BaseDn, .json = "baseDn"),
         FIELD(ObjectClasses, .json = "objectClasses"), FIELD(SearchScope, .json = "searchScope"),
         FIELD(UsernameLDAPAttribute, .json = "usernameLDAPAttribute"),
         FIELD(CustomUserSearchFilter, .json = "customUserSearchFilter,omitempty"));

DESCRIBE(SearchCountResult, FIELD(Count, .json = "count,omitempty"), FIELD(MaxValue, .json = "maxValue,omitempty"));

Result<http::Response> ExternalUserFederationApiService::CreateUserFederation(
    const Context& ctx, const UserFederation& userFederation) const {
  return client.Call(ctx, {"POST", "/security/v1/external-user-storage", {400, 409, 500}}, {.Body = userFederation});
}

Result<http::Response> ExternalUserFederationApiService::DeleteUserFederation(const Context& ctx,
                                                                              std::string_view id) const {
  return client.Call(ctx, {"DELETE", "/security/v1/external-user-storage/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<UserFederation>> ExternalUserFederationApiService::GetUserFederation(
    const Context& ctx, std::string_view id) const {
  return client.Call<UserFederation>(ctx, {"GET", "/security/v1/external-user-storage/{id}"}, {.Path = {id}});
}

Result<restclient::Answer<std::vector<UserFederation>>> ExternalUserFederationApiService::ListUserFederations(
    const Context& ctx) const {
  return client.Call<std::vector<UserFederation>>(ctx, {"GET", "/security/v1/external-user-storage", {400, 500}});
}

Result<http::Response> ExternalUserFederationApiService::RemoveImportedUsersOfUserFederation(
    const Context& ctx, std::string_view id) const {
  return client.Call(ctx, {"POST", "/security/v1/external-user-storage/{id}/remove-imported-users", {400, 409, 500}},
                     {.Path = {id}});
}

Result<http::Response> ExternalUserFederationApiService::SyncAllUsersOfUserFederation(const Context& ctx,
                                                                                      std::string_view id) const {
  return client.Call(ctx, {"POST", "/security/v1/external-user-storage/{id}/sync-all-users", {400, 409, 500}},
                     {.Path = {id}});
}

Result<http::Response> ExternalUserFederationApiService::SyncGroupsOfUserFederation(const Context& ctx,
                                                                                    std::string_view id) const {
  return client.Call(ctx, {"POST", "/security/v1/external-user-storage/{id}/sync-groups", {400, 409, 500}},
                     {.Path = {id}});
}

Result<http::Response> ExternalUserFederationApiService::TestConnection(
    const Context& ctx, const TestLdapConnection& testLdapConnection) const {
  return client.Call(ctx, {"POST", "/security/v1/external-user-storage-test-connection", {400, 500}},
                     {.Body = testLdapConnection});
}

Result<restclient::Answer<SearchCountResult>> ExternalUserFederationApiService::TestSearchLimitExceeded(
    const Context& ctx, const TestLdapSearchLimit& testLdapSearchLimit) const {
  return client.Call<SearchCountResult>(
      ctx, {"POST", "/security/v1/external-user-storage-test-search-limit-exceeded", {400, 500}},
      {.Body = testLdapSearchLimit});
}

Result<http::Response> ExternalUserFederationApiService::UpdateUserFederation(
    const Context& ctx, std::string_view id, const UserFederation& userFederation) const {
  return client.Call(ctx, {"PUT", "/security/v1/external-user-storage/{id}", {400, 409, 500}},
                     {.Path = {id}, .Body = userFederation});
}

}  // namespace lumeris::vorathvtrautogen
