#pragma once

#include <map>
#include <mutex>

#include "base/tasks/mutex.h"

namespace lumeris::tasks {

/// A `Mutex` for each key: holders of different keys never wait for each other. A key's mutex is made at its first use
/// and stays, so keys should be few, such as the ids of data sources.
///
///   const auto lock = TRY(locks.Lock(ctx, id));
template <class Key>
class KeyedMutex {
 public:
  Result<Mutex::Guard> Lock(const Context& ctx, const Key& key) { return MutexOf(key).Lock(ctx); }

 private:
  Mutex& MutexOf(const Key& key) {
    const std::lock_guard lock(tableMutex);
    return table[key];
  }

  std::mutex tableMutex;
  std::map<Key, Mutex> table;
};

}  // namespace lumeris::tasks
