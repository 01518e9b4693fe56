/*
 * Keeps finished spans in memory so that tests can inspect them. `Start` takes the trace ID from
 * the context or makes one, and puts it in the context it returns, so nested spans share it. A
 * span collects its data in a record of its own and copies that to the tracer when it ends.
 */
#include "pkg/infra/tracing/testkit/recording_tracer.h"

#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/http/header.h"
#include "base/tasks/wait.h"

namespace lumeris::tracing::testkit {

// Guards its record with the tracer's mutex and holds a reference to the tracer, which must
// therefore outlive it.
class RecordingTracer::LiveSpan final : public Span {
 public:
  LiveSpan(RecordingTracer& tracer, RecordedSpan record) : tracer(tracer), record(std::move(record)) {}

  void AddEvents(std::span<const std::string_view> keys, std::span<const EventValue> values) override {
    const std::lock_guard lock(tracer.mutex);
    // Needs at least as many keys as values.
    for (size_t i = 0; i < values.size(); ++i) {
      record.Events.emplace_back(keys[i], values[i]);
    }
  }

  void End() override {
    const std::lock_guard lock(tracer.mutex);
    // Only the first call adds the span. What is set afterwards changes this record but not the
    // copy.
    if (!std::exchange(hasEnded, true)) {
      tracer.ended.push_back(record);
    }
  }

  bool IsRecording() const override { return true; }

  void RecordError(const Error& error) override {
    const std::lock_guard lock(tracer.mutex);
    record.Errors.push_back(error);
  }

  void SetAttributes(std::string_view key, AttributeValue value) override {
    const std::lock_guard lock(tracer.mutex);
    record.Attributes.insert_or_assign(std::string(key), std::move(value));
  }

  void SetName(std::string_view name) override {
    const std::lock_guard lock(tracer.mutex);
    record.Name = name;
  }

  void SetStatus(StatusCode code, std::string_view description) override {
    const std::lock_guard lock(tracer.mutex);
    record.Status = code;
    record.StatusDescription = description;
  }

 private:
  RecordingTracer& tracer;
  RecordedSpan record;
  bool hasEnded = false;
};

ScopedSpan RecordingTracer::Start(const Context& ctx, std::string_view name, const SpanOptions& options) {
  std::string traceID = TraceIDFromContext(ctx, false);
  if (traceID.empty()) {
    // Random 16 bytes give an ID of 32 hex digits.
    traceID = crypto::HexEncode(crypto::RandomBytes(16));
  }
  RecordedSpan record{.Name = std::string(name), .TraceID = traceID, .Options = options};
  return {WithTraceID(ctx, traceID, true), std::make_shared<LiveSpan>(*this, std::move(record))};
}

Context RecordingTracer::Extract(const Context& ctx, const http::Header& header) {
  // Without the header the context stays as it was, so the next `Start` decides on the ID.
  return header.Has(TraceHeader) ? WithTraceID(ctx, std::string(header.Get(TraceHeader)), true) : ctx;
}

void RecordingTracer::Inject(const Context& ctx, http::Header& header, Span& /*span*/) {
  header.Set(TraceHeader, TraceIDFromContext(ctx, false));
}

Result<> RecordingTracer::Run(const Context& ctx) {
  // The end of the context is the normal way to stop, so its error is dropped.
  std::ignore = tasks::WaitForEnd(ctx);
  return {};
}

std::vector<RecordedSpan> RecordingTracer::Ended() const {
  const std::lock_guard lock(mutex);
  // Copies under the lock, so the caller can go through the result while other spans end.
  return ended;
}

}  // namespace lumeris::tracing::testkit
