#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/models/roletype/roletype.h"

namespace lumeris::dtos {

/// A key as lists show it, without anything of its secret.
struct ApiKeyDTO {
  int64_t Id = 0;
  std::string Name;
  roletype::RoleType Role;
  std::optional<Time> Expiration;
  std::map<std::string, bool> AccessControl;
};
RECORD(ApiKeyDTO);

/// The one answer that holds the secret of a key or token.
struct NewApiKeyResult {
  int64_t ID = 0;
  std::string Name;
  std::string Key;
};
RECORD(NewApiKeyResult);

}  // namespace lumeris::dtos
