/*
 * Connects the gossip layer with the shared states and the table of peers. An incoming broadcast
 * holds one part, which is merged into the state found by its key, while a full exchange carries
 * the parts of many states in either direction. Outgoing changes wait in `broadcasts` until the
 * gossip layer takes them, and a timer cuts that queue when it has grown too long. News of members
 * goes straight on to `peers`, and traffic is counted by message type on the way.
 */
#include "alertmanager/cluster/delegate.h"

#include "alertmanager/cluster/clusterpb/cluster.h"
#include "alertmanager/cluster/peer_table.h"
#include "alertmanager/cluster/states.h"
#include "base/logging/logger.h"

namespace lumeris::alertmanager::cluster {
namespace {

constexpr size_t MaxQueueSize = 4096;
constexpr Duration QueueCheckInterval = 15min;

// The values of the label "msg_type".
constexpr std::string_view FullState = "full_state";
constexpr std::string_view Update = "update";

// Touches both series at once so that they are exported as 0 before the first message. Otherwise a
// rate over them would miss the first increase.
prom::CounterVec& AddByType(Metrics& metrics, std::string name, std::string help) {
  prom::CounterVec& counters =
      metrics.AddVec<prom::Counter>({.Name = std::move(name), .Help = std::move(help)}, {"msg_type"});
  counters.With({FullState});
  counters.With({Update});
  return counters;
}

}  // namespace

Delegate::Delegate(const logging::Logger& logger, tasks::Clock& clock, prom::Registry& registry, States& states,
                   PeerTable& peers, std::function<size_t()> clusterSize, int retransmitMultiplier, const Context& stop)
    : logger(logger),
      states(states),
      peers(peers),
      broadcasts(std::move(clusterSize), retransmitMultiplier),
      metrics(registry),
      messagesReceived(AddByType(metrics, "alertmanager_cluster_messages_received_total",
                                 "Total number of cluster messages received.")),
      messagesReceivedSize(AddByType(metrics, "alertmanager_cluster_messages_received_size_total",
                                     "Total size of cluster messages received.")),
      messagesSent(
          AddByType(metrics, "alertmanager_cluster_messages_sent_total", "Total number of cluster messages sent.")),
      messagesSentSize(
          AddByType(metrics, "alertmanager_cluster_messages_sent_size_total", "Total size of cluster messages sent.")),
      messagesPruned(metrics.Add<prom::Counter>(
          {.Name = "alertmanager_cluster_messages_pruned_total", .Help = "Total number of cluster messages pruned."})),
      nodeAlive(metrics.AddVec<prom::Counter>(
          {.Name = "alertmanager_cluster_alive_messages_total", .Help = "Total number of received alive messages."},
          {"peer"})),
      nodePingDuration(metrics.AddVec<prom::Histogram>({.Name = "alertmanager_cluster_pings_seconds",
                                                        .Help = "Histogram of latencies for ping messages.",
                                                        .Buckets = {0.005, 0.01, 0.025, 0.05, 0.1, 0.25, 0.5}},
                                                       {"peer"})),
      pruning(clock, [this](const Context&) { HandleQueueDepth(); }, stop) {
  // The callback reads `broadcasts`, which is declared before `metrics` and so is destroyed only
  // after the gauge has been unregistered.
  metrics.AddCallbackGauge(
      {.Name = "alertmanager_cluster_messages_queued", .Help = "Number of cluster messages which are queued."},
      [this] { return double(broadcasts.Size()); });
  // Arms the first check; HandleQueueDepth arms each later one.
  pruning.WakeAfter(QueueCheckInterval);
}

std::string Delegate::NodeMeta(size_t /*limit*/) {
  return "";
}

// Counts messages when they are taken from the queue, not when they are queued, and by their own
// size without `overhead`.
std::vector<std::string> Delegate::GetBroadcasts(size_t overhead, size_t limit) {
  std::vector<std::string> messages = broadcasts.Take(overhead, limit);
  for (const std::string& message : messages) {
    messagesSent.With({Update}).Inc();
    messagesSentSize.With({Update}).Add(double(message.size()));
  }
  return messages;
}

Result<> Delegate::NotifyAlive(const gossip::Node& node) {
  nodeAlive.With({node.Name}).Inc();
  return {};
}

// Counts before decoding, so messages that can't be read or whose key is unknown are included.
void Delegate::NotifyMsg(std::string_view message) {
  messagesReceived.With({Update}).Inc();
  messagesReceivedSize.With({Update}).Add(double(message.size()));
  const auto part = protobuf::Unmarshal<clusterpb::Part>(message);
  if (!part) {
    logger.Warn("decode broadcast", "err", part.Err());
    return;
  }
  // The shared pointer keeps the entry alive during the merge, even if its channel removes it from
  // `states` meanwhile.
  const std::shared_ptr<SharedState> state = states.Find(part->Key);
  // Dropped without a log line, whereas MergeRemoteState warns of an unknown key.
  if (state == nullptr) {
    return;
  }
  if (const Result<> merged = state->Merge(part->Data); !merged) {
    logger.Warn("merge broadcast", "err", merged.Err(), "key", part->Key);
  }
}

// All or nothing: if one state fails to encode, the result is empty and isn't counted as sent.
std::string Delegate::LocalState(bool /*isJoin*/) {
  clusterpb::FullState all;
  for (const std::shared_ptr<SharedState>& state : states.All()) {
    Result<std::optional<std::string>> data = state->MarshalBinary();
    if (!data) {
      logger.Warn("encode local state", "err", data.Err(), "key", state->Key);
      return "";
    }
    // A state may succeed without giving data; its key is then left out. If no part remains, the
    // encoding is empty as well, but it does count as sent.
    if (*data) {
      all.Parts.push_back({.Key = state->Key, .Data = std::move(**data), .Unknown = {}});
    }
  }
  std::string encoded = MUST(protobuf::Marshal(all));
  messagesSent.With({FullState}).Inc();
  messagesSentSize.With({FullState}).Add(double(encoded.size()));
  return encoded;
}

// Merges the parts in their order and undoes nothing. An unknown key skips just its own part, but
// a failed merge ends the loop: earlier parts stay merged and later ones are not looked at.
void Delegate::MergeRemoteState(std::string_view bytes, bool /*isJoin*/) {
  messagesReceived.With({FullState}).Inc();
  messagesReceivedSize.With({FullState}).Add(double(bytes.size()));
  const auto all = protobuf::Unmarshal<clusterpb::FullState>(bytes);
  if (!all) {
    logger.Warn("merge remote state", "err", all.Err());
    return;
  }
  for (const clusterpb::Part& part : all->Parts) {
    const std::shared_ptr<SharedState> state = states.Find(part.Key);
    if (state == nullptr) {
      logger.Warn("unknown state key", "len", bytes.size(), "key", part.Key);
      continue;
    }
    if (const Result<> merged = state->Merge(part.Data); !merged) {
      logger.Warn("merge remote state", "err", merged.Err(), "key", part.Key);
      return;
    }
  }
}

void Delegate::NotifyJoin(const gossip::Node& node) {
  logger.Debug("NotifyJoin", "node", node.Name, "addr", node.Address());
  peers.PeerJoin(node);
}

void Delegate::NotifyLeave(const gossip::Node& node) {
  logger.Debug("NotifyLeave", "node", node.Name, "addr", node.Address());
  peers.PeerLeave(node);
}

void Delegate::NotifyUpdate(const gossip::Node& node) {
  logger.Debug("NotifyUpdate", "node", node.Name, "addr", node.Address());
  peers.PeerUpdate(node);
}

std::string Delegate::AckPayload() {
  return "";
}

void Delegate::NotifyPingComplete(const gossip::Node& node, Duration latency, std::string_view /*payload*/) {
  // Converted to seconds, the unit of the buckets: 25ms is observed as 0.025.
  nodePingDuration.With({node.Name}).Observe(std::chrono::duration<double>(latency).count());
}

void Delegate::HandleQueueDepth() {
  const size_t size = broadcasts.Size();
  // With 4097 messages queued, one is pruned and the counter grows by 1; a queue of exactly 4096
  // is left as it is.
  if (size > MaxQueueSize) {
    logger.Warn("dropping messages because too many are queued", "current", size, "limit", MaxQueueSize);
    broadcasts.Prune(MaxQueueSize);
    messagesPruned.Add(double(size - MaxQueueSize));
  }
  // Needed on both paths, since a wake-up is armed for one run only; without it the checks would
  // stop.
  pruning.WakeAfter(QueueCheckInterval);
}

}  // namespace lumeris::alertmanager::cluster
