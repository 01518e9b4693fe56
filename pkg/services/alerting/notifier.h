#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/time/duration.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/alerting/notifiers.h"

// clang-format off
namespace lumeris {
namespace encryption { class Internal; }
namespace metrics { class Catalogue; }
namespace models { struct AlertNotification; }
namespace notifications { class Service; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::alerting {

struct AlertNotificationState;
struct EvalContext;

/// What notifiers work with.
struct NotifierServices {
  const setting::Cfg& Cfg;
  const encryption::Internal& Encryption;
  notifications::Service& Notifications;
  tasks::Clock& Clock;
};

/// What every notifier has of its channel.
struct NotifierBase {
  NotifierBase(const models::AlertNotification& channel, const NotifierServices& services);

  const std::string Name;
  const std::string Type;
  const std::string UID;
  const bool IsDefault;
  const bool UploadImage;  ///< Wants an image of the panel. On unless the settings say otherwise.
  const bool SendReminder;
  const bool DisableResolveMessage;
  const Duration Frequency;  ///< Of the reminders.
  const NotifierServices Services;
  const log::Logger Log;
};

/// A channel that is ready to send. Made anew for each evaluation, and used by one task.
class Notifier : public NotifierBase {
 public:
  using NotifierBase::NotifierBase;
  Notifier(const Notifier&) = delete;
  Notifier& operator=(const Notifier&) = delete;
  virtual ~Notifier() = default;

  /// Whether this evaluation is worth a message after what was sent before.
  virtual bool ShouldNotify(const EvalContext& evaluation, const AlertNotificationState& state) const;

  virtual Result<> Notify(const Context& ctx, const EvalContext& evaluation) = 0;
};

/// Reads the channel's settings. Fails with a `ValidationError` when one is missing.
using NotifierFactory = Result<std::unique_ptr<Notifier>> (*)(const Context& ctx,
                                                              const models::AlertNotification& channel,
                                                              const NotifierServices& services);

struct NotifierKind {
  NotifierPlugin Plugin;
  NotifierFactory Factory;
};

/// The kinds that legacy alerting has. Safe to use from any thread.
class NotifierRegistry final : public Notifiers {
 public:
  NotifierRegistry(std::vector<NotifierKind> kinds, const NotifierServices& services)
      : kinds(std::move(kinds)), services(services) {}

  std::vector<NotifierPlugin> GetNotifiers() const override;

  /// The notifier must not outlive the registry. Fails for a type that there isn't, and like the kind's factory.
  Result<std::unique_ptr<Notifier>> InitNotifier(const Context& ctx, const models::AlertNotification& channel) const;

 private:
  const std::vector<NotifierKind> kinds;
  const NotifierServices services;
};

/// Sends one message, whatever `ShouldNotify` says, and logs and counts it. Also for the message with which a user
/// tries a channel out.
Result<> SendNotification(const Context& ctx, Notifier& notifier, const EvalContext& evaluation,
                          const lumeris::metrics::Catalogue& metrics);

/// A secure setting of a channel, or else the plain one of the same name; empty when there is neither.
std::string GetDecryptedValue(const Context& ctx, const models::AlertNotification& channel, const std::string& key,
                              const NotifierServices& services);

}  // namespace lumeris::alerting
