/*
 * Lets concurrent callers share a transaction. The first entry of a batch makes its caller the
 * runner, who waits until no transaction is busy, closes the batch and stores it; the others sleep
 * until the outcome is set. So if B and C come while A stores, B runs one transaction for both.
 * The mutex guards `next`, `busy` and the outcomes, but isn't held while storing.
 */
#include "pkg/services/annotations/annotationsimpl/joint_saves.h"

#include <utility>

#include "base/tasks/wait.h"

namespace lumeris::annotations {

Result<bool> JointSaves::Save(const Context& ctx, Entry& entry) {
  std::unique_lock lock(mutex);
  if (next == nullptr) {
    next = std::make_shared<Batch>();
  }
  const std::shared_ptr<Batch> batch = next;
  batch->Entries.push_back(&entry);
  if (batch->Entries.front() == &entry) {
    Run(ctx, *batch, lock);
    return batch->Outcome == Outcome::Stored;
  }

  const auto hasEnded = [&] { return batch->Outcome != Outcome::Pending; };
  const Result<> waited = tasks::WaitUntil(ctx, lock, batch->HasEnded, hasEnded);
  // While the batch is still `next`, nobody has begun to store it, so the entry can be withdrawn.
  if (!waited && batch == next) {
    std::erase(batch->Entries, &entry);
    return waited.Err();
  }
  // The transaction uses the entry, even if this context has ended.
  TRY(tasks::WaitUntil({}, lock, batch->HasEnded, hasEnded));
  return batch->Outcome == Outcome::Stored;
}

void JointSaves::Run(const Context& ctx, Batch& batch, std::unique_lock<std::mutex>& lock) {
  const Result<> waited = tasks::WaitUntil(ctx, lock, batch.MayBegin, [&] { return !busy; });
  // Closes the batch: whoever comes from now on opens another, so the entries stay unchanged while
  // they are stored without the lock.
  next = nullptr;
  if (!waited) {
    batch.Outcome = Outcome::Failed;
    batch.HasEnded.notify_all();
    return;
  }
  busy = true;
  lock.unlock();
  try {
    End(batch, store(ctx, batch.Entries) ? Outcome::Stored : Outcome::Failed);
  } catch (...) {
    // Without this, `busy` would stay set and the waiting callers would never wake.
    End(batch, Outcome::Failed);
    throw;
  }
}

void JointSaves::End(Batch& batch, Outcome outcome) {
  std::unique_lock lock(mutex);
  busy = false;
  batch.Outcome = outcome;
  // The copy keeps the following batch alive after the lock is released.
  const std::shared_ptr<Batch> following = next;
  lock.unlock();
  if (following != nullptr) {
    following->MayBegin.notify_one();
  }
  batch.HasEnded.notify_all();
}

}  // namespace lumeris::annotations
