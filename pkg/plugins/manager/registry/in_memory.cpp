/*
 * Keeps the registered plug-ins by id and, under a mutex of its own, the replacements under way.
 * To wait for one, a caller takes the number from `EndedReplacements` first and later passes it to
 * `AwaitReplacement`. That returns once `EndReplacement` or the deadline ends the wait, and
 * compares the numbers to tell which it was.
 */
#include "pkg/plugins/manager/registry/in_memory.h"

#include "base/tasks/wait.h"

namespace lumeris::plugins::registry {

PluginRecord InMemory::Plugin(std::string_view id) const {
  const std::shared_lock lock(mutex);
  const auto found = store.find(id);
  return found != store.end() ? found->second : nullptr;
}

std::vector<PluginRecord> InMemory::Plugins() const {
  const std::shared_lock lock(mutex);
  // A copy, so that callers can go through it without the lock while plug-ins are added and
  // removed.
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
  // Leaves an existing entry as it is, so the first plug-in of an id stays.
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

void InMemory::BeginReplacement(std::string_view id, Instant deadline) {
  const std::lock_guard lock(replacementsMutex);
  // Keeps the count of earlier replacements. The deadline frees those who wait even if
  // `EndReplacement` isn't called.
  replacements[std::string(id)].UnderWay = Context().WithDeadline(deadline);
}

void InMemory::EndReplacement(std::string_view id) {
  std::unique_lock lock(replacementsMutex);
  Replacement& replacement = replacements[std::string(id)];
  // Comes before `Cancel`, so that whoever wakes up sees the new count.
  ++replacement.Ended;
  // Without the lock, which every query takes: `Cancel` wakes all who wait.
  lock.unlock();
  replacement.UnderWay.Cancel();
}

int64_t InMemory::EndedReplacements(std::string_view id) const {
  const std::lock_guard lock(replacementsMutex);
  const auto found = replacements.find(id);
  return found != replacements.end() ? found->second.Ended : 0;
}

Result<bool> InMemory::AwaitReplacement(const Context& ctx, std::string_view id, int64_t before) const {
  // Copied out under the lock, since waiting with the lock held would keep `EndReplacement` from
  // taking it.
  Context underWay;
  {
    const std::lock_guard lock(replacementsMutex);
    const auto found = replacements.find(id);
    if (found == replacements.end()) {
      return false;
    }
    underWay = found->second.UnderWay;
  }
  const CancelScope waiting = ctx.WithCancel();
  const Subscription end = underWay.OnDone([&] { waiting.Cancel(); });
  std::ignore = tasks::WaitForEnd(waiting);
  // The wait also ends with the caller's own context, which is an error and not an answer.
  TRY(ctx.Check());
  // With `before` at 0, a replacement that ended makes the count 1 and the result true. If just
  // the deadline passed, the count is still 0 and the result false.
  return EndedReplacements(id) != before;
}

}  // namespace lumeris::plugins::registry
