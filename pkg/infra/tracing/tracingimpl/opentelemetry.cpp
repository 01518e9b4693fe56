/*
 * Starts spans and records the sampled ones into a batcher, which feeds a Jaeger or OTLP exporter.
 * Start derives a span context from the one in the given Context, settles sampling and returns a
 * new Context; Inject later reads that Context, not the span, to write outgoing headers.
 * Everything hinges on whether the batcher exists, since without an exporter Start just passes the
 * caller's trace on. Run waits for its context to end and then shuts the batcher down.
 */
#include "pkg/infra/tracing/tracingimpl/opentelemetry.h"

#include "base/net/address.h"
#include "base/tasks/wait.h"
#include "pkg/infra/tracing/tracingimpl/exporters.h"

namespace lumeris::tracing::tracingimpl {
namespace {

class OpentelemetrySpan final : public Span {
 public:
  OpentelemetrySpan(SpanContext context, std::string_view name, SpanKind kind, const SpanLimits& limits,
                    Batcher& batcher, const tasks::Clock& clock)
      : recording(std::move(context), name, kind, limits, batcher, clock) {}

  // Adds a separate event, named after the key, for each attribute that a pair yields. The longer
  // list is cut to the shorter: three keys with two values use two pairs.
  void AddEvents(std::span<const std::string_view> keys, std::span<const EventValue> values) override {
    for (size_t i = 0; i < std::min(keys.size(), values.size()); ++i) {
      for (Attribute& attribute : EventAttributes(keys[i], values[i])) {
        recording.AddEvent(keys[i], {std::move(attribute)});
      }
    }
  }

  void RecordError(const Error& error) override {
    recording.AddEvent("exception",
                       {{"exception.type", error.TypeName()}, {"exception.message", std::string(error.Text())}});
  }

  // Not part of the Span interface, so Start must call it while it still holds the concrete type.
  void AddLink(const SpanContext& other) { recording.AddLink(other); }
  void End() override { recording.End(); }
  bool IsRecording() const override { return recording.IsOpen(); }
  void SetAttributes(std::string_view key, AttributeValue value) override {
    recording.SetAttribute(key, std::move(value));
  }
  void SetName(std::string_view name) override { recording.SetName(name); }
  void SetStatus(StatusCode code, std::string_view description) override { recording.SetStatus(code, description); }

 private:
  Recording recording;
};

// A malformed address fails here, before a tracer exists. For Noop the result is a null exporter,
// not an error, and the constructor then makes no batcher.
Result<std::unique_ptr<Exporter>> NewExporter(const OpentelemetryConfig& config) {
  Origin origin{.Resource = config.Resource, .Scope = "component-main"};
  if (config.Exporter == ExporterKind::Jaeger) {
    url::URL url = TRY_OR(ParseEndpoint(config.Address), errors::Format("invalid Jaeger collector address: %w", error));
    return NewJaegerCollectorExporter({.URL = std::move(url)}, origin);
  }
  if (config.Exporter == ExporterKind::OTLP) {
    TRY_OR(net::SplitHostPort(config.Address), errors::Format("invalid OTLP receiver address: %w", error));
    return NewOTLPExporter(config.Address, std::move(origin));
  }
  return nullptr;
}

Context WithIDOf(const Context& ctx, const SpanContext& span) {
  return WithTraceID(ctx, span.Trace.String(), span.IsSampled);
}

}  // namespace

Result<std::unique_ptr<Opentelemetry>> Opentelemetry::New(OpentelemetryConfig config, tasks::Clock& clock) {
  std::unique_ptr<Exporter> exporter = TRY(NewExporter(config));
  return std::make_unique<Opentelemetry>(std::move(config), std::move(exporter), clock);
}

// As the parameter is called `given`, `config` in the initialisers means the member. It is
// declared before the propagator and sampler and so is already filled when they read it.
Opentelemetry::Opentelemetry(OpentelemetryConfig given, std::unique_ptr<Exporter> exporter, tasks::Clock& clock)
    : config(std::move(given)),
      clock(clock),
      propagator(config.UsesJaegerHeaders ? NewJaegerPropagator(JaegerForm::Current) : NewW3CPropagator()),
      sampler(NewProbabilisticSampler(config.Sampling.Probability)) {
  if (exporter) {
    // The callback holds `this`. The batcher is the last member declared and so is destroyed
    // first, while the logger and flag used by HandleError still exist.
    const auto onError = [this](const Error& error) { HandleError(error); };
    batcher.emplace(std::move(exporter), config.Batching, onError, clock);
  }
}

ScopedSpan Opentelemetry::Start(const Context& ctx, std::string_view name, const SpanOptions& options) {
  const SpanContext* parent = SpanContextFrom(ctx);
  if (!batcher) {
    return IdleSpan(parent != nullptr ? WithIDOf(ctx, *parent) : ctx);
  }

  SpanContext context = NewSpanContext(parent, name);
  // Stored for unsampled spans too, so that children and Inject see the decision. It must precede
  // the move of `context` into the span.
  Context inner = WithIDOf(WithSpanContext(ctx, context), context);
  if (!context.IsSampled) {
    return IdleSpan(std::move(inner));
  }
  auto span =
      std::make_shared<OpentelemetrySpan>(std::move(context), name, options.Kind, config.Limits, *batcher, clock);
  // A local parent gets no link even when the option is set.
  if (options.LinkToParent && parent != nullptr && parent->IsRemote) {
    span->AddLink(*parent);
  }
  return {std::move(inner), std::move(span)};
}

Context Opentelemetry::Extract(const Context& ctx, const http::Header& header) {
  return WithRemoteSpan(ctx, *propagator, header);
}

void Opentelemetry::Inject(const Context& ctx, http::Header& header, Span& /*span*/) {
  if (const SpanContext* context = SpanContextFrom(ctx)) {
    propagator->Inject(*context, header);
  }
}

Result<> Opentelemetry::Run(const Context& ctx) {
  logsErrors = true;
  std::ignore = tasks::WaitForEnd(ctx);
  logger.Info("Closing tracing");
  // The given context has already ended, so the shutdown gets a fresh one with its own time limit.
  return batcher ? batcher->Shutdown(Context::Background().WithTimeout(ShutdownTimeout)) : Result<>();
}

SpanContext Opentelemetry::NewSpanContext(const SpanContext* parent, std::string_view name) const {
  SpanContext context =
      parent != nullptr ? parent->NewChild() : SpanContext{.Trace = {NewID(), NewID()}, .SpanID = NewID()};
  // Under FollowsParent a child keeps the flag that NewChild gave it. Otherwise the sampler
  // decides anew, even below a parent.
  if (parent == nullptr || !config.Sampling.FollowsParent) {
    context.IsSampled = sampler->Decide(context.Trace, name).IsSampled;
  }
  return context;
}

void Opentelemetry::HandleError(const Error& error) const {
  if (!logsErrors) {
    return;
  }
  const log::Level level = log::Level::Error;
  const std::initializer_list<text::Arg> record{"level", level, "msg", "OpenTelemetry handler returned an error",
                                                "err",   error};
  if (const Result<> written = logger.Log(record); !written) {
    // If the structured record can't be written, the logger's own error is written in its place
    // through the plainer Write.
    const text::Arg failure(written.Err());
    logger.Write(level, "OpenTelemetry log returning error", {&failure, 1});
  }
}

}  // namespace lumeris::tracing::tracingimpl
