#include "pkg/models/auth_module.h"

namespace lumeris::models {

DESCRIBE_AS(AuthModuleConversion, std::vector<std::string>);

Result<> AuthModuleConversion::FromDB(std::string_view stored) {
  assign(1, std::string(stored));
  return {};
}

Result<std::optional<std::string>> AuthModuleConversion::ToDB() const {
  return std::string();
}

}  // namespace lumeris::models
