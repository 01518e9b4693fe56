#include "pkg/plugins/manager/registry/in_memory.h"

namespace lumeris::plugins::registry {

PluginRecord InMemory::Plugin(std::string_view id) const {
  const std::shared_lock lock(mutex);
  const auto found = store.find(id);
  return found != store.end() ? found->second : nullptr;
}

std::vector<PluginRecord> InMemory::Plugins() const {
  const std::shared_lock lock(mutex);
  std::vector<PluginRecord> plugins;
  plugins.reserve(store.size());
  for (const auto& [id, plugin] : store) {
    plugins.push_back(plugin);
  }
  return plugins;
}

Result<> InMemory::Add(PluginRecord plugin) {
  const std::lock_guard lock(mutex);
  const std::string& id = plugin->ID;
  if (!store.try_emplace(id, plugin).second) {
    return errors::Format("plugin %s is already registered", id);
  }
  return {};
}

Result<> InMemory::Remove(std::string_view id) {
  const std::lock_guard lock(mutex);
  const auto found = store.find(id);
  if (found == store.end()) {
    return errors::Format("plugin %s is not registered", id);
  }
  store.erase(found);
  return {};
}

}  // namespace lumeris::plugins::registry
