#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "base/tasks/keyed_mutex.h"
#include "plugin-sdk/backend/plugin_context.h"

/// Keeps what a back end builds from settings at some cost, such as an HTTP client or a pool of connections, for as
/// long as those settings hold. `Instance` is the back end's own type for it.
namespace lumeris::backend::instancemgmt {

/// An instance that wants to know when it is replaced or removed. Those who got it earlier may still be using it then.
template <class Instance>
concept InstanceDisposer = requires(Instance& instance) { instance.Dispose(); };

template <class T>
struct CachedInstance {
  /// Of the call that made it.
  backend::PluginContext PluginContext;
  std::shared_ptr<T> Instance;
};

/// Called from many tasks at once, but `NewInstance` only once at a time for a key.
template <class Instance, class Key = int64_t>
class InstanceProvider {
 public:
  virtual ~InstanceProvider() = default;

  virtual Result<Key> GetKey(const PluginContext& call) const = 0;
  /// Whether the instance under the call's key no longer fits.
  virtual bool NeedsUpdate(const PluginContext& call, const CachedInstance<Instance>& cached) const = 0;
  /// Never null.
  virtual Result<std::shared_ptr<Instance>> NewInstance(const Context& ctx, const PluginContext& call) const = 0;
};

/// One instance for each key, made at first use. Safe to use from any thread.
template <class Instance, class Key = int64_t>
class InstanceManager {
 public:
  explicit InstanceManager(std::unique_ptr<InstanceProvider<Instance, Key>> provider) : provider(std::move(provider)) {}

  /// The instance that fits the call. An outdated one is disposed of before the new one is made; if making that fails,
  /// the key has no instance. Meanwhile callers of the same key wait, until their context ends at the latest.
  Result<std::shared_ptr<Instance>> Get(const Context& ctx, const PluginContext& call) {
    const Key key = TRY(provider->GetKey(call));
    if (std::shared_ptr<Instance> instance = FindFitting(key, call)) {
      return instance;
    }
    const auto lock = TRY(renewals.Lock(ctx, key));
    if (std::shared_ptr<Instance> instance = FindFitting(key, call)) {
      return instance;
    }
    Retire(key);
    std::shared_ptr<Instance> instance = TRY(provider->NewInstance(ctx, call));
    const std::lock_guard storing(mutex);
    cache[key] = std::make_shared<const CachedInstance<Instance>>(CachedInstance<Instance>{call, instance});
    return instance;
  }

  /// Disposes of the key's instance, if there is one. A later call would make it anew.
  Result<> Remove(const Context& ctx, const Key& key) {
    const auto lock = TRY(renewals.Lock(ctx, key));
    Retire(key);
    return {};
  }

  /// Calls `use` with what `Get` gives, under no lock.
  Result<> Do(const Context& ctx, const PluginContext& call, const std::function<void(Instance&)>& use) {
    if (!use) {
      errors::Fail("fn cannot be nil");
    }
    const std::shared_ptr<Instance> instance = TRY(Get(ctx, call));
    use(*instance);
    return {};
  }

 private:
  using Entry = std::shared_ptr<const CachedInstance<Instance>>;

  Entry Find(const Key& key) {
    const std::lock_guard lock(mutex);
    const auto found = cache.find(key);
    return found != cache.end() ? found->second : nullptr;
  }

  std::shared_ptr<Instance> FindFitting(const Key& key, const PluginContext& call) {
    const Entry entry = Find(key);
    return entry && !provider->NeedsUpdate(call, *entry) ? entry->Instance : nullptr;
  }

  /// The entry goes first, so that whoever comes during the disposal finds none and waits for the successor.
  void Retire(const Key& key) {
    std::unique_lock lock(mutex);
    const auto stale = cache.extract(key);
    lock.unlock();
    if constexpr (InstanceDisposer<Instance>) {
      if (stale) {
        stale.mapped()->Instance->Dispose();
      }
    }
  }

  const std::unique_ptr<InstanceProvider<Instance, Key>> provider;
  tasks::KeyedMutex<Key> renewals;
  std::mutex mutex;
  std::map<Key, Entry> cache;
};

}  // namespace lumeris::backend::instancemgmt
