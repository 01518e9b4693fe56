#include "pkg/models/auth_module_label.h"

#include <utility>

namespace lumeris::models {
namespace {

constexpr std::pair<std::string_view, std::string_view> Labels[] = {
    {"", "LDAP"},
    {"ldap", "LDAP"},
    {"jwt", "JWT"},
    {"auth.saml", "SAML"},
    {"authproxy", "Auth Proxy"},
    {"oauth_github", "GitHub"},
    {"oauth_gitlab", "GitLab"},
    {"oauth_google", "Google"},
    {"oauth_azuread", "AzureAD"},
    {"oauth_catalog_net", ""},
    {"oauth_catalog_portal", ""},
};

}  // namespace

std::string_view AuthModuleLabel(std::string_view authModule) {
  for (const auto& [known, label] : Labels) {
    if (known == authModule) {
      return label;
    }
  }
  return "OAuth";
}

}  // namespace lumeris::models
