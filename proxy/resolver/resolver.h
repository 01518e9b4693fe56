#pragma once

#include <map>
#include <string>
#include <string_view>

#include "suite/inventoryapi/client.h"
#include "suite/transport/transport.h"

/// Where a call of the proxy API leads.
namespace lumeris::resolver {

struct APIAccessInfo {
  std::string URL;  ///< What stands before the rest of the request's path.
  /// Set on the request, in place of what the browser has sent under these names.
  std::map<std::string, std::string> AuthHeaders;
};

/// Safe to use from many tasks at once, and remembers nothing. Its failures are an `answers::DefinedError`.
class Resolver {
 public:
  /// `inventory` has the port of the local gateway too. `transports` and `log` must outlive the resolver.
  Resolver(const inventoryapi::Access& inventory, const transport::Transports& transports,
           const linelog::LineWriter& log);

  /// The calls that it takes to find out carry the user's own access token.
  Result<APIAccessInfo> ResolveAPI(const Context& ctx, std::string_view apiType, std::string_view id,
                                   const std::string& accessToken) const;

 private:
  Result<APIAccessInfo> ResolveArdentix(const Context& ctx, std::string_view apiType, std::string_view id,
                                        const std::string& accessToken) const;
  APIAccessInfo ResolveProxy(std::string_view apiType, const std::string& accessToken) const;

  const std::string inventoryHost;
  const std::string gatewayPort;
  const inventoryapi::DefaultApiService inventory;
  const linelog::LineWriter& log;
};

}  // namespace lumeris::resolver
