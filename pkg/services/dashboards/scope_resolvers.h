#pragma once

#include <string_view>

#include "pkg/services/accesscontrol/accesscontrol.h"

/// Permissions are held on uids. The resolvers turn a scope that names a dashboard or folder into the one with its uid,
/// and add that of a dashboard's folder, since a permission on a folder covers what lies in it.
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
