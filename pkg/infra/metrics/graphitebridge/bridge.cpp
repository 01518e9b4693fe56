/*
 * Sends gathered metrics to Graphite as lines of text over TCP. `NewBridge` fills in the defaults,
 * `Run` calls `Push` at each tick, and `Push` dials once and gives the samples to `Send` one by
 * one. `lastValue` carries what was sent of each counter from one push to the next.
 */
#include "pkg/infra/metrics/graphitebridge/bridge.h"

#include <cmath>

#include "base/net/dial.h"
#include "base/tasks/ticker.h"
#include "base/time/time.h"
#include "pkg/infra/metrics/graphitebridge/path.h"

namespace lumeris::graphitebridge {
namespace {

Duration OrDefault(Duration span) {
  return span > Duration::zero() ? span : std::chrono::seconds(15);
}

bool IsCounter(const prom::Sample& sample, prom::Type type) {
  return type == prom::Type::Counter || (type == prom::Type::Summary && sample.Name.ends_with("_count"));
}

}  // namespace

Result<Bridge> NewBridge(Config config, tasks::Clock& clock) {
  if (config.URL.empty()) {
    return errors::New("missing URL");
  }
  config.Prefix = SanitizePrefix(config.Prefix);
  config.Interval = OrDefault(config.Interval);
  config.Timeout = OrDefault(config.Timeout);
  if (config.Gatherer == nullptr) {
    config.Gatherer = &prom::Registry::Default();
  }
  return Bridge(std::move(config), clock);
}

void Bridge::Run(const Context& ctx) {
  tasks::Ticker ticker(clock, config.Interval);
  while (ticker.Wait(ctx)) {
    const Result<> pushed = Push(ctx);
    // A push cut short by the end of the context is no failure worth a message.
    if (!pushed && !ctx.IsDone()) {
      Log("error pushing to Graphite:", pushed.Err());
    }
  }
}

Result<> Bridge::Push(const Context& ctx) {
  const std::vector<prom::Family> families = config.Gatherer->Gather();
  if (families.empty()) {
    if (config.ErrorHandling == HandlerErrorHandling::AbortOnError) {
      return {};
    }
    Log("continue on error:", nullptr);
  }

  const auto conn = TRY(net::Dial(ctx, net::Network::TCP, config.URL, {.Timeout = config.Timeout}));
  // Read once, so that all lines of a push bear the same time.
  const int64_t unixSeconds = clock.Now().Unix();
  for (const prom::Family& family : families) {
    for (const prom::Sample& sample : prom::Samples(family)) {
      // A NaN would also spoil `lastValue`: each later difference from it would be NaN.
      if (!std::isnan(sample.Value)) {
        TRY(Send(ctx, *conn, sample, family.Type, unixSeconds));
      }
    }
  }
  return {};
}

Result<> Bridge::Send(const Context& ctx, net::Conn& conn, const prom::Sample& sample, prom::Type type,
                      int64_t unixSeconds) {
  const auto write = [&](double value) {
    // Set anew for each line, so a long push may exceed the timeout as long as its lines keep
    // moving.
    conn.SetWriteDeadline(tasks::DeadlineAfter(config.Timeout));
    return conn.Write(ctx, text::Format("%s%s %g %d\n", config.Prefix, PathOf(sample, type), value, unixSeconds));
  };
  if (!config.CountersAsDelta || !IsCounter(sample, type)) {
    return write(sample.Value);
  }

  // Growth that could not be sent is left for the next push.
  double& lastSent = lastValue[{sample.Name, sample.Labels}];
  TRY(write(sample.Value - lastSent));
  // Must follow the write: after a failure the old value stands, and the next difference includes
  // what was not sent.
  lastSent = sample.Value;
  return {};
}

void Bridge::Log(std::string_view message, const text::Arg& error) const {
  if (config.Logger) {
    config.Logger(std::initializer_list<text::Arg>{text::Arg(message), error});
  }
}

}  // namespace lumeris::graphitebridge
