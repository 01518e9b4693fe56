/*
 * Passes on the changes of one state, by a way that depends on the size of the encoded message.
 * Broadcast gives small messages to the gossip callback and puts large ones into a bounded queue,
 * which wakes `sending`. That runs SendOversized, which takes out one message at a time and sends
 * it to all peers at once through SendTo.
 */
#include "alertmanager/cluster/channel.h"

#include "alertmanager/cluster/clusterpb/cluster.h"
#include "base/logging/logger.h"
#include "base/tasks/group.h"

namespace lumeris::alertmanager::cluster {
namespace {

// Counts messages, not bytes. The one being sent has already left the queue and doesn't count.
constexpr size_t MaxWaiting = 200;

prom::Options Named(const std::string& key, std::string name, std::string help) {
  return {.Name = std::move(name), .Help = std::move(help), .ConstLabels = {{"key", key}}};
}

}  // namespace

// `name` has been moved into `key` by the time the metrics are made, so they must use `key`.
// `sending` is declared last and thus destroyed first, before the queue and the metrics that its
// work uses.
Channel::Channel(std::string name, Callbacks callbacks, const logging::Logger& logger, const Context& stop,
                 tasks::Clock& clock, prom::Registry& registry)
    : key(std::move(name)),
      callbacks(std::move(callbacks)),
      logger(logger),
      stop(stop),
      clock(clock),
      metrics(registry),
      duration(metrics.Add<prom::Histogram>(Named(key, "alertmanager_oversize_gossip_message_duration_seconds",
                                                  "Duration of oversized gossip message requests."))),
      failed(metrics.Add<prom::Counter>(Named(key, "alertmanager_oversized_gossip_message_failure_total",
                                              "Number of oversized gossip message sends that failed."))),
      dropped(metrics.Add<prom::Counter>(
          Named(key, "alertmanager_oversized_gossip_message_dropped_total",
                "Number of oversized gossip messages that were dropped due to a full message queue."))),
      sent(metrics.Add<prom::Counter>(
          Named(key, "alertmanager_oversized_gossip_message_sent_total", "Number of oversized gossip message sent."))),
      oversized(MaxWaiting),
      sending(clock, [this](const Context& ctx) { SendOversized(ctx); }) {
  sending.WakeOn(oversized);
}

void Channel::Broadcast(std::string change) {
  std::string message = MUST(protobuf::Marshal(clusterpb::Part{.Key = key, .Data = std::move(change), .Unknown = {}}));
  // The limit applies to the encoded message, with the key and the field headers, not to the
  // change alone. Exactly 700 bytes still go by gossip.
  if (message.size() <= MaxGossipPacketSize) {
    callbacks.Send(std::move(message));
  } else if (!oversized.Offer(std::move(message))) {
    logger.Debug("oversized gossip channel full");
    dropped.Inc();
  }
}

void Channel::SendOversized(const Context& ctx) {
  // Checked between messages: once either context has ended, what is still queued stays unsent.
  while (!stop.IsDone() && !ctx.IsDone()) {
    const std::optional<std::string> message = oversized.Poll();
    if (!message) {
      return;
    }
    tasks::Group sends(ctx, tasks::Group::OnFailure::KeepGoing);
    for (const gossip::Node& peer : callbacks.Peers()) {
      // `peer` is copied because the loop variable is gone before the task needs it. `message` can
      // be a reference, since Wait comes before the end of its scope.
      sends.Start([this, &message, peer](const Context& limited) -> Result<> {
        SendTo(limited, peer, *message);
        return {};
      });
    }
    sends.Wait().Ignore();  // Each has logged its own failure.
  }
}

void Channel::SendTo(const Context& ctx, const gossip::Node& peer, const std::string& message) {
  // Counts attempts, so failed sends are included. The duration is observed only for those that
  // succeed.
  sent.Inc();
  const Instant start = clock.Monotonic();
  if (const Result<> outcome = callbacks.SendOversize(ctx, peer, message); !outcome) {
    logger.Debug("failed to send reliable", "key", key, "node", peer.Name, "err", outcome.Err());
    failed.Inc();
    return;
  }
  duration.Observe(std::chrono::duration<double>(clock.Since(start)).count());
}

}  // namespace lumeris::alertmanager::cluster
