/*
 * Calls the services one by one against a test server and checks both what was sent and what came
 * back. SignOnAPI knows which records an operation takes and gives, and makes samples of them.
 * Complete turns a sample into the record that a method wants, and ExpectMade compares the
 * request's body and the decoded answer with the samples again, so a key that a record lacks shows
 * up as a difference. The server is refilled after each checked call, so that deletes and updates
 * do not spoil the next one. The last test scripts the server's answers by hand instead.
 */
#include <algorithm>

#include "admin-tools/vorathvtrautogen/api_application_service_internal_configuration.h"
#include "admin-tools/vorathvtrautogen/api_application_service_status.h"
#include "admin-tools/vorathvtrautogen/api_application_services.h"
#include "admin-tools/vorathvtrautogen/api_banner.h"
#include "admin-tools/vorathvtrautogen/api_builtin_provider.h"
#include "admin-tools/vorathvtrautogen/api_certificates.h"
#include "admin-tools/vorathvtrautogen/api_datacenters.h"
#include "admin-tools/vorathvtrautogen/api_external_identity_provider.h"
#include "admin-tools/vorathvtrautogen/api_external_user_federation.h"
#include "admin-tools/vorathvtrautogen/api_kerberos.h"
#include "admin-tools/vorathvtrautogen/api_resources.h"
#include "admin-tools/vorathvtrautogen/api_security_settings.h"
#include "admin-tools/vorathvtrautogen/api_server_configuration.h"
#include "admin-tools/vorathvtrautogen/api_session_setting.h"
#include "admin-tools/vorathvtrautogen/api_system_information.h"
#include "admin-tools/vorathvtrautogen/api_user_groups.h"
#include "admin-tools/vorathvtrautogen/api_users.h"
#include "base/http/transport.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "suite/testkit/sign_on_server.h"

namespace lumeris::vorathvtrautogen {
namespace {

using suite::testkit::SignOnAPI;

/// Converts to any record, or list of records, with something in every key. Also checks what is sent of an empty one.
struct Complete {
  // Not explicit, so that a test can pass complete as an argument and T is deduced from the
  // parameter, be it a User or a list of records.
  template <class T>
  operator T() const {
    const records::Type& type = records::TypeOf<T>();
    // A list has no name of its own and is asked for by its element's name in brackets: a vector
    // of User becomes [User], a single User stays User.
    const std::string name = type.name.empty() ? text::Concat("[", type.element().name, "]") : std::string(type.name);
    const SignOnAPI api;
    // A record with nothing filled in must still be acceptable to the server; Objection gives an
    // empty text when it is. EXPECT is used because ASSERT needs a function that returns void.
    EXPECT_EQ(api.Objection(name, MUST(json::Parse(MUST(json::Marshal(T()))))), "") << "to an empty " << name;
    // The sample passes through the record here. A key that the record does not know cannot come
    // through, and ExpectMade then finds it missing from the body.
    return MUST(json::Unmarshal<T>(MUST(json::Marshal(api.Sample(name)))));
  }
};

// The test framework builds a new fixture for each TEST_F, so no test sees another's server, token
// or changes.
class SignOnClient : public testing::Test {
 protected:
  SignOnClient() {
    Fill();
    const auto answer = [this](std::string_view method, std::string_view path) {
      // Looks up which record the operation gives and makes the server answer with a sample of it,
      // in place of its own answer. Find must know the method and path, as its outcome is used at
      // once.
      server.Override(method, path, http::StatusOK, MUST(json::Marshal(api.Sample(api.Find(method, path)->Gives))));
    };
    answer("POST", "/auth/v1/providers/builtin/token");
    answer("GET", "/app/v1/application-services/service/client-configuration");
  }

