#include "pkg/services/ngalert/notifier/notifierimpl/pipeline.h"

#include <algorithm>
#include <set>

#include "alertmanager/cluster/cluster_peer.h"
#include "alertmanager/notify/sending_stages.h"
#include "pkg/services/ngalert/notifier/notifierimpl/services.h"

namespace lumeris::ngalert::notifier {
namespace {

using namespace alertmanager::notify;

constexpr Duration MinFlushTimeout = 10s;

/// Marks those to which some route leads.
Pipeline::Receivers WithActivity(Pipeline::Receivers receivers, const alertmanager::dispatch::Route& routes) {
  routes.Walk([&](const alertmanager::dispatch::Route& route) {
    if (const auto used = receivers.find(route.Options().Receiver); used != receivers.end()) {
      used->second.Active = true;
    }
  });
  return receivers;
}

/// Notifies all contact points of a receiver side by side.
StagePtr NewReceiverStage(const Receiver& receiver, const Pipeline::Environment& environment) {
  std::vector<StagePtr> ways;
  for (const std::unique_ptr<Integration>& integration : receiver.Integrations) {
    const alertmanager::nflogpb::Receiver key{
        .GroupName = receiver.Name, .Integration = integration->Name, .Idx = uint32_t(integration->Index)};
    ways.push_back(NewMultiStage(
        {NewDedupStage(*integration, environment.NotificationLog, key, environment.Clock),
         NewRetryStage(*integration, receiver.Name, environment.StageMetrics, environment.SendTurns, environment.Clock),
         NewSetNotifiesStage(environment.NotificationLog, key)}));
  }
  return NewFanoutStage(std::move(ways));
}

/// Rules are evaluated at the same moments everywhere, every ten seconds, and groups begin then. After the restart of
/// an instance its groups may be ahead of the others' by just the time for which it lets the others go first. So this
/// is added to that time, or two instances would send everything at the same moment, neither knowing of the other.
constexpr Duration OddTime = 1200ms;

std::function<Duration()> TurnOf(const Pipeline::Environment& environment) {
  return [&peer = environment.Peer, timeout = environment.PeerTimeout] {
    return timeout > 0s ? peer.Position() * (timeout + OddTime) : 0s;
  };
}

/// A flush that has to wait for the cluster to settle gets the time for that, too. If it ended between a notification
/// that an alert is resolved and the log of it, nobody would be notified when the alert fires again.
std::function<Duration(Duration)> FlushTimeout(const Pipeline::Environment& environment) {
  return [&peer = environment.Peer, turn = TurnOf(environment)](Duration groupInterval) {
    return (peer.Ready() ? 0s : SettleTimeout) + std::max(groupInterval, MinFlushTimeout) + turn();
  };
}

}  // namespace

Pipeline::Pipeline(const Environment& environment, definitions::PostableUserConfig config,
                   std::shared_ptr<const channels::Environment> contactPoints, Receivers receivers)
    : Config(std::move(config)),
      ContactPoints(std::move(contactPoints)),
      Routes(definitions::AsAMRoute(*Config.AlertmanagerConfig.Route)),
      ReceiversByName(WithActivity(std::move(receivers), Routes)),
      Silencer(environment.Silences, environment.Marker, environment.Logger, environment.Clock),
      Inhibitor(environment.Alerts, Config.AlertmanagerConfig.InhibitRules, environment.Marker, environment.Clock),
      stages(MakeStages(environment)),
      Dispatcher({.Alerts = environment.Alerts,
                  .Routes = Routes,
                  .Pipeline = *stages,
                  .Timeout = FlushTimeout(environment),
                  .Limits = {},
                  .Turns = environment.Turns,
                  .Metrics = environment.DispatcherMetrics,
                  .Logger = environment.Logger,
                  .Clock = environment.Clock}) {}

StagePtr Pipeline::MakeStages(const Environment& environment) {
  std::map<std::string, std::vector<alertmanager::timeinterval::TimeInterval>> muteTimes;
  for (const alertmanager::config::MuteTimeInterval& interval : Config.AlertmanagerConfig.MuteTimeIntervals) {
    muteTimes[interval.Name] = interval.TimeIntervals;
  }
  const StagePtr settled = NewGossipSettleStage(environment.Peer);
  const StagePtr notSilenced = NewMuteStage(Silencer);
  const StagePtr notMuted = NewTimeMuteStage(std::move(muteTimes));
  const StagePtr notInhibited = NewMuteStage(Inhibitor);
  const StagePtr othersFirst = NewWaitStage(TurnOf(environment), environment.Clock);
  std::map<std::string, StagePtr> ways;
  for (const auto& [name, receiver] : ReceiversByName) {
    ways[name] = NewMultiStage(
        {settled, notSilenced, notMuted, notInhibited, othersFirst, NewReceiverStage(receiver, environment)});
  }
  return NewRoutingStage(std::move(ways));
}

}  // namespace lumeris::ngalert::notifier
