#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "inventory/inventory/registry.h"
#include "suite/inventoryapi/client.h"

// What the inventory answers, put together from the registry. The first failure fails a query; all are an
// `InventoryError`.

namespace lumeris::inventory {

/// Nothing when there is none.
Result<std::optional<std::vector<inventoryapi::ElementManager>>> GetElementManagers(const Context& ctx,
                                                                                    const Registry& registry);

/// A server that is tied to several data centres is shown with the last of them.
Result<std::vector<inventoryapi::Ardentix>> GetLumerisArdentixs(const Context& ctx, const Registry& registry);
/// The application with this id, of whatever kind it is.
Result<inventoryapi::Ardentix> GetLumerisArdentix(const Context& ctx, const Registry& registry, std::string_view id);

Result<std::vector<inventoryapi::DataCenter>> GetLumerisDacenters(const Context& ctx, const Registry& registry);
Result<inventoryapi::DataCenter> GetLumerisDacenter(const Context& ctx, const Registry& registry, std::string_view id);

/// The failure of an answer that JSON can't hold, or whose coordinates are no numbers.
Error MarshalFailure();

}  // namespace lumeris::inventory
