#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/time/time.h"
#include "pkg/services/accesscontrol/metadata.h"

namespace lumeris::serviceaccounts {

inline constexpr errors::Named ErrServiceAccountNotFound{"service account not found"};

/// One service account in detail.
struct ServiceAccountProfileDTO {
  int64_t Id = 0;
  std::string Name;
  std::string Login;
  int64_t OrgId = 0;
  bool IsDisabled = false;
  Time Created;
  Time Updated;
  std::string AvatarUrl;
  std::string Role;
  std::vector<std::string> Teams;
  int64_t Tokens = 0;
  accesscontrol::Metadata AccessControl;
};

/// The identities under which programs act in an organisation. Safe to use from any thread.
class Store {
 public:
  virtual ~Store() = default;

  /// `ErrServiceAccountNotFound` also for a person, and for a service account of another organisation.
  virtual Result<ServiceAccountProfileDTO> RetrieveServiceAccount(const Context& ctx, int64_t orgID,
                                                                  int64_t serviceAccountID) = 0;
};

}  // namespace lumeris::serviceaccounts
