#pragma once

#include <atomic>
#include <mutex>

#include "base/tasks/queue.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/infra/usagestats/testkit/recorder.h"
#include "pkg/services/alerting/alert_store.h"
#include "pkg/services/alerting/engineimpl/engine.h"
#include "pkg/services/alerting/engineimpl/extractor.h"
#include "pkg/services/alerting/testkit/channels.h"
#include "pkg/services/datasources/permissions/permissions.h"
#include "pkg/services/rendering/renderer.h"

namespace lumeris::alerting::testkit {

/// Lets a test wait for the ends of spans, and keeps nothing of what they say.
class EndsOfSpans final : public tracing::Tracer {
 public:
  using Tracer::Start;
  tracing::ScopedSpan Start(const Context& ctx, std::string_view name, const tracing::SpanOptions& options) override;
  Context Extract(const Context& ctx, const http::Header&) override { return ctx; }
  void Inject(const Context&, http::Header&, tracing::Span&) override {}
  Result<> Run(const Context&) override { return {}; }

  void Await(int count);

  std::mutex Lingering;  ///< While it is locked, whoever has ended a span gets no further.

 private:
  tasks::Queue<bool> ended{10'000};
};

/// Has the same picture of every panel.
struct OnePicture final : rendering::Renderer {
  Result<rendering::RenderResult> Render(const Context&, const rendering::Opts& options) override {
    Path = options.Path;
    return rendering::RenderResult{"panel.png"};
  }

  std::string Path;  ///< The page that was last asked for.
};

/// One of the servers of an installation, as far as it evaluates alerts.
class Server {
 public:
  Server(const wiring::Graph& graph, tasks::Clock& clock, legacydata::RequestHandler& requests);

  /// Runs the engine until `Stop` or the end of this.
  void Start();
  void Stop() { running.Cancel(); }
  bool HasEnded() const { return ended; }

  /// Waits until so many more attempts to evaluate an alert have ended.
  void AwaitAttempts(int count) { attempts.Await(count); }

  /// For as long as this is held, attempts stop where their spans end, before the last steps of their tasks.
  std::unique_lock<std::mutex> HoldAttempts() { return std::unique_lock(attempts.Lingering); }

 private:
  prom::Registry registry;
  lumeris::metrics::Catalogue metrics{registry};
  datasources::permissions::OSSDatasourcePermissionsService permissions;
  EndsOfSpans attempts;

 public:
  testkit::Channels Channels;
  const std::unique_ptr<AlertStore> Alerts;
  usagestats::testkit::Recorder UsageStats;
  OnePicture Pictures;
  DashAlertExtractorService Extractor;
  alerting::Engine Engine;

 private:
  std::atomic<bool> ended = false;
  tasks::Group running;
};

/// The kinds of conditions that the server has.
extern const ConditionFactories Conditions;

}  // namespace lumeris::alerting::testkit