  /// Expects that the last request was `wanted`, with every key in its body, and that nothing of the answer was lost.
  template <class Answer>
  void ExpectMade(std::string_view wanted, const Result<Answer>& outcome) {
    // The call has already been made, since its outcome is the argument. If it failed, the
    // function ends here: nothing more is checked and the server is not refilled.
    ASSERT_OK(outcome) << wanted;
    // Taking the last entry means that earlier requests which nobody checked, such as the icon
    // download, do no harm.
    const std::string request = server.TakeRequests().back();
    // An entry holds method, path and body, parted by spaces. PUT /security/v1/users/user {...} is
    // cut into PUT and the rest, then the rest into path and body. Each cut is at the first space,
    // so spaces inside the JSON stay in the body; without a second space hasBody is false.
    const auto [method, rest, hasRest] = text::Cut(request, " ");
    const auto [path, body, hasBody] = text::Cut(rest, " ");
    EXPECT_EQ(text::Concat(method, " ", path), wanted);
    const SignOnAPI::Operation& operation = *api.Find(method, path);
    if (hasBody) {
      EXPECT_EQ(MUST(json::Parse(body)), api.Sample(operation.Takes)) << wanted;
    }
    // Only answers with a decoded Value are compared. For a Result<http::Response> the condition
    // is false and the block is dropped at compile time, so one function serves both kinds of
    // method.
    if constexpr (requires { outcome->Value; }) {
      // Writing the decoded value out again exposes what reading lost: such a key is missing here
      // but present in the sample.
      const json::Value value = MUST(json::Parse(MUST(json::Marshal(outcome->Value))));
      const json::Value sample = api.Sample(operation.Gives);
      // A list may hold more than the sample, so one item equal to the sample's first is enough.
      // With a sample of [A] and an answer of [B, A] the lists differ, but the count is 1 and the
      // check passes. Other answers must match exactly.
      const bool isWhole = value == sample || (sample.IsArray() && std::ranges::count(value.Items(), sample.At(0)) > 0);
      EXPECT_TRUE(isWhole) << wanted << " gave " << MUST(json::Marshal(value));
    }
    // Puts back what the call removed or changed. Without it, getting the user right after
    // DeleteUser would find nothing.
    Fill();
  }

  // The order of these members matters, as they are built from top to bottom: ctx takes a token
  // from server, and client calls MakeConfiguration, which reads the address and root certificate
  // of server. Neither may be moved above it.
  const SignOnAPI api;
  suite::testkit::SignOnServer server;
  const Context ctx = Context().With(restclient::ContextAccessToken, server.IssueToken());
  const restclient::APIClient client{MakeConfiguration()};
  const Complete complete{};

 private:
  /// The things that the calls are about.
  void Fill() {
    // Pairs a path with the name of the record to store there. The last parts, such as service,
    // center and group, are the ids that the tests pass, so both must change together.
    constexpr std::pair<std::string_view, std::string_view> Things[] = {
        {"/configuration", "VestraneServerConfiguration"},
        {"/app/v1/application-services/service", "ApplicationService"},
        {"/app/v1/datacenters/center", "Datacenter"},
        {"/idp/v1/external-identity-provider/idp", "ExternalIdentityProvider"},
        {"/resource/v1/devices/device", "DeviceResource"},
        {"/security/v1/external-user-storage/store", "UserFederation"},
        {"/security/v1/kerberos-realm/realm", "KerberosRealm"},
        {"/security/v1/user-groups/group", "UserGroup"},
        {"/security/v1/users/user", "User"},
    };
    for (const auto& [path, type] : Things) {
      server.Put(path, MUST(json::Marshal(api.Sample(type))));
    }
    // Links between the things above have no record to store, so just their paths are put: service
    // with center, user with group, and role with group.
    server.Put("/app/v1/datacenters/center/application-services/service");
    server.Put("/security/v1/users/user/user-groups/group");
    server.Put("/security/v1/user-groups/group/role-mappings/portal/role");
  }

