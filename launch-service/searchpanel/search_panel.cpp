#include "launch-service/searchpanel/search_panel.h"

#include <algorithm>

#include "base/os/environment.h"
#include "base/url/strict_escape.h"
#include "suite/addresses/addresses.h"

namespace lumeris::searchpanel {
namespace {

constexpr errors::Named ErrInvalidResource{"invalid resource type is requested. please retry again"};

constexpr std::string_view ResourceTypes[] = {"Consumers", "Servers", "Switches", "Storage Systems", "Volumes"};

/// Without line breaks and their encoded forms, also those that only the removal of another would make.
std::string AvoidHttpHeaderInjection(std::string_view text) {
  std::string safe;
  for (const char byte : text) {
    safe += byte;
    for (const std::string_view lineBreak : {"\r", "\n", "%0D", "%0A", "%5Cr", "%5Cn"}) {
      if (safe.ends_with(lineBreak)) {
        safe.resize(safe.size() - lineBreak.size());
      }
    }
  }
  return safe;
}

}  // namespace

Result<std::string> GetUrl(std::string_view dashboardPath, int64_t panelID, std::string_view searchWord,
                           std::string_view resourceType) {
  const std::string type = TRY_OR(url::QueryUnescape(resourceType), ErrInvalidResource);
  if (std::ranges::count(ResourceTypes, type) == 0) {
    return ErrInvalidResource;
  }
  return text::Format("%s/lumeris/d/%s?viewPanel=%d&orgId=1&fullscreen&panelId=%d&searchWord=%s&resourceType=%s",
                      addresses::ProductURL(os::GetEnv), AvoidHttpHeaderInjection(dashboardPath), panelID, panelID,
                      url::StrictEscape(AvoidHttpHeaderInjection(searchWord)), type);
}

}  // namespace lumeris::searchpanel
