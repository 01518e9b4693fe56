#pragma once

#include <string_view>

#include "pkg/services/accesscontrol/accesscontrol.h"

/// Permissions are held on the uids of dashboards and folders. These find the scopes with the uids for a scope that
/// names one in another way. A permission on a folder also covers what lies in it.
namespace lumeris::dashboards {

class Store;

/// To be registered with `accesscontrol::AccessControl::RegisterScopeAttributeResolver`.
struct ScopeResolver {
  std::string_view Prefix;
  accesscontrol::ScopeAttributeResolver Resolve;
};

// The store must outlive the resolvers.

ScopeResolver NewFolderNameScopeResolver(Store& store);
ScopeResolver NewFolderIDScopeResolver(Store& store);
ScopeResolver NewDashboardIDScopeResolver(Store& store);
ScopeResolver NewDashboardUIDScopeResolver(Store& store);

}  // namespace lumeris::dashboards
