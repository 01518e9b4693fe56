/*
 * Builds the permission lists for alert rules, instances and notifications and declares them to
 * the access control service as fixed roles. Each area has a read list and a write list that
 * starts from the read list, and the two full access roles join the lists of all three areas. A
 * change to one list therefore reaches several roles: readRules, for example, ends up in both
 * rules roles and in both full access roles. Provisioning stands apart, with permissions that no
 * other role here contains.
 */
#include "pkg/services/ngalert/fixed_roles.h"

#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/fixed_roles.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/datasources/accesscontrol.h"

namespace lumeris::ngalert {
namespace {

using accesscontrol::Allow;
using accesscontrol::ConcatPermissions;
using Permissions = std::vector<accesscontrol::Permission>;

// All roles made here share the group "Alerting". Grants names the basic roles that receive the
// role, and leaving it out declares a role that is granted to none of them.
accesscontrol::RoleRegistration Role(std::string name, std::string displayName, std::string description,
                                     Permissions permissions, std::vector<std::string> grants = {}) {
  return {.Role = {.Name = std::move(name),
                   .DisplayName = std::move(displayName),
                   .Description = std::move(description),
                   .Group = "Alerting",
                   .Permissions = std::move(permissions)},
          .Grants = std::move(grants)};
}

}  // namespace

// Returns whatever the service answers to the declaration, so a failure there reaches the caller.
Result<> DeclareFixedRoles(accesscontrol::Service& service) {
  using namespace accesscontrol;  // NOLINT(google-build-using-namespace): the actions.
  // Rules and the reading of instances are scoped to folders, and the External actions to data
  // sources. Swapping the two scopes would tie a permission to the wrong kind of resource.
  const std::string folders = dashboards::FolderScopes.GetResourceAllScope();
  const std::string sources = datasources::Scopes.GetResourceAllScope();

  const Permissions readRules =
      ConcatPermissions({Allow({ActionAlertingRuleRead}, folders), Allow({ActionAlertingRuleExternalRead}, sources)});
  // Includes reading, so that a holder of the writer role does not need the reader role as well.
  // The other two write lists do the same.
  const Permissions writeRules = ConcatPermissions(
      {readRules, Allow({ActionAlertingRuleCreate, ActionAlertingRuleWrite, ActionAlertingRuleDelete}, folders),
       Allow({ActionAlertingRuleExternalWrite}, sources)});
  const Permissions readInstances = ConcatPermissions(
      {Allow({ActionAlertingInstanceRead}, folders), Allow({ActionAlertingInstancesExternalRead}, sources)});
  // Creating and writing instances is allowed without a scope, although reading them is bound to
  // the folder scope.
  const Permissions writeInstances =
      ConcatPermissions({readInstances, Allow({ActionAlertingInstanceCreate, ActionAlertingInstanceWrite}),
                         Allow({ActionAlertingInstancesExternalWrite}, sources)});
  // Only the external half has a scope here; notifications within the organization are not tied to
  // folders.
  const Permissions readNotifications = ConcatPermissions(
      {Allow({ActionAlertingNotificationsRead}), Allow({ActionAlertingNotificationsExternalRead}, sources)});
  const Permissions writeNotifications =
      ConcatPermissions({readNotifications, Allow({ActionAlertingNotificationsWrite}),
                         Allow({ActionAlertingNotificationsExternalWrite}, sources)});

  // Just three roles are granted to basic roles: full reading to Viewer, full access to Editor and
  // Admin, and provisioning to Admin alone. Since the full access role lacks the provisioning
  // actions, Editor does not get them through it. The names identify the roles, so they must stay
  // distinct.
  return service.DeclareFixedRoles({
      Role("fixed:alerting.rules:reader", "Rules Reader",
           "Read alert rules in all Lumeris folders and external providers", readRules),
      Role("fixed:alerting.rules:writer", "Rules Writer",
           "Add, update, and delete rules in any Lumeris folder and external providers", writeRules),
      Role("fixed:alerting.instances:reader", "Instances and Silences Reader",
           "Read instances and silences of Lumeris and external providers", readInstances),
      Role("fixed:alerting.instances:writer", "Silences Writer",
           "Add and update silences in Lumeris and external providers", writeInstances),
      Role("fixed:alerting.notifications:reader", "Notifications Reader",
           "Read notification policies and contact points in Lumeris and external providers", readNotifications),
      Role("fixed:alerting.notifications:writer", "Notifications Writer",
           "Add, update, and delete contact points and notification policies in Lumeris and external providers",
           writeNotifications),
      Role("fixed:alerting:reader", "Full read-only access",
           "Read alert rules, instances, silences, contact points, and notification policies in Lumeris and all "
           "external providers",
           ConcatPermissions({readRules, readInstances, readNotifications}), {"Viewer"}),
      Role("fixed:alerting:writer", "Full access",
           "Add,update and delete alert rules, instances, silences, contact points, and notification policies in "
           "Lumeris and all external providers",
           ConcatPermissions({writeRules, writeInstances, writeNotifications}), {"Editor", "Admin"}),
      Role("fixed:alerting.provisioning:writer", "Access to alert rules provisioning API",
           "Manage all alert rules, contact points, notification policies, silences, etc. in the organization via "
           "provisioning API.",
           Allow({ActionAlertingProvisioningRead, ActionAlertingProvisioningWrite}), {"Admin"}),
  });
}

}  // namespace lumeris::ngalert
