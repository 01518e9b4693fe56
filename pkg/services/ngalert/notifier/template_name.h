#pragma once

#include <string_view>

#include "base/errors/result.h"

namespace lumeris::ngalert::notifier {

/// Whether a configuration can have a template file of this name. Alert managers refuse a configuration with any other
/// name. If it is stored all the same, its organisation's alert manager doesn't start.
Result<> CheckTemplateName(std::string_view name);

}  // namespace lumeris::ngalert::notifier
