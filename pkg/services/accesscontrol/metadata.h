#pragma once

#include <map>
#include <string>

namespace lumeris::accesscontrol {

/// The actions that the caller may take on one resource, each with true: the member "accessControl" of API answers.
using Metadata = std::map<std::string, bool>;

}  // namespace lumeris::accesscontrol
