/*
 * Gathers entries from concurrent callers and stores them in batches, one batch at a time. The
 * caller who opens a batch runs it on its own thread, and those who join meanwhile wait for its
 * outcome. The mutex is released during the pause and the store call, so that others can go on
 * adding.
 */
#include "pkg/services/sqlstore/transaction_batcher.h"

#include <utility>

#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

namespace lumeris::sqlstore {

Result<bool> UntypedBatcher::Add(const Context& ctx, void* entry) {
  std::unique_lock lock(mutex);
  if (next == nullptr) {
    next = std::make_shared<Batch>();
  }
  const std::shared_ptr<Batch> batch = next;
  batch->Entries.push_back(entry);
  if (batch->Entries.front() == entry) {
    Run(ctx, *batch, lock);
    return batch->Outcome == Outcome::Stored;
  }

  const auto hasEnded = [&] { return batch->Outcome != Outcome::Pending; };
  const Result<> waited = tasks::WaitUntil(ctx, lock, batch->HasEnded, hasEnded);
  // While the batch is still next, nobody has read its entries, so this one can be withdrawn.
  if (!waited && batch == next) {
    std::erase(batch->Entries, entry);
    return waited.Err();
  }
  // The transaction uses the entry, even if this context has ended.
  TRY(tasks::WaitUntil({}, lock, batch->HasEnded, hasEnded));
  return batch->Outcome == Outcome::Stored;
}

Result<> UntypedBatcher::AwaitTurn(const Context& ctx, Batch& batch, std::unique_lock<std::mutex>& lock) {
  TRY(tasks::WaitUntil(ctx, lock, batch.MayBegin, [&] { return !busy; }));
  // Only the first caller of the next batch gets here, so nobody else begins meanwhile.
  const Duration pause = earliestBegin - tasks::Clock::System().Monotonic();
  if (pause > 0s) {
    lock.unlock();
    const Result<> slept = tasks::Sleep(ctx, pause);
    lock.lock();
    return slept;
  }
  return {};
}

void UntypedBatcher::Run(const Context& ctx, Batch& batch, std::unique_lock<std::mutex>& lock) {
  const Result<> waited = AwaitTurn(ctx, batch, lock);
  // From here on, new entries open another batch. Entries that came during the pause are still in
  // this one.
  next = nullptr;
  if (!waited) {
    batch.Outcome = Outcome::Failed;
    batch.HasEnded.notify_all();
    return;
  }
  busy = true;
  // Counts from the beginning of a batch, so a batch that takes longer than the interval causes no
  // further pause.
  earliestBegin = tasks::Clock::System().Monotonic() + interval;
  lock.unlock();
  try {
    End(batch, store(ctx, batch.Entries) ? Outcome::Stored : Outcome::Failed);
  } catch (...) {
    End(batch, Outcome::Failed);
    throw;
  }
}

void UntypedBatcher::End(Batch& batch, Outcome outcome) {
  std::unique_lock lock(mutex);
  busy = false;
  batch.Outcome = outcome;
  // The copy keeps the batch alive for the notification after the unlock.
  const std::shared_ptr<Batch> following = next;
  lock.unlock();
  if (following != nullptr) {
    following->MayBegin.notify_one();
  }
  batch.HasEnded.notify_all();
}

}  // namespace lumeris::sqlstore
