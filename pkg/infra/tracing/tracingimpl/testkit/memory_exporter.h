#pragma once

#include "base/tasks/queue.h"
#include "pkg/infra/tracing/tracingimpl/span_data.h"

namespace lumeris::tracing::testkit {

/// Hands each batch to a queue of the test's. With a queue of capacity 0, an export lasts until the test takes it.
class MemoryExporter final : public tracingimpl::Exporter {
 public:
  using Batch = std::vector<tracingimpl::SpanData>;
  using Batches = tasks::Queue<Batch>;

  explicit MemoryExporter(Batches& batches) : batches(batches) {}

  Result<> Export(const Context& ctx, std::span<const tracingimpl::SpanData> spans) override {
    return batches.Send(ctx, Batch(spans.begin(), spans.end()));
  }

 private:
  Batches& batches;
};

/// Runs the tracer as a server does that is told to stop.
inline Result<> Stop(Tracer& tracer) {
  const CancelScope stopped = Context().WithCancel();
  stopped.Cancel();
  return tracer.Run(stopped);
}

}  // namespace lumeris::tracing::testkit
