#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::searchpanel {

/// The address of a panel on a console dashboard that shows what was searched for. It is on this product's own host, as
/// the variables LUMERIS_HOSTNAME or LUMERIS_INTERNAL_IP and LUMERIS_APIGW_PORT name it. Fails when the panel knows no
/// such type of resources.
Result<std::string> GetUrl(std::string_view dashboardPath, int64_t panelID, std::string_view searchWord,
                           std::string_view resourceType);

}  // namespace lumeris::searchpanel
