#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/annotations/models.h"
#include "pkg/services/tag/model.h"

namespace lumeris::annotations {

/// Stores the annotations of many callers in few transactions. A commit costs more than the rows that it stores, and
/// passing the write lock from task to task costs as much again; so whoever comes during a transaction shares the next.
class JointSaves {
 public:
  /// An annotation on its way.
  struct Entry {
    const Item& Given;
    const std::vector<tag::Tag>& Tags;
    Item Stored{};
  };

  /// Stores all or none, and sets their `Stored`. Never called by two tasks at once.
  using Store = std::function<Result<>(const Context&, const std::vector<Entry*>&)>;

  explicit JointSaves(Store store) : store(std::move(store)) {}

  /// Answers false when the transaction failed. The fault may be another entry's, or lie in the context of the caller
  /// who ran it, so the entry deserves a transaction of its own.
  Result<bool> Save(const Context& ctx, Entry& entry);

 private:
  enum class Outcome : uint8_t { Pending, Stored, Failed };

  /// The entries of one transaction, which the first caller runs.
  struct Batch {
    std::vector<Entry*> Entries;
    std::condition_variable MayBegin;
    std::condition_variable HasEnded;
    JointSaves::Outcome Outcome = Outcome::Pending;
  };

  void Run(const Context& ctx, Batch& batch, std::unique_lock<std::mutex>& lock);
  void End(Batch& batch, Outcome outcome);

  const Store store;
  std::mutex mutex;
  bool busy = false;
  std::shared_ptr<Batch> next;  ///< Still takes entries; null when nobody waits.
};

}  // namespace lumeris::annotations
