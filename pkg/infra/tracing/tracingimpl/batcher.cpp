/*
 * Callers on any thread append spans to a queue under a mutex, and one worker task takes them out
 * in batches for the exporter. The worker wakes when a batch is full, when the ticker is due or
 * when shutdown begins. Shutdown closes the queue before it signals the worker, so the last flush
 * sees every span that was accepted.
 */
#include "pkg/infra/tracing/tracingimpl/batcher.h"

#include <algorithm>

namespace lumeris::tracing::tracingimpl {

// The batch size is capped at the queue size, because a longer batch could never fill: 512 with a
// queue of 100 gives 100.
Batcher::Batcher(std::unique_ptr<Exporter> exporter, const BatchOptions& options, ErrorHandler onError,
                 tasks::Clock& clock)
    : exporter(std::move(exporter)),
      options(options),
      batchSize(std::min(options.MaxBatchSize, options.MaxQueueSize)),
      onError(std::move(onError)),
      ticker(clock, options.Delay) {
  worker.Start([this](const Context& ctx) { return Work(ctx); });
}

void Batcher::Add(SpanData span) {
  const std::lock_guard lock(mutex);
  if (closed) {
    return;
  }
  if (queue.size() >= options.MaxQueueSize) {
    ++dropped;
    return;
  }
  queue.push_back(std::move(span));
  // Signals only when the length reaches the batch size, not on each later span; the worker goes
  // on by itself while full batches remain.
  if (queue.size() == batchSize) {
    batchIsFull.Offer(true);
  }
}

Result<> Batcher::Shutdown(const Context& ctx) {
  {
    const std::lock_guard lock(mutex);
    closed = true;
  }
  closing.Set();
  const Result<> outcome = flushed.Wait(ctx);
  // After a failed wait this interrupts the export that still runs; after a flush the task is
  // already finishing.
  worker.Cancel();
  worker.Wait().Ignore();
  return outcome;
}

Result<> Batcher::Work(const Context& ctx) {
  while (true) {
    const tasks::Source* ready = TRY(tasks::WaitForAny(ctx, {&closing, &ticker, &batchIsFull}));
    if (ready == &batchIsFull) {
      batchIsFull.Poll();
      ExportWhileQueued(ctx, batchSize);
    } else if (ready == &ticker) {
      TRY(ticker.Wait(ctx));
      ExportWhileQueued(ctx, 1);
    } else {
      ExportWhileQueued(ctx, 1);
      flushed.Set();
      return {};
    }
  }
}

void Batcher::ExportWhileQueued(const Context& ctx, size_t least) {
  while (!ctx.IsDone()) {
    const std::vector<SpanData> batch = TakeBatch(least);
    if (batch.empty()) {
      return;
    }
    const Result<> exported = exporter->Export(ctx.WithTimeout(options.ExportTimeout), batch);
    if (!exported && !ctx.IsDone()) {
      onError(exported.Err());
    }
    ReportDropped();
    if (!closing.IsSet()) {
      // What has trickled in during this export can wait for its own batch.
      least = batchSize;
    }
  }
}

std::vector<SpanData> Batcher::TakeBatch(size_t least) {
  const std::lock_guard lock(mutex);
  if (queue.size() < least) {
    return {};
  }
  const auto end = queue.begin() + static_cast<ptrdiff_t>(std::min(queue.size(), batchSize));
  std::vector<SpanData> batch(std::make_move_iterator(queue.begin()), std::make_move_iterator(end));
  queue.erase(queue.begin(), end);
  return batch;
}

void Batcher::ReportDropped() {
  std::unique_lock lock(mutex);
  const size_t count = std::exchange(dropped, 0);
  lock.unlock();
  if (count > 0) {
    onError(errors::Format("the queue was full: %d spans were dropped", count));
  }
}

}  // namespace lumeris::tracing::tracingimpl
