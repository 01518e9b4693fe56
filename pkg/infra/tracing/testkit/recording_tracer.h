#pragma once

#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "pkg/infra/tracing/tracing.h"

namespace lumeris::tracing::testkit {

/// All that was said about one span.
struct RecordedSpan {
  std::string Name;
  std::string TraceID;
  SpanOptions Options;
  std::map<std::string, AttributeValue> Attributes;
  std::vector<std::pair<std::string, EventValue>> Events;
  std::vector<Error> Errors;
  StatusCode Status = StatusCode::Unset;
  std::string StatusDescription;
};

/// A tracer for tests that keeps its spans in memory. It samples every trace, and passes trace ids on in the header
/// `TraceHeader`. It must outlive its spans.
class RecordingTracer final : public Tracer {
 public:
  static constexpr std::string_view TraceHeader = "X-Test-Trace";

  using Tracer::Start;
  ScopedSpan Start(const Context& ctx, std::string_view name, const SpanOptions& options) override;
  Context Extract(const Context& ctx, const http::Header& header) override;
  void Inject(const Context& ctx, http::Header& header, Span& span) override;
  Result<> Run(const Context& ctx) override;

  /// The spans that have ended, in that order.
  std::vector<RecordedSpan> Ended() const;

 private:
  class LiveSpan;

  mutable std::mutex mutex;
  std::vector<RecordedSpan> ended;
};

}  // namespace lumeris::tracing::testkit
