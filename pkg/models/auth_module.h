#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"

namespace lumeris::models {

/// The authentication modules of a user search hit, read from one text column and never written back.
struct AuthModuleConversion : std::vector<std::string> {
  using vector::vector;

  Result<> FromDB(std::string_view stored);
  Result<std::optional<std::string>> ToDB() const;
};
RECORD(AuthModuleConversion);

}  // namespace lumeris::models
