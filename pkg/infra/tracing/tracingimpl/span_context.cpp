#include "pkg/infra/tracing/tracingimpl/span_context.h"

#include "base/crypto/random.h"

namespace lumeris::tracing::tracingimpl {
namespace {

constexpr ContextKey<SpanContext> SpanKey;

class NoopSpan final : public Span {
 public:
  void AddEvents(std::span<const std::string_view>, std::span<const EventValue>) override {}
  void End() override {}
  bool IsRecording() const override { return false; }
  void RecordError(const Error&) override {}
  void SetAttributes(std::string_view, AttributeValue) override {}
  void SetName(std::string_view) override {}
  void SetStatus(StatusCode, std::string_view) override {}
};

}  // namespace

std::string TraceID::String() const {
  return FormatID(High) + FormatID(Low);
}

std::string TraceID::ShortString() const {
  return High == 0 ? FormatID(Low) : String();
}

SpanContext SpanContext::NewChild() const {
  SpanContext child = *this;
  child.SpanID = NewID();
  child.ParentID = SpanID;
  child.IsUndecided = false;
  child.IsRemote = false;
  return child;
}

std::string SpanContext::LegacyString() const {
  return text::Format("%s:%s:%s:%x", Trace.ShortString(), FormatID(SpanID), FormatID(ParentID), JaegerFlags());
}

uint64_t NewID() {
  return 1 + crypto::RandomBelow(UINT64_MAX);
}

std::string FormatID(uint64_t id) {
  return text::Format("%016x", id);
}

const SpanContext* SpanContextFrom(const Context& ctx) {
  return ctx.Value(SpanKey);
}

Context WithSpanContext(const Context& ctx, SpanContext span) {
  return ctx.With(SpanKey, std::move(span));
}

ScopedSpan IdleSpan(Context ctx) {
  static NoopSpan span;
  return {std::move(ctx), std::shared_ptr<Span>(std::shared_ptr<void>(), &span)};
}

}  // namespace lumeris::tracing::tracingimpl
