#pragma once

#include <string>
#include <string_view>

#include "pkg/models/theme.h"

/// The pages of dashboards and folders, as paths under the configured sub-path.
namespace lumeris::models {

std::string GetDashboardUrl(std::string_view uid, std::string_view slug);
std::string GetFolderUrl(std::string_view uid, std::string_view slug);
std::string GetDashboardFolderUrl(bool isFolder, std::string_view uid, std::string_view slug);

/// The dashboard alone, without the menus around it.
std::string GetKioskModeDashboardUrl(std::string_view uid, std::string_view slug, const Theme& theme);

/// With scheme and host, for links that leave the console.
std::string GetFullDashboardUrl(std::string_view uid, std::string_view slug);

}  // namespace lumeris::models