  restclient::Configuration MakeConfiguration() const {
    net::CertPool roots;
    // The server's certificate is checked against this root, so the client can connect over TLS
    // without turning the check off.
    roots.AppendCertsFromPEM(server.Root());
    restclient::Configuration configuration = restclient::NewConfiguration();
    // The services' paths are appended to this base, so /security/v1/users is requested as
    // /portal/security/v1/users.
    configuration.BasePath = server.URL() + "portal";
    configuration.HTTPClient.Transport = http::NewTransport({.TLS = {.RootCAs = roots}});
    return configuration;
  }
};

// Deletes come before reads of the same item in this test, which works only because ExpectMade
// refills the server in between.
TEST_F(SignOnClient, KnowsTheRegistry) {
  const ApplicationServiceInternalConfigurationApiService applicationServiceInternalConfiguration(client);
  ExpectMade("GET /app/v1/application-services/service/back-channel-endpoints",
             applicationServiceInternalConfiguration.GetBackChannelEndpointsForApplicationService(ctx, "service"));
  ExpectMade("GET /app/v1/application-services/service/client-features",
             applicationServiceInternalConfiguration.GetClientFeaturesOfApplicationService(ctx, "service"));
  ExpectMade(
      "GET /app/v1/application-services/service/access-controls/sync",
      applicationServiceInternalConfiguration.GetSynchronizedAccessControlSettingsOfApplicationService(ctx, "service"));
  ExpectMade(
      "GET /app/v1/application-services/service/managed-resources/sync",
      applicationServiceInternalConfiguration.GetSynchronizedManagedResourcesOfApplicationService(ctx, "service"));
  ExpectMade(
      "GET /app/v1/application-services/service/access-controls/timestamp",
      applicationServiceInternalConfiguration.GetTimestampOfSynchronizedAccessControlSettingsOfApplicationService(
          ctx, "service"));
  ExpectMade("GET /app/v1/application-services/service/managed-resources/timestamp",
             applicationServiceInternalConfiguration.GetTimestampOfSynchronizedManagedResourcesOfApplicationService(
                 ctx, "service"));
  ExpectMade(
      "POST /app/v1/application-services/service/access-controls/sync",
      applicationServiceInternalConfiguration.SyncAccessControlSettingsOfApplicationService(ctx, "service", complete));
  ExpectMade(
      "POST /app/v1/application-services/service/managed-resources/sync",
      applicationServiceInternalConfiguration.SyncManagedResourcesOfApplicationService(ctx, "service", complete));
  ExpectMade(
      "POST /app/v1/application-services/service/client-features/update",
      applicationServiceInternalConfiguration.UpdateClientFeaturesOfApplicationService(ctx, "service", complete));
  ExpectMade("POST /app/v1/application-services/service/icon/upload",
             applicationServiceInternalConfiguration.UploadIconOfApplicationService(ctx, "service", complete));

  const ApplicationServiceStatusApiService applicationServiceStatus(client);
  ExpectMade("POST /app/v1/application-services/service/update-status",
             applicationServiceStatus.UpdateStatusOfApplicationService(ctx, "service", complete));

  const ApplicationServicesApiService applicationServices(client);
  ExpectMade("POST /app/v1/application-services", applicationServices.CreateApplicationService(ctx, complete));
  ExpectMade("DELETE /app/v1/application-services/service",
             applicationServices.DeleteApplicationService(ctx, "service"));
  // The icon comes as a stream to be read, not as a record that could be written out as JSON, so
  // ExpectMade is not used. The quotes are part of the expected content.
  auto icon = MUST(applicationServices.DownloadIconOfApplicationService(ctx, "service"));
  EXPECT_EQ(MUST(io::ReadAll(*icon.Value)), "\"a file\"");
  ExpectMade("GET /app/v1/application-services/service", applicationServices.GetApplicationService(ctx, "service"));
  ExpectMade("GET /app/v1/application-services/service/client-configuration",
             applicationServices.GetClientConfigurationOfApplicationService(ctx, "service"));
  ExpectMade("GET /app/v1/application-services/service/session",
             applicationServices.GetSessionSettingsOfApplicationService(ctx, "service"));
  ExpectMade("GET /app/v1/application-services/service/status",
             applicationServices.GetStatusOfApplicationService(ctx, "service"));
  ExpectMade("GET /app/v1/application-services/service/version",
             applicationServices.GetVersionOfApplicationService(ctx, "service"));
  ExpectMade("GET /app/v1/application-services", applicationServices.ListApplicationServices(ctx));
  ExpectMade("PUT /app/v1/application-services/service",
             applicationServices.UpdateApplicationService(ctx, "service", complete));

  const DatacentersApiService datacenters(client);
  // Fill has already made this link, so the call must also succeed when there is nothing new to
  // associate.
  ExpectMade("PUT /app/v1/datacenters/center/application-services/service",
             datacenters.AssociateApplicationServiceToDatacenter(ctx, "center", "service"));
  ExpectMade("POST /app/v1/datacenters", datacenters.CreateDatacenter(ctx, complete));
  ExpectMade("DELETE /app/v1/datacenters/center", datacenters.DeleteDatacenter(ctx, "center"));
  ExpectMade("GET /app/v1/datacenters/center", datacenters.GetDatacenter(ctx, "center"));
  ExpectMade("GET /app/v1/datacenters/center/application-services",
             datacenters.ListApplicationServicesAssociatedToDatacenter(ctx, "center"));
  ExpectMade("GET /app/v1/datacenters", datacenters.ListDatacenters(ctx));
  ExpectMade("DELETE /app/v1/datacenters/center/application-services/service",
             datacenters.UnassociateApplicationServiceFromDatacenter(ctx, "center", "service"));
  ExpectMade("PUT /app/v1/datacenters/center", datacenters.UpdateDatacenter(ctx, "center", complete));

  const ResourcesApiService resources(client);
  ExpectMade("GET /resource/v1/devices/device", resources.GetDeviceResource(ctx, "device"));
  ExpectMade("GET /resource/v1/devices", resources.ListDeviceResources(ctx));
}

TEST_F(SignOnClient, KnowsUsersAndWhereTheyComeFrom) {
  const BuiltinProviderApiService builtinProvider(client);
  // Answered by the override from the constructor, so the sample itself comes back and can be
  // compared whole.
  ExpectMade("POST /auth/v1/providers/builtin/token", builtinProvider.GetAccessToken(ctx, complete));
  ExpectMade("GET /auth/v1/providers/builtin/userinfo", builtinProvider.GetUserInfo(ctx));

  const ExternalIdentityProviderApiService externalIdentityProvider(client);
  ExpectMade("POST /idp/v1/external-identity-provider",
             externalIdentityProvider.CreateExternalIdentityProvider(ctx, complete));
  ExpectMade("DELETE /idp/v1/external-identity-provider/idp",
             externalIdentityProvider.DeleteExternalIdentityProvider(ctx, "idp"));
  // The expected text keeps its quotes: the body is handed over as it came, not decoded as a JSON
  // string.
  EXPECT_EQ(MUST(externalIdentityProvider.ExportMetadata(ctx, "idp")).Value, "\"a text\"");
  ExpectMade("GET /idp/v1/external-identity-provider/idp",
             externalIdentityProvider.GetExternalIdentityProvider(ctx, "idp"));
  ExpectMade("POST /idp/v1/protocol-dependent-metadata",
             externalIdentityProvider.IdpProtocolDependentMetadata(ctx, complete));
  ExpectMade("POST /idp/v1/import-metadata", externalIdentityProvider.ImportMetadata(ctx, complete));
  ExpectMade("GET /idp/v1/external-identity-provider", externalIdentityProvider.ListExternalIdentityProvider(ctx));
  ExpectMade("PUT /idp/v1/external-identity-provider/idp",
             externalIdentityProvider.UpdateExternalIdentityProvider(ctx, "idp", complete));

  const ExternalUserFederationApiService externalUserFederation(client);
  ExpectMade("POST /security/v1/external-user-storage", externalUserFederation.CreateUserFederation(ctx, complete));
  ExpectMade("DELETE /security/v1/external-user-storage/store",
             externalUserFederation.DeleteUserFederation(ctx, "store"));
  ExpectMade("GET /security/v1/external-user-storage/store", externalUserFederation.GetUserFederation(ctx, "store"));
  ExpectMade("GET /security/v1/external-user-storage", externalUserFederation.ListUserFederations(ctx));
  ExpectMade("POST /security/v1/external-user-storage/store/remove-imported-users",
             externalUserFederation.RemoveImportedUsersOfUserFederation(ctx, "store"));
  ExpectMade("POST /security/v1/external-user-storage/store/sync-all-users",
             externalUserFederation.SyncAllUsersOfUserFederation(ctx, "store"));
  ExpectMade("POST /security/v1/external-user-storage/store/sync-groups",
             externalUserFederation.SyncGroupsOfUserFederation(ctx, "store"));
  ExpectMade("POST /security/v1/external-user-storage-test-connection",
             externalUserFederation.TestConnection(ctx, complete));
  ExpectMade("POST /security/v1/external-user-storage-test-search-limit-exceeded",
             externalUserFederation.TestSearchLimitExceeded(ctx, complete));
  ExpectMade("PUT /security/v1/external-user-storage/store",
             externalUserFederation.UpdateUserFederation(ctx, "store", complete));

  const KerberosApiService kerberos(client);
  ExpectMade("POST /security/v1/kerberos-realm", kerberos.CreateKerberosRealm(ctx, complete));
  ExpectMade("DELETE /security/v1/kerberos-realm/realm", kerberos.DeleteKerberosRealm(ctx, "realm"));
  ExpectMade("GET /security/v1/kerberos-connection-settings", kerberos.GetKerberosConnectionSetting(ctx));
  ExpectMade("GET /security/v1/kerberos-realm/realm", kerberos.GetKerberosRealm(ctx, "realm"));
  ExpectMade("GET /security/v1/kerberos-realm", kerberos.ListKerberosRealms(ctx));
  ExpectMade("PUT /security/v1/kerberos-connection-settings", kerberos.UpdateKerberosConnectionSetting(ctx, complete));
  ExpectMade("PUT /security/v1/kerberos-realm/realm", kerberos.UpdateKerberosRealm(ctx, "realm", complete));

  const UserGroupsApiService userGroups(client);
  ExpectMade("POST /security/v1/user-groups/group/role-mappings/portal/role",
             userGroups.AssignPortalRoleMappingToUserGroup(ctx, "group", "role"));
  ExpectMade("POST /security/v1/user-groups", userGroups.CreateUserGroup(ctx, complete));
  ExpectMade("DELETE /security/v1/user-groups/group", userGroups.DeleteUserGroup(ctx, "group"));
  ExpectMade("GET /security/v1/user-groups/group/users", userGroups.GetMembersOfUserGroup(ctx, "group"));
  ExpectMade("GET /security/v1/user-groups/group", userGroups.GetUserGroup(ctx, "group"));
  ExpectMade("GET /security/v1/user-groups/group/application-services/service/access-control-policies",
             userGroups.ListApplicationServiceAccessControlPoliciesOfUserGroup(ctx, "group", "service"));
  ExpectMade("GET /security/v1/user-groups/group/role-mappings/portal/available",
             userGroups.ListAvailablePortalRolesOfUserGroup(ctx, "group"));
  ExpectMade("GET /security/v1/user-groups/group/role-mappings/portal",
             userGroups.ListPortalRoleMappingsOfUserGroup(ctx, "group"));
  ExpectMade("GET /security/v1/user-groups", userGroups.ListUserGroups(ctx));
  ExpectMade("DELETE /security/v1/user-groups/group/role-mappings/portal/role",
             userGroups.RemovePortalRoleMappingFromUserGroup(ctx, "group", "role"));
  ExpectMade("PUT /security/v1/user-groups/group", userGroups.UpdateUserGroup(ctx, "group", complete));

  const UsersApiService users(client);
  ExpectMade("PUT /security/v1/users/user/user-groups/group", users.AddUserToUserGroup(ctx, "user", "group"));
  ExpectMade("POST /security/v1/users", users.CreateUser(ctx, complete));
  ExpectMade("DELETE /security/v1/users/user", users.DeleteUser(ctx, "user"));
  ExpectMade("GET /security/v1/users/user", users.GetUser(ctx, "user"));
  ExpectMade("GET /security/v1/users/user/user-groups", users.ListUserGroupsOfUser(ctx, "user"));
  ExpectMade("GET /security/v1/users", users.ListUsers(ctx));
  ExpectMade("DELETE /security/v1/users/user/user-groups/group", users.RemoveUserFromUserGroup(ctx, "user", "group"));
  ExpectMade("PUT /security/v1/users/user/reset-password", users.Resetpassword(ctx, "user", complete));
  ExpectMade("PUT /security/v1/users/user", users.UpdateUser(ctx, "user", complete));
}

TEST_F(SignOnClient, KnowsTheServerItself) {
  const BannerApiService banner(client);
  ExpectMade("GET /security/v1/banner", banner.GetBannerInfo(ctx));
  ExpectMade("GET /security/v1/banner/tags", banner.GetBannerTags(ctx));
  ExpectMade("PUT /security/v1/banner", banner.PutBannerInfo(ctx, complete));
  ExpectMade("POST /security/v1/banner/validate", banner.ValidateBannerInfo(ctx, complete));

  const CertificatesApiService certificates(client);
  ExpectMade("GET /certificate/v1/key-setting", certificates.GetKeySettings(ctx));
  ExpectMade("PUT /certificate/v1/key-setting/update-interval", certificates.SetIntervalToUpdateKeys(ctx, complete));
  ExpectMade("PUT /certificate/v1/key-setting", certificates.UpdateKeys(ctx));

  const SecuritySettingsApiService securitySettings(client);
  ExpectMade("GET /security/v1/password-policy", securitySettings.GetPasswordPolicy(ctx));
  ExpectMade("PUT /security/v1/password-policy", securitySettings.UpdatePasswordPolicy(ctx, complete));

  const ServerConfigurationApiService serverConfiguration(client);
  // The empty context carries no access token, unlike ctx in the other calls, and the
  // configuration must be readable all the same.
  ExpectMade("GET /configuration", serverConfiguration.GetServerConfiguration({}));
  ExpectMade("GET /features", serverConfiguration.GetServerFeatures(ctx));

  const SessionSettingApiService sessionSetting(client);
  ExpectMade("GET /security/v1/session-settings", sessionSetting.GetSessionSettings(ctx));
  ExpectMade("PUT /security/v1/session-settings", sessionSetting.UpdateSessionSettings(ctx, complete));

  const SystemInformationApiService systemInformation(client);
  ExpectMade("GET /system/v1/system-information", systemInformation.GetSystemInformation(ctx));
  ExpectMade("GET /system/v1/version", systemInformation.GetVersionInformation(ctx));
}

TEST_F(SignOnClient, SearchesAndTellsWhyNot) {
  std::vector<std::string> queries;
  // Notes the full request address with its query, then answers OK without a body. The handler
  // keeps queries by reference, so queries must be alive whenever a request for users can arrive.
  server.Override("GET", "/security/v1/users", [&queries](http::ResponseWriter& writer, http::Request& request) {
    queries.push_back(request.RequestURI);
    writer.WriteHeader(http::StatusOK);
  });
  // Tries no search, an empty one, and one with characters that need escaping.
  for (const auto& search :
       {std::optional<std::string>(), std::optional<std::string>(""), std::optional<std::string>("a &")}) {
    // An answer without a body has to be read as an empty list, not as an error.
    EXPECT_THAT(MUST(UsersApiService(client).ListUsers(ctx, search)).Value, testing::IsEmpty());
  }
  // The absent search leaves no question mark, while the empty one leaves search= with no value.
  // In a & the space becomes + and the ampersand %26, which keeps it from being read as the start
  // of another parameter.
  EXPECT_THAT(queries, testing::ElementsAre("/portal/security/v1/users", "/portal/security/v1/users?search=",
                                            "/portal/security/v1/users?search=a+%26"));

  // Both calls get the same status and body, so a difference between their errors can come only
  // from the statuses that each method lists.
  server.Override("POST", "/security/v1/user-groups", http::StatusConflict, R"({"errorMessage":"taken"})");
  server.Override("PUT", "/security/v1/user-groups/group", http::StatusConflict, R"({"errorMessage":"taken"})");
  const auto created = UserGroupsApiService(client).CreateUserGroup(ctx, {});
  const auto updated = UserGroupsApiService(client).UpdateUserGroup(ctx, "group", {});
  // CreateUserGroup lists 409, so the body is decoded and its message can be read from the Model.
  EXPECT_EQ(created.Err().As<restclient::GenericOpenAPIError>()->Model->ErrorMessage, "taken");
  // UpdateUserGroup lists no statuses: the error has the same type, but its Model stays empty.
  // Callers must therefore test Model before they read from it.
  EXPECT_FALSE(updated.Err().As<restclient::GenericOpenAPIError>()->Model);
}

}  // namespace
}  // namespace lumeris::vorathvtrautogen
