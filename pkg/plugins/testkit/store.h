#pragma once

#include <algorithm>

#include "pkg/plugins/store.h"

namespace lumeris::plugins::testkit {

/// A store of the plug-ins that a test lists, by ascending id.
class FixedStore final : public Store {
 public:
  std::optional<PluginDTO> Plugin(const Context&, std::string_view id) const override {
    const auto found = std::ranges::find(Loaded, id, &PluginDTO::ID);
    return found != Loaded.end() ? std::optional(*found) : std::nullopt;
  }

  std::vector<PluginDTO> Plugins(const Context&, const std::vector<Type>& types) const override {
    std::vector<PluginDTO> matching = Loaded;
    if (!types.empty()) {
      std::erase_if(matching, [&](const PluginDTO& plugin) { return std::ranges::count(types, plugin.Type) == 0; });
    }
    return matching;
  }

  std::vector<PluginDTO> Loaded;
};

}  // namespace lumeris::plugins::testkit
