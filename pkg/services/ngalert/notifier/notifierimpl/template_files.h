#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::ngalert::notifier {

struct PersistedTemplates {
  std::vector<std::string> Paths;
  bool Changed = false;  ///< Whether anything in the folder did.
};

/// Makes a folder hold these files, by their names, and nothing else.
Result<PersistedTemplates> PersistTemplates(const std::map<std::string, std::string>& files, const std::string& folder);

}  // namespace lumeris::ngalert::notifier
