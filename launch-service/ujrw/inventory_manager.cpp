#include "launch-service/ujrw/inventory_manager.h"

#include <algorithm>

#include "base/text/strings.h"
#include "launch-service/ujrw/coded_error.h"

namespace lumeris::ujrw {
namespace {

Error InternalError(const Error& error) {
  return Failure(http::StatusInternalServerError, std::string(error.Text()));
}

}  // namespace

Result<std::vector<UjrwInfo>> InventoryManager::GetUjrwsInDc(const Context& ctx, std::string_view dataCenter) const {
  std::vector<inventoryapi::Ardentix> servers = TRY(GetUjrws(ctx));
  std::erase_if(servers, [&](const auto& server) { return server.Datacenter.DisplayName != dataCenter; });
  if (servers.empty()) {
    return Failure(http::StatusNotFound, text::Format("there is no Ardentix in data center %s", dataCenter));
  }
  return ConvertToCommon(servers);
}

Result<std::vector<UjrwInfo>> InventoryManager::GetUjrwsInAllDc(const Context& ctx) const {
  const std::vector<inventoryapi::Ardentix> servers = TRY(GetUjrws(ctx));
  if (servers.empty()) {
    return Failure(http::StatusNotFound, "there is no Ardentix in all data center");
  }
  return ConvertToCommon(servers);
}

Result<std::vector<inventoryapi::ElementManager>> InventoryManager::GetElementManagersBySerialNumber(
    const Context& ctx, std::string_view serial) const {
  std::vector<inventoryapi::ElementManager> managers =
      TRY_OR(api.InternalInventoryV1ElementmanagersGet(WithToken(ctx)), InternalError(error)).Value;
  std::erase_if(managers, [&](const auto& manager) {
    const auto found = manager.Attributes.find("serial");
    return found == manager.Attributes.end() || found->second != serial;
  });
  return managers;
}

Result<std::vector<inventoryapi::Ardentix>> InventoryManager::GetUjrws(const Context& ctx) const {
  return TRY_OR(api.InternalInventoryV1ArdentixsGet(WithToken(ctx)), InternalError(error)).Value;
}

std::vector<UjrwInfo> InventoryManager::ConvertToCommon(const std::vector<inventoryapi::Ardentix>& servers) const {
  std::vector<UjrwInfo> candidates;
  std::ranges::transform(servers, std::back_inserter(candidates), [&](const auto& server) {
    return UjrwInfo{.Url = std::string(text::TrimRight(server.Url, "/")), .Token = token};
  });
  return candidates;
}

}  // namespace lumeris::ujrw
