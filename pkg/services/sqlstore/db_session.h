#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"
#include "brelko/session.h"

namespace lumeris::migrator {
class Dialect;
}

namespace lumeris::sqlstore {

/// Names a value of type T on a session. Its address is its identity:
///
///   constexpr SessionKey<std::vector<DataKey>> NewKeys;
template <class T>
struct SessionKey {
  constexpr SessionKey() = default;
  SessionKey(const SessionKey&) = delete;
  SessionKey& operator=(const SessionKey&) = delete;
};

/// An ORM session as the store hands it out. It belongs to one task at a time, as does a context that carries it.
///
/// Every attempt at a transaction has a new session, so the values, hooks and events of one that failed go with it.
class DBSession : public brelko::Session {
 public:
  DBSession(brelko::Engine& engine, const migrator::Dialect& dialect) : Session(engine), dialect(&dialect) {}

  const migrator::Dialect& GetDialect() const { return *dialect; }

  /// The session's own value under `key`, which starts as `T()`. It lives as long as the session.
  template <class T>
  T& Value(const SessionKey<T>& key) {
    for (const KeptValue& kept : values) {
      if (kept.Key == &key) {
        return *static_cast<T*>(kept.Value.get());
      }
    }
    return *static_cast<T*>(values.emplace_back(&key, std::make_shared<T>(), RememberValue<T>).Value.get());
  }

  /// The hooks run in their order once the store has committed the outermost transaction, before its events are
  /// published, and never when there is none. The session's values are still there, its connection is not.
  void AfterCommit(std::function<void()> hook) { hooks.push_back(std::move(hook)); }

  /// Queues an event for the bus. The events are published in their order once the store has committed the
  /// outermost transaction, and never when there is none.
  template <class Event>
  void PublishAfterCommit(Event event) {
    records::Box box(records::TypeOf<Event>());
    *static_cast<Event*>(box.Get().value) = std::move(event);
    events.push_back(std::move(box));
  }

  /// Runs a step of the open transaction that may fail: the transaction goes on, and all that the step has done on this
  /// session is undone, its values, hooks and events included. Steps may nest.
  ///
  ///   if (const Result<> pruned = session.InSavepoint([&] { return Prune(session, orgID); }); !pruned) {
  ///     logger.Warn("Failed to prune", "error", pruned.Err());
  ///   }
  ///
  /// Whoever has only the context of an `InTransaction` call finds the session with `CarriedTransaction`.
  Result<> InSavepoint(const std::function<Result<>()>& step);

  /// Inserts a record whose id is already set, and returns the number of rows.
  template <class Record>
  Result<int64_t> InsertId(Record& record) {
    return InsertWithOwnId(records::Ref::To(record));
  }

 private:
  friend class SQLStore;

  struct KeptValue {
    const void* Key;
    std::shared_ptr<void> Value;
    /// Returns what gives `Value` back its present state.
    std::function<void()> (*Remember)(void* value);
  };

  template <class T>
  static std::function<void()> RememberValue(void* value) {
    return [&live = *static_cast<T*>(value), earlier = *static_cast<T*>(value)] { live = earlier; };
  }

  Result<int64_t> InsertWithOwnId(records::Ref record);

  const migrator::Dialect* dialect;
  std::vector<KeptValue> values;
  std::vector<std::function<void()>> hooks;
  std::vector<records::Box> events;
};

using DBTransactionFunc = std::function<Result<>(DBSession&)>;

/// The session of the `InTransaction` call that a context stems from. It lives as long as that call.
inline constexpr ContextKey<DBSession*> ContextSessionKey;

/// The session whose open transaction a call with this context would join; null when there is none.
DBSession* CarriedTransaction(const Context& ctx);

}  // namespace lumeris::sqlstore
