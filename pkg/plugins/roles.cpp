#include "pkg/plugins/roles.h"

#include "pkg/plugins/accesscontrol.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/fixed_roles.h"
#include "pkg/setting/cfg.h"

namespace lumeris::plugins {

Result<> DeclareRBACRoles(accesscontrol::Service& service, const setting::Cfg& cfg) {
  using accesscontrol::Allow;
  const std::string all = Scopes.GetResourceAllScope();
  const bool installsHere = cfg.PluginAdminEnabled && !cfg.PluginAdminExternalManageEnabled;
  return service.DeclareFixedRoles({
      {.Role = {.Name = "fixed:plugins.app:reader",
                .DisplayName = "Application Plugins Access",
                .Description = "Access application plugins (still enforcing the organization role)",
                .Group = "Plugins",
                .Permissions = Allow({ActionAppAccess}, all)},
       .Grants = {"Viewer"}},
      {.Role = {.Name = "fixed:plugins:writer",
                .DisplayName = "Plugin Writer",
                .Description = "Enable and disable plugins and edit plugins' settings",
                .Group = "Plugins",
                .Permissions = Allow({ActionWrite}, all)},
       .Grants = {"Admin"}},
      {.Role = {.Name = "fixed:plugins:maintainer",
                .DisplayName = "Plugin Maintainer",
                .Description = "Install, uninstall plugins",
                .Group = "Plugins",
                .Permissions = Allow({ActionInstall})},
       .Grants = installsHere ? std::vector<std::string>{std::string(accesscontrol::RoleServerAdmin)}
                              : std::vector<std::string>{}},
  });
}

}  // namespace lumeris::plugins
