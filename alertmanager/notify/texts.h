#pragma once

// What contact points make their texts with.

#include <optional>
#include <string>
#include <string_view>

#include "alertmanager/types/alert.h"
#include "base/context/context.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::alertmanager::templates {
struct Data;
class Template;
}  // namespace lumeris::alertmanager::templates

namespace lumeris::alertmanager::notify {

/// What the templates of a notification are rendered with. What the context lacks is logged, and left empty.
templates::Data GetTemplateData(const Context& ctx, const templates::Template& tmpl, const types::AlertSlice& alerts,
                                const Time& now, const logging::Logger& logger);

/// Nothing if the text has at most `limit` characters, else its beginning and "…", `limit` characters together.
std::optional<std::string> Truncate(std::string_view text, size_t limit);

}  // namespace lumeris::alertmanager::notify
