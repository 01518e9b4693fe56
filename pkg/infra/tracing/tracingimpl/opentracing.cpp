/*
 * Runs the legacy tracer: it samples new traces, records spans and batches them for a Jaeger
 * collector or agent. New builds the tracer, then its sampler, then its reporter; a disabled one
 * skips the last two, and Start, Extract and Inject return early for it. Each span keeps its own
 * context, which Inject reads from the span instead of from the Context. With the remote sampler a
 * background task refreshes the strategy until Run cancels it, before shutting the batcher down.
 */
#include "pkg/infra/tracing/tracingimpl/opentracing.h"

#include <cstdio>

#include "base/net/address.h"
#include "base/os/environment.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/infra/tracing/tracingimpl/exporters.h"
#include "pkg/infra/tracing/tracingimpl/recording.h"
#include "pkg/infra/tracing/tracingimpl/remote_sampler.h"

namespace lumeris::tracing::tracingimpl {
namespace {

// The default limits, which the OTEL_ variables do not change for this tracer.
constexpr SpanLimits Limits;

Origin DescribeProcess(const OpentracingConfig& config) {
  Origin origin;
  // A failed lookup leaves the attribute out and does not stop the tracer. The configured tags are
  // applied after it, and the service name last.
  if (const Result<std::string> hostname = os::Hostname()) {
    Set(origin.Resource, "hostname", *hostname);
  }
  for (const auto& [name, value] : config.Tags) {
    Set(origin.Resource, name, value);
  }
  Set(origin.Resource, ServiceNameKey, config.ServiceName);
  return origin;
}

Result<std::unique_ptr<Exporter>> NewExporter(const OpentracingConfig& config, const tasks::Clock& clock) {
  const Origin origin = DescribeProcess(config);
  // A collector endpoint takes precedence, and the agent address is then not even checked.
  if (!config.Endpoint.empty()) {
    url::URL url = TRY(ParseEndpoint(config.Endpoint));
    return NewJaegerCollectorExporter({std::move(url), config.User, config.Password}, origin);
  }
  TRY_OR(net::SplitHostPort(config.Address), errors::Format("invalid Jaeger agent address: %w", error));
  // The exporter takes no separate flag, so "never" is passed as an interval of zero.
  const Duration reconnectInterval = config.NeverReconnects ? Duration::zero() : config.ReconnectInterval;
  return NewJaegerAgentExporter(config.Address, reconnectInterval, origin, clock);
}

/// Writes a line for each span on its way to another exporter.
class LoggingExporter final : public Exporter {
 public:
  LoggingExporter(std::unique_ptr<Exporter> next, log::Logger logger)
      : next(std::move(next)), logger(std::move(logger)) {}

  Result<> Export(const Context& ctx, std::span<const SpanData> spans) override {
    for (const SpanData& span : spans) {
      // Written before the export, so the line appears even when `next` fails.
      logger.Info(text::Concat("Reporting span ", span.Context.LegacyString()));
    }
    return next->Export(ctx, spans);
  }

 private:
  const std::unique_ptr<Exporter> next;
  const log::Logger logger;
};

Result<> CheckProbability(double value) {
  if (!IsProbability(value)) {
    return errors::Format("invalid Param for probabilistic sampler; expecting value between 0 and 1, received %v",
                          value);
  }
  return {};
}

/// A const sampler's parameter is reported as a boolean.
AttributeValue ParamTag(const Decision& decision) {
  return decision.Type == "const" ? AttributeValue(decision.IsSampled) : AttributeValue(decision.Param);
}

}  // namespace

/// Unlike an OpenTelemetry span it knows its own context, also when it is not sampled.
class Opentracing::OpentracingSpan final : public Span {
 public:
  OpentracingSpan(const SpanContext& context, std::string_view name, SpanKind kind, Opentracing& tracer)
      : context(context) {
    // An unsampled span has no recording, which turns its setters into no-ops. The batcher must
    // exist by now; Start ensures this by returning early when the tracer is disabled.
    if (context.IsSampled) {
      recording.emplace(context, name, kind, Limits, *tracer.batcher, tracer.clock);
    }
  }

  const SpanContext& GetContext() const { return context; }

