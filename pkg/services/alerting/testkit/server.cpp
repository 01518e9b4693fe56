/*
 * Runs a real alerting engine inside a test, on top of a wired graph of services. The test
 * supplies the clock and the handler for data requests, and the tracer lets it follow the engine's
 * work by the ends of its spans. Start launches the engine in the background.
 */
#include "pkg/services/alerting/testkit/server.h"

#include "pkg/server/wiring/graph.h"
#include "pkg/services/alerting/alertsimpl/alerts.h"
#include "pkg/services/alerting/conditions/query.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::alerting::testkit {
namespace {

class QuietSpan final : public tracing::Span {
 public:
  QuietSpan(tasks::Queue<bool>& ended, std::mutex& lingering) : ended(ended), lingering(lingering) {}

  void AddEvents(std::span<const std::string_view>, std::span<const tracing::EventValue>) override {}
  // The end is announced before the lock is taken, so a test that holds the mutex learns of it
  // while the engine is still held up here. The lock guards no data; it is released as soon as it
  // is had.
  void End() override {
    ended.Offer(true);
    const std::lock_guard lock(lingering);
  }
  bool IsRecording() const override { return false; }
  void RecordError(const Error&) override {}
  void SetAttributes(std::string_view, tracing::AttributeValue) override {}
  void SetName(std::string_view) override {}
  void SetStatus(tracing::StatusCode, std::string_view) override {}

 private:
  // Both are references to the tracer's members, so the tracer has to outlive its spans.
  tasks::Queue<bool>& ended;
  std::mutex& lingering;
};

}  // namespace

const ConditionFactories Conditions = {{"query", conditions::NewQueryCondition}};

tracing::ScopedSpan EndsOfSpans::Start(const Context& ctx, std::string_view, const tracing::SpanOptions&) {
  return {ctx, std::make_shared<QuietSpan>(ended, Lingering)};
}

// Each end is taken off the queue, so a later call waits for further ones.
void EndsOfSpans::Await(int count) {
  for (int i = 0; i < count; ++i) {
    MUST(ended.Receive({}));
  }
}

// The given clock drives the alert store and the engine, whereas Channels uses the graph's own.
// The engine and the extractor share one channel store.
Server::Server(const wiring::Graph& graph, tasks::Clock& clock, legacydata::RequestHandler& requests)
    : Channels(graph),
      Alerts(ProvideAlertStore(*graph.SQLStore, *graph.Cfg, clock)),
      Extractor({permissions, *graph.DataSources, Channels.Store, Conditions}),
      Engine({.Cfg = *graph.Cfg,
              .Clock = clock,
              .Metrics = metrics,
              .Tracer = attempts,
              .UsageStats = UsageStats,
              .Extractor = Extractor,
              .Conditions = Conditions,
              .DataSources = *graph.DataSources,
              .RequestValidator = *graph.RequestValidator,
              .DataRequests = requests,
              .Dashboards = *graph.Dashboards,
              .Annotations = *graph.Annotations,
              .Alerts = *Alerts,
              .Channels = Channels.Store,
              .Notifiers = Channels.Notifiers,
              .Renderer = Pictures}) {}

void Server::Start() {
  running.Start([this](const Context& ctx) {
    const Result<> outcome = Engine.Run(ctx);
    // Set whether the engine stopped with an error or not. The task uses this object, which must
    // therefore outlive it.
    ended = true;
    return outcome;
  });
}

}  // namespace lumeris::alerting::testkit
