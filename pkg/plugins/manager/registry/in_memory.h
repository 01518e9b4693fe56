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

  /// Called before a plug-in's running version is stopped, and `EndReplacement` once a version runs again. Nobody waits
  /// for that beyond `deadline`.
  void BeginReplacement(std::string_view id, Instant deadline);
  void EndReplacement(std::string_view id);

  /// How many replacements of the plug-in have ended.
  int64_t EndedReplacements(std::string_view id) const;

  /// For a call that has failed: waits while the plug-in is being replaced. Returns whether a replacement has ended
  /// since `EndedReplacements` returned `before`, so that asking again may help. Fails when the context ends first.
  Result<bool> AwaitReplacement(const Context& ctx, std::string_view id, int64_t before) const;

 private:
  struct Replacement {
    int64_t Ended = 0;
    CancelScope UnderWay;  ///< Ends with the latest replacement, or at its deadline.
  };

  mutable std::shared_mutex mutex;
  std::map<std::string, PluginRecord, std::less<>> store;

  mutable std::mutex replacementsMutex;
  std::map<std::string, Replacement, std::less<>> replacements;  ///< Entries stay.
};

}  // namespace lumeris::plugins::registry
