/*
 * Declares the status report of an application service and the one call that sends it.
 */
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct ApplicationServiceUpdatedStatus {
  std::string DisplayVersion;
  int32_t InternalVersion = 0;
  // Unset means that the report says nothing about a timeout, which is different from a timeout of
  // 0.
  std::optional<int32_t> IdleTimeout;
  std::optional<bool> AutoRefreshWithoutTimeout;
};
RECORD(ApplicationServiceUpdatedStatus);

/// Application services report here how they are.
class ApplicationServiceStatusApiService {
 public:
  // The client is borrowed and has to outlive this object.
  explicit ApplicationServiceStatusApiService(const restclient::APIClient& client) : client(client) {}

  // Sets no deadline itself; a caller that needs one puts it in ctx.
  Result<http::Response> UpdateStatusOfApplicationService(
      const Context& ctx, std::string_view id,
      const ApplicationServiceUpdatedStatus& applicationServiceUpdatedStatus) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
