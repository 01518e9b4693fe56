#pragma once

#include <cstdint>
#include <string_view>

#include "base/context/context.h"
#include "pkg/services/serviceaccounts/models.h"

namespace lumeris::serviceaccounts {

/// For other services that need accounts of their own. Each operation is that of `Store`. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  virtual Result<ServiceAccountDTO> CreateServiceAccount(const Context& ctx, int64_t orgID,
                                                         const CreateServiceAccountForm& form) = 0;
  virtual Result<> DeleteServiceAccount(const Context& ctx, int64_t orgID, int64_t serviceAccountID) = 0;
  virtual Result<int64_t> RetrieveServiceAccountIdByName(const Context& ctx, int64_t orgID, std::string_view name) = 0;
};

}  // namespace lumeris::serviceaccounts
