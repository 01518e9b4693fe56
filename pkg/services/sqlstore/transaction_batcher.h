#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "base/context/context.h"

namespace lumeris::sqlstore {

/// The part of `TransactionBatcher` that doesn't depend on the type of the entries.
class UntypedBatcher {
 public:
  using Store = std::function<Result<>(const Context&, const std::vector<void*>&)>;

  UntypedBatcher(Store store, Duration interval) : store(std::move(store)), interval(interval) {}

  Result<bool> Add(const Context& ctx, void* entry);

 private:
  enum class Outcome : uint8_t { Pending, Stored, Failed };

  /// The entries of one transaction, which the first caller runs.
  struct Batch {
    std::vector<void*> Entries;
    std::condition_variable MayBegin;
    std::condition_variable HasEnded;
    UntypedBatcher::Outcome Outcome = Outcome::Pending;
  };

  Result<> AwaitTurn(const Context& ctx, Batch& batch, std::unique_lock<std::mutex>& lock);
  void Run(const Context& ctx, Batch& batch, std::unique_lock<std::mutex>& lock);
  void End(Batch& batch, Outcome outcome);

  const Store store;
  const Duration interval;
  std::mutex mutex;
  bool busy = false;
  Instant earliestBegin{};
  std::shared_ptr<Batch> next;  ///< Still takes entries; null when nobody waits.
};

/// Group commit: what many callers want to store, or to read, goes into few transactions. A commit costs more than the
/// rows that it stores, and passing the write lock from task to task costs as much again; so whoever comes during a
/// transaction shares the next.
template <class Entry>
class TransactionBatcher {
 public:
  /// Stores or reads all entries, or fails for all. Never called by two tasks at once.
  using Store = std::function<Result<>(const Context&, const std::vector<Entry*>&)>;

  /// Two transactions begin at least `interval` apart, which leaves the database to others in between.
  explicit TransactionBatcher(Store store, Duration interval = {})
      : untypedBatcher(
            [store = std::move(store)](const Context& ctx, const std::vector<void*>& entries) {
              std::vector<Entry*> typed;
              for (void* entry : entries) {
                typed.push_back(static_cast<Entry*>(entry));
              }
              return store(ctx, typed);
            },
            interval) {}

  /// Returns false when the transaction failed. The fault may be another entry's, or lie in the context of the caller
  /// who ran it, so the entry deserves a transaction of its own.
  Result<bool> Add(const Context& ctx, Entry& entry) { return untypedBatcher.Add(ctx, &entry); }

 private:
  UntypedBatcher untypedBatcher;
};

}  // namespace lumeris::sqlstore
