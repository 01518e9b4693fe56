#pragma once

#include <string>
#include <string_view>

namespace lumeris::notifications {

/// A link in a message that opens a page inside DingDing's client.
std::string DingDingLink(std::string_view pageURL);

}  // namespace lumeris::notifications
