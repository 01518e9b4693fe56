#pragma once

#include <string_view>

#include "pkg/services/accesscontrol/scope.h"

/// The actions and scopes of permissions on dashboards and folders.
namespace lumeris::dashboards {

inline constexpr accesscontrol::ScopeProvider DashboardScopes{"dashboards"};
inline constexpr accesscontrol::ScopeProvider FolderScopes{"folders"};

inline constexpr std::string_view ScopeDashboardsPrefix = "dashboards:uid:";
inline constexpr std::string_view ScopeFoldersPrefix = "folders:uid:";

inline constexpr std::string_view ActionDashboardsCreate = "dashboards:create";
inline constexpr std::string_view ActionDashboardsDelete = "dashboards:delete";
inline constexpr std::string_view ActionDashboardsRead = "dashboards:read";
inline constexpr std::string_view ActionDashboardsWrite = "dashboards:write";
inline constexpr std::string_view ActionDashboardsPermissionsRead = "dashboards.permissions:read";
inline constexpr std::string_view ActionDashboardsPermissionsWrite = "dashboards.permissions:write";
inline constexpr std::string_view ActionDashboardsPublicWrite = "dashboards.public:write";

inline constexpr std::string_view ActionFoldersCreate = "folders:create";
inline constexpr std::string_view ActionFoldersDelete = "folders:delete";
inline constexpr std::string_view ActionFoldersRead = "folders:read";
inline constexpr std::string_view ActionFoldersWrite = "folders:write";
inline constexpr std::string_view ActionFoldersPermissionsRead = "folders.permissions:read";
inline constexpr std::string_view ActionFoldersPermissionsWrite = "folders.permissions:write";

}  // namespace lumeris::dashboards
