#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"

namespace lumeris::dtos {

/// A session as its user sees it listed.
struct UserToken {
  int64_t Id = 0;
  /// It is the session of the request that asked.
  bool IsActive = false;
  std::string ClientIp;
  std::string Device;
  std::string OperatingSystem;
  std::string OperatingSystemVersion;
  std::string Browser;
  std::string BrowserVersion;
  Time CreatedAt;
  Time SeenAt;
};
RECORD(UserToken);

struct RevokeAuthTokenCmd {
  int64_t AuthTokenId = 0;
};
RECORD(RevokeAuthTokenCmd);

}  // namespace lumeris::dtos
