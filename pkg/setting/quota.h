#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/records/records.h"

namespace lumeris::setting {

/// Limits by the name of what they count. A negative limit is none.
using QuotaMap = std::map<std::string, int64_t>;

struct OrgQuota {
  int64_t User = 0;
  int64_t DataSource = 0;
  int64_t Dashboard = 0;
  int64_t ApiKey = 0;
  int64_t AlertRule = 0;

  QuotaMap ToMap() const;
};
RECORD(OrgQuota);

struct UserQuota {
  int64_t Org = 0;

  QuotaMap ToMap() const;
};
RECORD(UserQuota);

struct GlobalQuota {
  int64_t Org = 0;
  int64_t User = 0;
  int64_t DataSource = 0;
  int64_t Dashboard = 0;
  int64_t ApiKey = 0;
  int64_t Session = 0;
  int64_t AlertRule = 0;
  int64_t File = 0;

  /// Without `Session`.
  QuotaMap ToMap() const;
};
RECORD(GlobalQuota);

struct QuotaSettings {
  bool Enabled = false;
  OrgQuota Org;
  UserQuota User;
  GlobalQuota Global;
};

}  // namespace lumeris::setting
