#pragma once

#include <string_view>

#include "base/errors/result.h"

namespace lumeris::ngalert::notifier {

/// Whether a configuration can have a template file of this name. A stored one that can't be written to the disk would
/// keep its organisation's alert manager from starting.
Result<> CheckTemplateName(std::string_view name);

}  // namespace lumeris::ngalert::notifier
