#pragma once

#include <memory>
#include <vector>

#include "pkg/services/alerting/channelsimpl/store.h"
#include "pkg/services/alerting/eval_context.h"
#include "pkg/services/alerting/notifications.h"
#include "pkg/services/alerting/notifier.h"

namespace lumeris::wiring {
class Graph;
}

namespace lumeris::alerting::testkit {

struct SentMessage {
  EvalContext Evaluation;
  std::string Password;
};

/// The notification channels of a console, all of the kind "recorder", which sends nothing: it needs the setting "url"
/// and has the secure one "password". With "wrong" for that, sending fails, and with "busy" for a part of the
/// recipients; with "pair", it takes until another message is being sent, and with "late" all the time that there is.
class Channels {
 public:
  explicit Channels(const wiring::Graph& graph);

  ChannelStore Store;
  const NotifierRegistry Notifiers;
  const std::unique_ptr<AlertNotificationService> Service;

  /// What all recorders were to send since this was last called.
  static std::vector<SentMessage> Sent();
};

}  // namespace lumeris::alerting::testkit
