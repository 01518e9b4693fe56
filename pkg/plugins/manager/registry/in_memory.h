#pragma once

#include <map>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/plugins/plugin.h"

namespace lumeris::plugins::registry {

using PluginRecord = std::shared_ptr<plugins::Plugin>;

/// All loaded plug-ins, even those about to go. Safe to use from any thread.
class InMemory {
 public:
  /// Null when there is none.
  PluginRecord Plugin(std::string_view id) const;

  /// By ascending id.
  std::vector<PluginRecord> Plugins() const;

  /// Fails when the id is taken.
  Result<> Add(PluginRecord plugin);

  /// Fails when there is none.
  Result<> Remove(std::string_view id);

 private:
  mutable std::shared_mutex mutex;
  std::map<std::string, PluginRecord, std::less<>> store;
};

}  // namespace lumeris::plugins::registry
