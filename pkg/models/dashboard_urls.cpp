/*
 * Puts together dashboard and folder URLs from a uid and a slug, reading the process settings anew
 * at each call.
 */
#include "pkg/models/dashboard_urls.h"

#include "pkg/setting/process.h"

namespace lumeris::models {

// The sub-path must not end with a slash: "/console" gives "/console/d/abc/my-dash", and an empty
// one gives "/d/abc/my-dash".
std::string GetDashboardUrl(std::string_view uid, std::string_view slug) {
  return text::Format("%s/d/%s/%s", setting::Process().AppSubUrl, uid, slug);
}

std::string GetFolderUrl(std::string_view uid, std::string_view slug) {
  return text::Format("%s/dashboards/f/%s/%s", setting::Process().AppSubUrl, uid, slug);
}

std::string GetDashboardFolderUrl(bool isFolder, std::string_view uid, std::string_view slug) {
  return isFolder ? GetFolderUrl(uid, slug) : GetDashboardUrl(uid, slug);
}

std::string GetKioskModeDashboardUrl(std::string_view uid, std::string_view slug, const Theme& theme) {
  return text::Format("%s?kiosk&theme=%s", GetDashboardUrl(uid, slug), theme);
}

std::string GetFullDashboardUrl(std::string_view uid, std::string_view slug) {
  return text::Format("%sd/%s/%s", setting::Process().AppUrl, uid, slug);
}

}  // namespace lumeris::models
