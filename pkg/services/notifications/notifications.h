#pragma once

#include <functional>
#include <string>

#include "base/context/context.h"
#include "pkg/models/notifications.h"

/// E-mail and webhooks. Everything here is safe to use from any task. While [smtp] is not enabled, whatever would send
/// a mail fails with `models::ErrSmtpNotConfigured`.
namespace lumeris::notifications {

class EmailSender {
 public:
  virtual ~EmailSender() = default;

  /// Renders the mail and queues it; only the log and the metrics learn whether it arrives. While the queue is full it
  /// waits, until the context ends or the server stops.
  virtual Result<> SendEmailCommandHandler(const Context& ctx, const models::SendEmailCommand& command) = 0;

  /// Renders and delivers the mail. Of separate mails to several recipients all are tried; the error is the last one's.
  virtual Result<> SendEmailCommandHandlerSync(const Context& ctx, const models::SendEmailCommandSync& command) = 0;
};

class WebhookSender {
 public:
  virtual ~WebhookSender() = default;

  /// One request of at most 30 seconds, which fails unless its status is 2xx. Errors show no more of the URL than its
  /// scheme and host.
  virtual Result<> SendWebhookSync(const Context& ctx, const models::SendWebhookSync& command) = 0;
};

class Service : public EmailSender, public WebhookSender {};

using GetUserByLoginFunc = std::function<Result<user::User>(const Context&, const std::string& login)>;

/// The codes with which users set a new password. None is stored: a code holds for two hours, or until its user's
/// password, login or address changes.
class PasswordResets {
 public:
  virtual ~PasswordResets() = default;

  /// Queues the mail with a new code, as `SendEmailCommandHandler` does.
  virtual Result<> SendResetPasswordEmail(const Context& ctx, const models::SendResetPasswordEmailCommand& command) = 0;

  /// The user for whom the code holds. Fails with `models::ErrEmailCodeInvalid` or the look-up's error, and with others
  /// for a code whose times can't be read.
  virtual Result<user::User> ValidateResetPasswordCode(const Context& ctx,
                                                       const models::ValidateResetPasswordCodeQuery& query,
                                                       const GetUserByLoginFunc& userByLogin) const = 0;
};

}  // namespace lumeris::notifications