  void AddEvents(std::span<const std::string_view> keys, std::span<const EventValue> values) override {
    if (!recording) {
      return;
    }
    // All pairs go into a single unnamed event, where OpentelemetrySpan adds one event for each
    // attribute.
    Attributes fields;
    for (size_t i = 0; i < std::min(keys.size(), values.size()); ++i) {
      std::ranges::move(EventAttributes(keys[i], values[i]), std::back_inserter(fields));
    }
    recording->AddEvent("", std::move(fields));
  }

  void End() override {
    if (recording) {
      recording->End();
    }
  }

  void SetAttributes(std::string_view key, AttributeValue value) override {
    if (recording) {
      recording->SetAttribute(key, std::move(value));
    }
  }

  void SetName(std::string_view name) override {
    if (recording) {
      recording->SetName(name);
    }
  }

  bool IsRecording() const override { return recording && recording->IsOpen(); }
  // The error's type and text are not recorded, just the fact that there was one.
  void RecordError(const Error&) override { SetAttributes("error", true); }
  /// This tracer has no status: any code marks the span as failed.
  void SetStatus(StatusCode, std::string_view) override { SetAttributes("error", true); }

 private:
  const SpanContext context;
  std::optional<Recording> recording;
};

Result<std::unique_ptr<Opentracing>> Opentracing::New(OpentracingConfig config, tasks::Clock& clock) {
  std::unique_ptr<Exporter> exporter;
  // A disabled tracer gets a null exporter, so its addresses are not checked. The exporter is made
  // first because `config` is moved away below.
  if (!config.Disabled) {
    exporter = TRY(NewExporter(config, clock));
  }
  return New(std::move(config), std::move(exporter), clock);
}

Result<std::unique_ptr<Opentracing>> Opentracing::New(OpentracingConfig config, std::unique_ptr<Exporter> exporter,
                                                      tasks::Clock& clock) {
  // The constructor is private, so std::make_unique can't reach it. The heap object also gives the
  // callbacks that capture `this` a fixed address.
  std::unique_ptr<Opentracing> tracer(new Opentracing(std::move(config), clock));
  if (!tracer->config.Disabled) {
    TRY(tracer->StartSampler());
    tracer->StartReporter(std::move(exporter));
  }
  return tracer;
}

Opentracing::Opentracing(OpentracingConfig given, tasks::Clock& clock)
    : config(std::move(given)),
      clock(clock),
      propagator(config.ZipkinPropagation ? NewB3Propagator() : NewJaegerPropagator(JaegerForm::Legacy)) {}

Result<> Opentracing::StartSampler() {
  const std::string type = text::AsciiLower(config.SamplerType);
  // The type is matched without regard to case, and an empty one means remote.
  if (type == "remote" || type.empty()) {
    return StartRemoteSampler();
  }
  if (type == "const") {
    // Any parameter but 0 samples everything, so 0.5 acts like 1.
    sampler = NewConstSampler(config.SamplerParam != 0);
  } else if (type == "probabilistic") {
    TRY(CheckProbability(config.SamplerParam));
    sampler = NewProbabilisticSampler(config.SamplerParam);
  } else if (type == "ratelimiting") {
    sampler = NewRateLimitingSampler(config.SamplerParam, clock);
  } else {
    return errors::Format("unknown sampler type (%s)", config.SamplerType);
  }
  return {};
}

Result<> Opentracing::StartRemoteSampler() {
  TRY(CheckProbability(config.SamplerParam));
  url::URL server =
      TRY_OR(ParseEndpoint(config.SamplingServerURL), errors::Format("invalid sampling server address: %w", error));
  auto remote = std::make_unique<RemoteSampler>(
      RemoteSampler::Options{std::move(server), config.ServiceName, config.SamplerParam, config.MaxOperations}, clock);
  // The reference is taken before the pointer moves into `sampler`; the move leaves the object
  // where it is. `refresher` is declared after `sampler` and so is destroyed before it.
  refresher.Start([this, &remote = *remote](const Context& ctx) -> Result<> {
    while (true) {
      // The first fetch happens at once, without waiting an interval. A failed one is logged and
      // tried again later, except when cancellation has already ended the context.
      if (const Result<> refreshed = remote.Refresh(ctx); !refreshed && !ctx.IsDone()) {
        diagnostics.Info(text::Format("failed to fetch sampling strategy: %v", refreshed.Err()));
      }
      // The loop's only exit: an error from Sleep is returned and ends the task.
      TRY(tasks::Sleep(ctx, clock, config.RefreshInterval));
    }
  });
  sampler = std::move(remote);
  return {};
}

void Opentracing::StartReporter(std::unique_ptr<Exporter> exporter) {
  // Wrapped before the batcher takes the exporter, so spans are logged when a batch is exported,
  // not when they end.
  if (config.LogsSpans) {
    exporter = std::make_unique<LoggingExporter>(std::move(exporter), diagnostics);
  }
  const BatchOptions options{.MaxQueueSize = config.MaxQueueSize, .Delay = config.FlushInterval};
  const auto onError = [this](const Error& error) {
    diagnostics.Error(text::Format("failed to report spans: %v", error));
  };
  batcher.emplace(std::move(exporter), options, onError, clock);
}

ScopedSpan Opentracing::Start(const Context& ctx, std::string_view name, const SpanOptions& /*options*/) {
  if (config.Disabled) {
    return IdleSpan(ctx);
  }
  const SpanContext* parent = SpanContextFrom(ctx);
  SpanContext context = NewSpanContext(parent);
  std::optional<Decision> decision;
  // A parent that carries a decision is followed, and the sampler is asked just for new traces and
  // undecided parents.
  if (parent == nullptr || parent->IsUndecided) {
    decision = sampler->Decide(context.Trace, name);
    context.IsSampled = decision->IsSampled;
  }

  // Collectors tell the two halves of a shared span apart by their kinds.
  const SpanKind kind = SharesSpanOf(parent) ? SpanKind::Server : SpanKind::Internal;
  auto span = std::make_shared<OpentracingSpan>(context, name, kind, *this);
  // These tags mark the span at which the decision was made here; children that inherit it don't
  // carry them.
  if (decision && decision->IsSampled) {
    span->SetAttributes("sampler.type", std::string(decision->Type));
    span->SetAttributes("sampler.param", ParamTag(*decision));
  }
  return {WithTraceID(WithSpanContext(ctx, context), context.Trace.ShortString(), context.IsSampled), std::move(span)};
}

Context Opentracing::Extract(const Context& ctx, const http::Header& header) {
  return config.Disabled ? ctx : WithRemoteSpan(ctx, *propagator, header);
}

void Opentracing::Inject(const Context& /*ctx*/, http::Header& header, Span& span) {
  if (config.Disabled) {
    return;
  }
  // Works for unsampled spans too, so the callee learns the decision. For another kind of span the
  // header stays as it is.
  if (const auto* own = dynamic_cast<const OpentracingSpan*>(&span)) {
    propagator->Inject(own->GetContext(), header);
  } else {
    std::puts("Failed to cast opentracing span");
  }
}

Result<> Opentracing::Run(const Context& ctx) {
  std::ignore = tasks::WaitForEnd(ctx);
  logger.Info("Closing tracing");
  // Cancelled first, so that no new strategy is awaited during the shutdown. A disabled tracer has
  // no batcher and returns success.
  refresher.Cancel();
  return batcher ? batcher->Shutdown(Context::Background().WithTimeout(ShutdownTimeout)) : Result<>();
}

bool Opentracing::SharesSpanOf(const SpanContext* parent) const {
  return config.ZipkinPropagation && !config.DisableSharedZipkinSpans && parent != nullptr && parent->IsRemote;
}

SpanContext Opentracing::NewSpanContext(const SpanContext* parent) const {
  if (parent == nullptr) {
    // A new trace's first span has the lower half of the trace id as its own id. The upper half is
    // 0 unless 128-bit ids are on.
    const uint64_t id = NewID();
    return {.Trace = {config.Uses128BitIDs ? NewID() : 0, id}, .SpanID = id};
  }
  SpanContext context = parent->NewChild();
  // The server's half takes over its caller's ids: below a remote parent with span 7 and parent 3,
  // this span is also 7 with parent 3.
  if (SharesSpanOf(parent)) {
    context.SpanID = parent->SpanID;
    context.ParentID = parent->ParentID;
  }
  return context;
}

}  // namespace lumeris::tracing::tracingimpl
