#pragma once

#include <deque>
#include <functional>
#include <mutex>

#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "base/tasks/ticker.h"
#include "pkg/infra/tracing/tracingimpl/span_data.h"

namespace lumeris::tracing::tracingimpl {

/// How long a stopping server waits for its last spans to be exported.
inline constexpr Duration ShutdownTimeout = 5s;

/// All must be positive.
struct BatchOptions {
  size_t MaxQueueSize = 2048;
  size_t MaxBatchSize = 512;
  /// How long a batch that is not full is held back at most.
  Duration Delay = 5s;
  Duration ExportTimeout = 30s;
};

/// Queues ended spans and exports them from a task of its own, so that no request ever waits for the peer. A batch that
/// fails is not sent again. Destroying it drops what is queued.
class Batcher {
 public:
  /// Told of failed exports and dropped spans, on the batcher's task.
  using ErrorHandler = std::function<void(const Error&)>;

  Batcher(std::unique_ptr<Exporter> exporter, const BatchOptions& options, ErrorHandler onError, tasks::Clock& clock);

  /// From any thread; never waits. The span is dropped when the queue is full or shut down.
  void Add(SpanData span);

  /// Exports what is queued and ends the task. Fails, and gives the rest up, when `ctx` ends first.
  Result<> Shutdown(const Context& ctx);

 private:
  Result<> Work(const Context& ctx);
  /// Exports batches for as long as `least` spans are queued.
  void ExportWhileQueued(const Context& ctx, size_t least);
  std::vector<SpanData> TakeBatch(size_t least);
  void ReportDropped();

  const std::unique_ptr<Exporter> exporter;
  const BatchOptions options;
  const size_t batchSize;
  const ErrorHandler onError;

  std::mutex mutex;
  std::deque<SpanData> queue;
  size_t dropped = 0;
  bool closed = false;

  tasks::Ticker ticker;
  tasks::Queue<bool> batchIsFull{1};
  tasks::Signal closing;
  tasks::Signal flushed;
  tasks::Group worker;
};

}  // namespace lumeris::tracing::tracingimpl
