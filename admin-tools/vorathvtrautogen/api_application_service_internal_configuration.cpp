/*
 * Reads and writes what the server holds about one application service: its access control,
 * managed resources, client features, back-channel endpoints and icon. The DESCRIBE blocks tie
 * each record field to its JSON key. The methods below them name an HTTP operation, supply the
 * service id for the {id} part of its path and hand both to the shared client. Reads come back
 * decoded in an Answer, while writes give the caller the plain response. No method keeps state
 * between calls, and the context goes to the client as it came.
 */
#include "admin-tools/vorathvtrautogen/api_application_service_internal_configuration.h"

namespace lumeris::vorathvtrautogen {

// Only Name has omitempty: a component with an empty Name travels without that key, while an empty
// Id, Type or State still travels as "".
DESCRIBE(FeatureComponent, FIELD(Id, .json = "id"), FIELD(Name, .json = "name,omitempty"), FIELD(Type, .json = "type"),
         FIELD(State, .json = "state"));

// Components has no omitempty, so an unset list does not drop its key the way an empty Name does.
DESCRIBE(Feature, FIELD(Id, .json = "id"), FIELD(Name, .json = "name,omitempty"), FIELD(State, .json = "state"),
         FIELD(Components, .json = "components"));

// An empty page URI drops the key, which leaves {} for the presentation. The records that embed it
// still write their own "presentation" key, because that field has no omitempty.
DESCRIBE(AsiAccessControlPresentation, FIELD(ReferencePageUri, .json = "referencePageUri,omitempty"));

DESCRIBE(AsiAccessControlSubject, FIELD(ReferenceId, .json = "referenceId"),
         FIELD(ReferenceType, .json = "referenceType"), FIELD(ReferenceName, .json = "referenceName"),
         FIELD(Attributes, .json = "attributes"), FIELD(Presentation, .json = "presentation"));

// The keys are the same as for a subject, so nothing inside an entry tells the two apart. Only the
// list that holds it, "subjects" or "roles", does.
DESCRIBE(AsiAccessControlRole, FIELD(ReferenceId, .json = "referenceId"), FIELD(ReferenceType, .json = "referenceType"),
         FIELD(ReferenceName, .json = "referenceName"), FIELD(Attributes, .json = "attributes"),
         FIELD(Presentation, .json = "presentation"));

DESCRIBE(AsiAccessControlObjectBinding, FIELD(ReferenceId, .json = "referenceId"));

DESCRIBE(AsiAccessControlResourceBinding, FIELD(ReferenceId, .json = "referenceId"));

// Children and resources are written as references, not nested in full: an object with the child
// "b" gives "childObjectBindings":[{"referenceId":"b"}], and "b" needs its own entry to carry a
// name or attributes.
DESCRIBE(AsiAccessControlObject, FIELD(ReferenceId, .json = "referenceId"),
         FIELD(ReferenceType, .json = "referenceType"), FIELD(ReferenceName, .json = "referenceName"),
         FIELD(ChildObjectBindings, .json = "childObjectBindings"), FIELD(ResourceBindings, .json = "resourceBindings"),
         FIELD(Attributes, .json = "attributes"), FIELD(Presentation, .json = "presentation"));

DESCRIBE(AsiAccessControlSubjectBinding, FIELD(ReferenceId, .json = "referenceId"));

DESCRIBE(AsiAccessControlRoleBinding, FIELD(ReferenceId, .json = "referenceId"));

// Each binding is a single object and not a list, so one assignment joins one subject, one role
// and one object. For the subject "u1" it writes "subjectBinding":{"referenceId":"u1"}. Two roles
// for that subject take two assignments.
DESCRIBE(AsiAccessControlPolicyAssignment, FIELD(ReferenceId, .json = "referenceId"),
         FIELD(SubjectBinding, .json = "subjectBinding"), FIELD(RoleBinding, .json = "roleBinding"),
         FIELD(ObjectBinding, .json = "objectBinding"), FIELD(Attributes, .json = "attributes"),
         FIELD(Presentation, .json = "presentation"));

DESCRIBE(AsiAccessControl, FIELD(Subjects, .json = "subjects"), FIELD(Roles, .json = "roles"),
         FIELD(Objects, .json = "objects"), FIELD(PolicyAssignments, .json = "policyAssignments"));

DESCRIBE(AsiManagedResourceBinding, FIELD(ReferenceId, .json = "referenceId"));

// Without omitempty, an empty URI goes out as "referencePageUri":"", where
// AsiAccessControlPresentation would leave the key out. Keep the two apart, since sharing one
// description would change what is sent.
DESCRIBE(AsiManagedResourcePresentation, FIELD(ReferencePageUri, .json = "referencePageUri"));

DESCRIBE(AsiManagedResource, FIELD(ReferenceId, .json = "referenceId"), FIELD(ReferenceType, .json = "referenceType"),
         FIELD(ReferenceName, .json = "referenceName"), FIELD(CommonType, .json = "commonType"),
         FIELD(SubResourceBindings, .json = "subResourceBindings"), FIELD(Attributes, .json = "attributes"),
         FIELD(Presentation, .json = "presentation"));

// Because 0 is left out when written, a timestamp of 0 and a missing one look the same in JSON.
DESCRIBE(AsiSynchronizedTimestamp, FIELD(SynchronizedAt, .json = "synchronizedAt,omitempty"));

DESCRIBE(AsiIcon, FIELD(Icon, .json = "icon"), FIELD(ContentType, .json = "contentType,omitempty"));

// The answer is read into an open map from string to string, so new keys from the server need no
// change here and no DESCRIBE.
Result<restclient::Answer<std::map<std::string, std::string>>>
ApplicationServiceInternalConfigurationApiService::GetBackChannelEndpointsForApplicationService(
    const Context& ctx, std::string_view id) const {
  return client.Call<std::map<std::string, std::string>>(
      ctx, {"GET", "/app/v1/application-services/{id}/back-channel-endpoints"}, {.Path = {id}});
}

// Reads from the bare client-features path. The matching write goes to a different one, which ends
// in /update.
Result<restclient::Answer<std::vector<Feature>>>
ApplicationServiceInternalConfigurationApiService::GetClientFeaturesOfApplicationService(const Context& ctx,
                                                                                         std::string_view id) const {
  return client.Call<std::vector<Feature>>(ctx, {"GET", "/app/v1/application-services/{id}/client-features"},
                                           {.Path = {id}});
}

// Shares its path with SyncAccessControlSettingsOfApplicationService. Only the HTTP method
// differs: GET reads the settings, POST sends them.
Result<restclient::Answer<AsiAccessControl>>
ApplicationServiceInternalConfigurationApiService::GetSynchronizedAccessControlSettingsOfApplicationService(
    const Context& ctx, std::string_view id) const {
  return client.Call<AsiAccessControl>(ctx, {"GET", "/app/v1/application-services/{id}/access-controls/sync"},
                                       {.Path = {id}});
}

Result<restclient::Answer<std::vector<AsiManagedResource>>>
ApplicationServiceInternalConfigurationApiService::GetSynchronizedManagedResourcesOfApplicationService(
    const Context& ctx, std::string_view id) const {
  return client.Call<std::vector<AsiManagedResource>>(
      ctx, {"GET", "/app/v1/application-services/{id}/managed-resources/sync"}, {.Path = {id}});
}

// Asks for the timestamp alone, so a caller can look at it without fetching the subjects, roles,
// objects and assignments.
Result<restclient::Answer<AsiSynchronizedTimestamp>>
ApplicationServiceInternalConfigurationApiService::GetTimestampOfSynchronizedAccessControlSettingsOfApplicationService(
    const Context& ctx, std::string_view id) const {
  return client.Call<AsiSynchronizedTimestamp>(
      ctx, {"GET", "/app/v1/application-services/{id}/access-controls/timestamp"}, {.Path = {id}});
}

Result<restclient::Answer<AsiSynchronizedTimestamp>>
ApplicationServiceInternalConfigurationApiService::GetTimestampOfSynchronizedManagedResourcesOfApplicationService(
    const Context& ctx, std::string_view id) const {
  return client.Call<AsiSynchronizedTimestamp>(
      ctx, {"GET", "/app/v1/application-services/{id}/managed-resources/timestamp"}, {.Path = {id}});
}

// The body is the whole AsiAccessControl with its four lists. There is no parameter for sending a
// single subject or role, so a caller who changes one entry still passes the complete record.
Result<http::Response> ApplicationServiceInternalConfigurationApiService::SyncAccessControlSettingsOfApplicationService(
    const Context& ctx, std::string_view id, const AsiAccessControl& asiAccessControl) const {
  return client.Call(ctx, {"POST", "/app/v1/application-services/{id}/access-controls/sync"},
                     {.Path = {id}, .Body = asiAccessControl});
}

// The vector itself is the body, so the request holds a JSON array at its top level and not an
// object with a named list.
Result<http::Response> ApplicationServiceInternalConfigurationApiService::SyncManagedResourcesOfApplicationService(
    const Context& ctx, std::string_view id, const std::vector<AsiManagedResource>& asiManagedResource) const {
  return client.Call(ctx, {"POST", "/app/v1/application-services/{id}/managed-resources/sync"},
                     {.Path = {id}, .Body = asiManagedResource});
}

// This is the one operation in the class that states the list {400, 500} after its path; the
// others leave that part of the operation at its default.
Result<http::Response> ApplicationServiceInternalConfigurationApiService::UpdateClientFeaturesOfApplicationService(
    const Context& ctx, std::string_view id, const std::vector<Feature>& feature) const {
  return client.Call(ctx, {"POST", "/app/v1/application-services/{id}/client-features/update", {400, 500}},
                     {.Path = {id}, .Body = feature});
}

// The icon travels inside a JSON record next to its content type, not as a raw image body.
Result<http::Response> ApplicationServiceInternalConfigurationApiService::UploadIconOfApplicationService(
    const Context& ctx, std::string_view id, const AsiIcon& asiIcon) const {
  return client.Call(ctx, {"POST", "/app/v1/application-services/{id}/icon/upload"}, {.Path = {id}, .Body = asiIcon});
}

}  // namespace lumeris::vorathvtrautogen
