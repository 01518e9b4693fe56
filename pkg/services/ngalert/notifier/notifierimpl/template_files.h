#pragma once

#include <map>
#include <string>

#include "base/errors/result.h"

namespace lumeris::ngalert::notifier {

/// Makes a folder hold these files, by their names, and nothing else. The names are valid for `CheckTemplateName`.
Result<> PersistTemplates(const std::map<std::string, std::string>& files, const std::string& folder);

}  // namespace lumeris::ngalert::notifier
