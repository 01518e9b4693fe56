#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"

/// Limits on the number of rows in a table, the target. A negative limit is none, and 0 allows nothing. In the queries
/// `Default` is the limit unless one is stored, and alert rules count only when `UnifiedAlertingEnabled`.
namespace lumeris::models {

/// A row of the table "quota": a limit in place of the configured one, for an organisation or for a user.
struct Quota {
  int64_t Id = 0;
  int64_t OrgId = 0;   ///< 0 in a user's quota.
  int64_t UserId = 0;  ///< 0 in an organisation's quota.
  std::string Target;
  int64_t Limit = 0;
  Time Created;
  Time Updated;
};
RECORD(Quota);

/// One of the limits that are checked before an item is created.
struct QuotaScope {
  std::string Name;  ///< Whose rows count: "global", "org" or "user".
  std::string Target;
  int64_t DefaultLimit = 0;
};
RECORD(QuotaScope);

struct OrgQuotaDTO {
  int64_t OrgId = 0;
  std::string Target;
  int64_t Limit = 0;
  int64_t Used = 0;
};
RECORD(OrgQuotaDTO);

struct UserQuotaDTO {
  int64_t UserId = 0;
  std::string Target;
  int64_t Limit = 0;
  int64_t Used = 0;
};
RECORD(UserQuotaDTO);

struct GlobalQuotaDTO {
  std::string Target;
  int64_t Limit = 0;
  int64_t Used = 0;
};
RECORD(GlobalQuotaDTO);

struct GetOrgQuotaByTargetQuery {
  std::string Target;
  int64_t OrgId = 0;
  int64_t Default = 0;
  bool UnifiedAlertingEnabled = false;
};

struct GetOrgQuotasQuery {
  int64_t OrgId = 0;
  bool UnifiedAlertingEnabled = false;
};

struct GetUserQuotaByTargetQuery {
  std::string Target;
  int64_t UserId = 0;
  int64_t Default = 0;
  bool UnifiedAlertingEnabled = false;
};

struct GetUserQuotasQuery {
  int64_t UserId = 0;
  bool UnifiedAlertingEnabled = false;
};

struct GetGlobalQuotaByTargetQuery {
  std::string Target;
  int64_t Default = 0;
  bool UnifiedAlertingEnabled = false;
};

struct UpdateOrgQuotaCmd {
  std::string Target;
  int64_t Limit = 0;
  int64_t OrgId = 0;
};
RECORD(UpdateOrgQuotaCmd);

struct UpdateUserQuotaCmd {
  std::string Target;
  int64_t Limit = 0;
  int64_t UserId = 0;
};
RECORD(UpdateUserQuotaCmd);

}  // namespace lumeris::models
