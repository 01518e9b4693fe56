#pragma once

#include <map>
#include <memory>
#include <string>

#include "alertmanager/dispatch/dispatcher.h"
#include "alertmanager/dispatch/route.h"
#include "alertmanager/inhibit/inhibitor.h"
#include "alertmanager/notify/integration.h"
#include "alertmanager/notify/stage.h"
#include "alertmanager/silence/silencer.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"

namespace lumeris::alertmanager::nflog {
class NotificationLog;
}
namespace lumeris::alertmanager::notify {
struct Metrics;
class SendTurns;
}  // namespace lumeris::alertmanager::notify

namespace lumeris::ngalert::notifier {

/// A configuration in force: the way from the stored alerts of an organisation to its contact points. Nothing is sent
/// before its dispatcher is started. Whoever holds it may query it, also after another one has taken its place.
class Pipeline {
 public:
  /// What lasts while configurations come and go. It outlives all pipelines.
  struct Environment {
    alertmanager::provider::Alerts& Alerts;
    alertmanager::types::Marker& Marker;
    alertmanager::silence::Silences& Silences;
    alertmanager::nflog::NotificationLog& NotificationLog;
    const alertmanager::cluster::ClusterPeer& Peer;
    Duration PeerTimeout{};  ///< For how long each instance lets those before it go first.
    alertmanager::dispatch::GroupTurns& Turns;
    alertmanager::notify::SendTurns& SendTurns;
    alertmanager::notify::Metrics& StageMetrics;
    alertmanager::dispatch::DispatcherMetrics& DispatcherMetrics;
    const logging::Logger& Logger;
    tasks::Clock& Clock;
  };

  using Receivers = std::map<std::string, alertmanager::notify::Receiver>;

  /// `config` has been checked, and `receivers` are its own.
  Pipeline(const Environment& environment, definitions::PostableUserConfig config,
           std::shared_ptr<const channels::Environment> contactPoints, Receivers receivers);

  const definitions::PostableUserConfig Config;
  const std::shared_ptr<const channels::Environment> ContactPoints;
  const alertmanager::dispatch::Route Routes;
  const Receivers ReceiversByName;
  alertmanager::silence::Silencer Silencer;
  alertmanager::inhibit::Inhibitor Inhibitor;

 private:
  alertmanager::notify::StagePtr MakeStages(const Environment& environment);

  const alertmanager::notify::StagePtr stages;

 public:
  alertmanager::dispatch::Dispatcher Dispatcher;
};

}  // namespace lumeris::ngalert::notifier
