/*
 * Provides notification channels for tests whose notifier records messages instead of sending
 * them. The recorders append to one list shared by the whole process, and Sent empties it. The
 * channel's decrypted password selects how a recorder behaves after recording.
 */
#include "pkg/services/alerting/testkit/channels.h"

#include <mutex>

#include "base/tasks/wait.h"
#include "pkg/server/wiring/graph.h"
#include "pkg/services/alerting/channelsimpl/service.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::alerting::testkit {
namespace {

// Guards the list and goes with the condition variable, on which recorders wait for each other.
std::mutex mutex;
std::condition_variable sending;
std::vector<SentMessage> sent;  // Guarded by `mutex`.

class Recorder final : public Notifier {
 public:
  Recorder(const models::AlertNotification& channel, const NotifierServices& services, std::string password)
      : Notifier(channel, services), password(std::move(password)) {}

  Result<> Notify(const Context& ctx, const EvalContext& evaluation) override {
    std::unique_lock lock(mutex);
    // The message is recorded before any waiting or failing, so Sent also shows those whose
    // sending fails. Waking the others lets a waiting "pair" count again.
    sent.push_back({evaluation, password});
    sending.notify_all();
    if (password == "pair") {
      // The first of two messages waits here and the second, which makes the size 2, releases it.
      // Messages left over from before count too, so the list should be emptied first.
      return tasks::WaitUntil(ctx, lock, sending, [] { return sent.size() > 1; });
    }
    if (password == "late") {
      // The condition never holds, so only the context can end the wait. That outcome is ignored
      // and the method goes on to report success.
      tasks::WaitUntil(ctx, lock, sending, [] { return false; }).Ignore();
    }
    if (password == "busy") {
      return errors::Of(notifications::PartlySent{errors::New("the mailbox is full")});
    }
    return password == "wrong" ? Result<>(errors::New("refused")) : Result<>();
  }

 private:
  const std::string password;
};

Result<std::unique_ptr<Notifier>> NewRecorder(const Context& ctx, const models::AlertNotification& channel,
                                              const NotifierServices& services) {
  if (channel.Settings.Get("url").MustString().empty()) {
    return errors::Of(ValidationError{.Reason = "Could not find url property in settings"});
  }
  return std::make_unique<Recorder>(channel, services, GetDecryptedValue(ctx, channel, "password", services));
}

}  // namespace

// The service is given the store and the registry, which therefore have to be declared before it
// in the class.
Channels::Channels(const wiring::Graph& graph)
    : Store(*graph.SQLStore, *graph.Clock),
      Notifiers({{.Plugin = {.Type = "recorder"}, .Factory = NewRecorder}}, {.Cfg = *graph.Cfg,
                                                                             .Encryption = *graph.Encryption,
                                                                             .Notifications = *graph.Notifications,
                                                                             .Clock = *graph.Clock}),
      Service(ProvideAlertNotificationService({.Cfg = *graph.Cfg,
                                               .Clock = *graph.Clock,
                                               .Store = Store,
                                               .Encryption = *graph.Encryption,
                                               .Notifiers = Notifiers,
                                               .Metrics = *graph.Metrics})) {}

std::vector<SentMessage> Channels::Sent() {
  // Taking the list and leaving an empty one happen under one lock, so no message is lost or
  // returned twice.
  const std::lock_guard lock(mutex);
  return std::exchange(sent, {});
}

}  // namespace lumeris::alerting::testkit
