#pragma once

#include <memory>

#include "base/http/client.h"
#include "base/tasks/queue.h"
#include "pkg/infra/log/log.h"
#include "pkg/registry/registry.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/services/notifications/notificationsimpl/mailer.h"
#include "pkg/services/notifications/notificationsimpl/templates.h"

namespace lumeris::bus {
class Bus;
}
namespace lumeris::events {
struct SignUpCompleted;
struct SignUpStarted;
}  // namespace lumeris::events
namespace lumeris::tasks {
class Clock;
}
namespace lumeris::tempuser {
class Service;
}

namespace lumeris::notifications {

class NotificationService final : public Service, public PasswordResets, public registry::BackgroundService {
 public:
  /// Listens on the bus for sign-ups, to send their mails.
  NotificationService(bus::Bus& bus, const setting::Cfg& cfg, MailTemplates templates, Mailer& mailer,
                      tempuser::Service& store, const tasks::Clock& clock);

  /// Delivers the queued mails, one at a time. Those that are left when it ends are lost, and later ones refused.
  Result<> Run(const Context& ctx) override;

  Result<> SendEmailCommandHandler(const Context& ctx, const models::SendEmailCommand& command) override;
  Result<> SendEmailCommandHandlerSync(const Context& ctx, const models::SendEmailCommandSync& command) override;
  Result<> SendWebhookSync(const Context& ctx, const models::SendWebhookSync& command) override;

  Result<> SendResetPasswordEmail(const Context& ctx, const models::SendResetPasswordEmailCommand& command) override;
  Result<user::User> ValidateResetPasswordCode(const Context& ctx, const models::ValidateResetPasswordCodeQuery& query,
                                               const GetUserByLoginFunc& userByLogin) const override;

  /// Delivers it now: as one mail, or as one for each recipient.
  Delivery Send(const Context& ctx, const Message& message);

  Mailer& GetMailer() const { return mailer; }

 private:
  static constexpr size_t QueueCapacity = 10;

  Result<> SendNextQueued(const Context& ctx);
  Result<> SignUpStartedHandler(const Context& ctx, const events::SignUpStarted& event);
  Result<> SignUpCompletedHandler(const Context& ctx, const events::SignUpCompleted& event);

  const setting::Cfg& cfg;
  const MailTemplates templates;
  Mailer& mailer;
  tempuser::Service& store;
  const tasks::Clock& clock;
  const http::Client webhookClient;
  const log::Logger logger = log::New("notifications");

  tasks::Queue<Message> mailQueue{QueueCapacity};
  /// Why `Run` has ended. Written before the queue is closed, and read only by those who have found it closed.
  Result<> runOutcome;
};

/// Reads the templates and checks the sender's address, also while [smtp] is not enabled. Gives `cfg` the default of
/// `EmailCodeValidMinutes`.
Result<std::unique_ptr<NotificationService>> ProvideService(bus::Bus& bus, setting::Cfg& cfg, Mailer& mailer,
                                                            tempuser::Service& store, const tasks::Clock& clock);

}  // namespace lumeris::notifications
