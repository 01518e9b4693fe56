#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "launch-service/ujrw/ujrw_executor.h"
#include "suite/inventoryapi/client.h"

namespace lumeris::ujrw {

/// Asks the inventory in the name of a caller. All lists are in its order. Each failure is a `CodedError`: with code
/// 500 when the inventory gives no list.
class InventoryManager {
 public:
  InventoryManager(restclient::Configuration inventory, std::string token)
      : api(std::move(inventory)), token(std::move(token)) {}

  /// The servers of a data centre, to be asked with the caller's token. Fails with code 404 when there are none.
  Result<std::vector<UjrwInfo>> GetUjrwsInDc(const Context& ctx, std::string_view dataCenter) const;
  Result<std::vector<UjrwInfo>> GetUjrwsInAllDc(const Context& ctx) const;

  /// All element managers of the storage system with this serial number, of which there should be one.
  Result<std::vector<inventoryapi::ElementManager>> GetElementManagersBySerialNumber(const Context& ctx,
                                                                                     std::string_view serial) const;

 private:
  Result<std::vector<inventoryapi::Ardentix>> GetUjrws(const Context& ctx) const;
  std::vector<UjrwInfo> ConvertToCommon(const std::vector<inventoryapi::Ardentix>& servers) const;
  Context WithToken(const Context& ctx) const { return ctx.With(restclient::ContextAccessToken, token); }

  const inventoryapi::DefaultApiService api;
  const std::string token;
};

}  // namespace lumeris::ujrw
