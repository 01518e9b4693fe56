#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"

namespace lumeris::dtos {

/// The one answer that holds the secret of a key or token.
struct NewApiKeyResult {
  int64_t ID = 0;
  std::string Name;
  std::string Key;
};
RECORD(NewApiKeyResult);

}  // namespace lumeris::dtos
