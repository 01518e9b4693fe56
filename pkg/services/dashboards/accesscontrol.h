#pragma once

#include <string_view>

/// The actions and scopes of permissions on dashboards and folders.
namespace lumeris::dashboards {

inline constexpr std::string_view ScopeDashboardsPrefix = "dashboards:uid:";
inline constexpr std::string_view ScopeFoldersPrefix = "folders:uid:";

inline constexpr std::string_view ActionDashboardsCreate = "dashboards:create";
inline constexpr std::string_view ActionDashboardsRead = "dashboards:read";
inline constexpr std::string_view ActionDashboardsWrite = "dashboards:write";
inline constexpr std::string_view ActionFoldersRead = "folders:read";

}  // namespace lumeris::dashboards
