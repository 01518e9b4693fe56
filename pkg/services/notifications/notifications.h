#pragma once

#include <functional>
#include <string>

#include "base/context/context.h"
#include "pkg/models/notifications.h"

/// E-mail and webhooks. Everything here is safe to use from any task. While [smtp] is not enabled, whatever would send
/// a mail fails with `models::ErrSmtpNotConfigured`.
namespace lumeris::notifications {

/// The payload of the failure of a mail that has reached somebody, but not all.
struct PartlySent {
  Error Err;
  /// Another attempt would reach nobody else: the other addresses are malformed, or the mail server refuses them for
  /// good. Those that it has been refusing for the moment for over a minute, as when a mailbox is full, count as such
  /// until it accepts them.
  bool IsFinal = false;

  std::string_view Text() const { return Err.Text(); }
  Error Cause() const { return Err; }
};

class EmailSender {
 public:
  virtual ~EmailSender() = default;

  /// Renders the mail and queues it. It is tried once, for everybody whom the mail server takes; only the log and the
  /// metrics learn whether it arrives. While the queue is full it waits, until the context ends or the server stops.
  virtual Result<> SendEmailCommandHandler(const Context& ctx, const models::SendEmailCommand& command) = 0;

  /// Renders and delivers the mail, to everybody whom the mail server takes. Fails when somebody gets none, and names
  /// all of them; see `PartlySent`.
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
