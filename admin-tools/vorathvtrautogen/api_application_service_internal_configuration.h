/*
 * Declares the records and calls through which an application service and the server exchange
 * access control, managed resources, features and icons. Each struct is a plain value that RECORD
 * registers here and DESCRIBE maps to JSON keys in the .cpp, so a new field needs an entry there
 * too. Entries refer to one another by ReferenceId through small binding structs, which keeps the
 * lists flat. The service class borrows its client and adds no state of its own.
 */
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct FeatureComponent {
  std::string Id;
  std::string Name;
  std::string Type;
  std::string State;
};
RECORD(FeatureComponent);

// A feature has its own State besides the State of each component; nothing here derives one from
// the other.
struct Feature {
  std::string Id;
  std::string Name;
  std::string State;
  // The optional separates "no list given" from "a list with no components", which a plain vector
  // could not.
  std::optional<std::vector<FeatureComponent>> Components;
};
RECORD(Feature);

struct AsiAccessControlPresentation {
  std::string ReferencePageUri;
};
RECORD(AsiAccessControlPresentation);

struct AsiAccessControlSubject {
  std::string ReferenceId;
  std::string ReferenceType;
  std::string ReferenceName;
  // Check that the map is there before reading it: an unset optional differs from an empty map.
  std::optional<std::map<std::string, std::string>> Attributes;
  AsiAccessControlPresentation Presentation;
};
RECORD(AsiAccessControlSubject);

struct AsiAccessControlRole {
  std::string ReferenceId;
  std::string ReferenceType;
  std::string ReferenceName;
  std::optional<std::map<std::string, std::string>> Attributes;
  AsiAccessControlPresentation Presentation;
};
RECORD(AsiAccessControlRole);

// Holds an id and nothing else. It is a type of its own, so the compiler refuses it where a
// subject, role or resource binding is expected, although all of them have the same content.
struct AsiAccessControlObjectBinding {
  std::string ReferenceId;
};
RECORD(AsiAccessControlObjectBinding);

struct AsiAccessControlResourceBinding {
  std::string ReferenceId;
};
RECORD(AsiAccessControlResourceBinding);

// A node in a graph of objects. Children are named by id, so one object can appear under several
// parents without being copied.
struct AsiAccessControlObject {
  std::string ReferenceId;
  std::string ReferenceType;
  std::string ReferenceName;
  // Each entry names another object by its ReferenceId.
  std::optional<std::vector<AsiAccessControlObjectBinding>> ChildObjectBindings;
  std::optional<std::vector<AsiAccessControlResourceBinding>> ResourceBindings;
  std::optional<std::map<std::string, std::string>> Attributes;
  AsiAccessControlPresentation Presentation;
};
RECORD(AsiAccessControlObject);

struct AsiAccessControlSubjectBinding {
  std::string ReferenceId;
};
RECORD(AsiAccessControlSubjectBinding);

struct AsiAccessControlRoleBinding {
  std::string ReferenceId;
};
RECORD(AsiAccessControlRoleBinding);

// Ties a subject to a role on an object. The three bindings are plain members, not optionals, so
// an assignment always has all of them, and one that was not filled in has an empty ReferenceId.
struct AsiAccessControlPolicyAssignment {
  std::string ReferenceId;
  AsiAccessControlSubjectBinding SubjectBinding;
  AsiAccessControlRoleBinding RoleBinding;
  AsiAccessControlObjectBinding ObjectBinding;
  std::optional<std::map<std::string, std::string>> Attributes;
  AsiAccessControlPresentation Presentation;
};
RECORD(AsiAccessControlPolicyAssignment);

// The full set of settings, as read and sent in one piece. Assignments refer to entries of the
// other three lists by id, so renaming a ReferenceId means changing the bindings that use it as
// well.
struct AsiAccessControl {
  std::optional<std::vector<AsiAccessControlSubject>> Subjects;
  std::optional<std::vector<AsiAccessControlRole>> Roles;
  std::optional<std::vector<AsiAccessControlObject>> Objects;
  std::optional<std::vector<AsiAccessControlPolicyAssignment>> PolicyAssignments;
};
RECORD(AsiAccessControl);

struct AsiManagedResourceBinding {
  std::string ReferenceId;
};
RECORD(AsiManagedResourceBinding);

struct AsiManagedResourcePresentation {
  std::string ReferencePageUri;
};
RECORD(AsiManagedResourcePresentation);

// Built like AsiAccessControlObject, but with a CommonType next to ReferenceType and a single list
// of bindings for what lies below it.
struct AsiManagedResource {
  std::string ReferenceId;
  std::string ReferenceType;
  std::string ReferenceName;
  std::string CommonType;
  std::optional<std::vector<AsiManagedResourceBinding>> SubResourceBindings;
  std::optional<std::map<std::string, std::string>> Attributes;
  AsiManagedResourcePresentation Presentation;
};
RECORD(AsiManagedResource);

struct AsiSynchronizedTimestamp {
  // Starts at 0, so 0 can also mean that no time has been filled in. It is 64 bits wide; do not
  // narrow it.
  int64_t SynchronizedAt = 0;
};
RECORD(AsiSynchronizedTimestamp);

struct AsiIcon {
  std::string Icon;
  std::string ContentType;
};
RECORD(AsiIcon);

/// What an application service and the server tell each other about themselves.
class ApplicationServiceInternalConfigurationApiService {
 public:
  // Keeps a reference, not a copy: the client must outlive this object, and a temporary client
  // would be gone after the statement that builds the service.
  explicit ApplicationServiceInternalConfigurationApiService(const restclient::APIClient& client) : client(client) {}

  Result<restclient::Answer<std::map<std::string, std::string>>> GetBackChannelEndpointsForApplicationService(
      const Context& ctx, std::string_view id) const;
  // An Answer wraps the decoded value, whereas the methods that return http::Response leave the
  // body to the caller.
  Result<restclient::Answer<std::vector<Feature>>> GetClientFeaturesOfApplicationService(const Context& ctx,
                                                                                         std::string_view id) const;
  Result<restclient::Answer<AsiAccessControl>> GetSynchronizedAccessControlSettingsOfApplicationService(
      const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<std::vector<AsiManagedResource>>> GetSynchronizedManagedResourcesOfApplicationService(
      const Context& ctx, std::string_view id) const;
  // Pairs with GetSynchronizedAccessControlSettingsOfApplicationService, which fetches the
  // settings themselves.
  Result<restclient::Answer<AsiSynchronizedTimestamp>>
  GetTimestampOfSynchronizedAccessControlSettingsOfApplicationService(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<AsiSynchronizedTimestamp>> GetTimestampOfSynchronizedManagedResourcesOfApplicationService(
      const Context& ctx, std::string_view id) const;
  Result<http::Response> SyncAccessControlSettingsOfApplicationService(const Context& ctx, std::string_view id,
                                                                       const AsiAccessControl& asiAccessControl) const;
  Result<http::Response> SyncManagedResourcesOfApplicationService(
      const Context& ctx, std::string_view id, const std::vector<AsiManagedResource>& asiManagedResource) const;
  Result<http::Response> UpdateClientFeaturesOfApplicationService(const Context& ctx, std::string_view id,
                                                                  const std::vector<Feature>& feature) const;
  Result<http::Response> UploadIconOfApplicationService(const Context& ctx, std::string_view id,
                                                        const AsiIcon& asiIcon) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
