#pragma once

#include "pkg/services/accesscontrol/checks.h"
#include "pkg/services/navtree/navtreeimpl/navtree.h"

namespace lumeris::plugins {
struct PluginDTO;
}

namespace lumeris::navtree {

/// Makes each tree anew from what the caller may do at the moment.
class ServiceImpl final : public Service {
 public:
  explicit ServiceImpl(const Services& services) : services(services) {}

  Result<std::vector<NavLink>> GetNavTree(models::ReqContext& c, bool hasEditPerm) override;

 private:
  /// The address of a page, whose path begins with "/".
  std::string PageURL(std::string_view path) const;
  bool IsOn(std::string_view toggle) const;
  bool HasTopnav() const;

  Result<std::vector<NavLink>> BuildStarredItemsNavLinks(const models::ReqContext& c) const;
  std::vector<NavLink> BuildDashboardNavLinks(const models::ReqContext& c, bool hasEditPerm) const;
  NavLink GetProfileNode(const models::ReqContext& c) const;
  NavLink AlertingNode(std::string_view id, std::vector<NavLink> children) const;
  std::vector<NavLink> BuildLegacyAlertNavLinks(const models::ReqContext& c) const;
  std::vector<NavLink> BuildAlertNavLinks(const models::ReqContext& c, bool hasEditPerm) const;
  NavLink BuildDataConnectionsNavLink() const;
  NavLink LiveNode() const;
  NavLink HelpNode(const models::ReqContext& c) const;

  // app_links.cpp
  Result<std::vector<NavLink>> GetAppLinks(const models::ReqContext& c) const;
  /// Nothing when the app has no page for the caller.
  std::optional<NavLink> AppLink(const plugins::PluginDTO& plugin, const models::ReqContext& c) const;

  // admin.cpp
  /// The sections of the organisation and of the server; with the toggle "topnav" the second lies within the first.
  Result<std::vector<NavLink>> BuildAdministration(models::ReqContext& c) const;
  Result<std::vector<NavLink>> SetupConfigNodes(const models::ReqContext& c) const;
  std::vector<NavLink> BuildAdminNavLinks(models::ReqContext& c) const;
  Result<bool> HidesAPIKeys(const models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::navtree
