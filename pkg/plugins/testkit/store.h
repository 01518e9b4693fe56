#pragma once

#include <algorithm>

#include "pkg/plugins/store.h"

namespace lumeris::plugins::testkit {

/// A store of the plug-ins that a test loads.
class FixedStore final : public Store {
 public:
  void Load(PluginDTO plugin) {
    loaded.push_back(std::make_shared<const PluginDTO>(std::move(plugin)));
    std::ranges::sort(loaded, {}, [](const PluginPtr& each) -> const std::string& { return each->ID; });
  }

  void Load(std::string id, Type type, SignatureStatus signature = SignatureInternal) {
    PluginDTO plugin;
    plugin.ID = std::move(id);
    plugin.Type = std::move(type);
    plugin.Signature = std::move(signature);
    Load(std::move(plugin));
  }

  void Clear() { loaded.clear(); }

  PluginPtr Plugin(const Context&, std::string_view id) const override {
    const auto found = std::ranges::find_if(loaded, [&](const PluginPtr& each) { return each->ID == id; });
    return found != loaded.end() ? *found : nullptr;
  }

  std::vector<PluginPtr> Plugins(const Context&, const std::vector<Type>& types) const override {
    std::vector<PluginPtr> matching = loaded;
    if (!types.empty()) {
      std::erase_if(matching, [&](const PluginPtr& plugin) { return std::ranges::count(types, plugin->Type) == 0; });
    }
    return matching;
  }

 private:
  std::vector<PluginPtr> loaded;
};

}  // namespace lumeris::plugins::testkit
