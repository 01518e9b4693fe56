/*
 * Renders mails and delivers them, either at once or through a queue, and issues and checks the
 * codes for new passwords. The sign-up handlers and the reset mail go through
 * SendEmailCommandHandler into `mailQueue`, which Run empties one message at a time; the
 * synchronous call skips the queue. Both ways end in Send and the mailer. When Run ends it closes
 * the queue, and later senders get its outcome.
 */
#include "pkg/services/notifications/notificationsimpl/service.h"

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/url/escape.h"
#include "pkg/bus/bus.h"
#include "pkg/events/events.h"
#include "pkg/models/errors.h"
#include "pkg/services/notifications/notificationsimpl/codes.h"
#include "pkg/services/notifications/notificationsimpl/webhook.h"
#include "pkg/services/temp_user/temp_user.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/email.h"

namespace lumeris::notifications {

NotificationService::NotificationService(bus::Bus& bus, const setting::Cfg& cfg, MailTemplates templates,
                                         Mailer& mailer, tempuser::Service& store, const tasks::Clock& clock)
    : cfg(cfg),
      templates(std::move(templates)),
      mailer(mailer),
      store(store),
      clock(clock),
      webhookClient(NewWebhookClient()) {
  // The bus keeps `this` from here on, so the service must stay at its address for as long as
  // events may arrive.
  bus.AddEventListener<events::SignUpStarted>(std::bind_front(&NotificationService::SignUpStartedHandler, this));
  bus.AddEventListener<events::SignUpCompleted>(std::bind_front(&NotificationService::SignUpCompletedHandler, this));
}

Result<> NotificationService::Run(const Context& ctx) {
  // A mail that can't be delivered is only logged and doesn't end the loop; an ended context or a
  // failed receive does.
  while (SendNextQueued(ctx)) {
  }
  // The outcome must be set before the queue is closed, because SendEmailCommandHandler reads it
  // as soon as it finds the queue closed.
  runOutcome = ctx.Check();
  mailQueue.Close();
  return runOutcome;
}

Result<> NotificationService::SendNextQueued(const Context& ctx) {
  TRY(ctx.Check());  // A queue that holds something hands it out under an ended context too.
  const Message message = TRY(mailQueue.Receive(ctx));
  const Delivery delivery = Send(ctx, message);
  const std::string recipients = text::Join(message.To, "; ");
  if (delivery.Failure) {
    const std::string info = message.Info.empty() ? "" : ", info: " + message.Info;
    logger.Error(text::Format("Async sent email %d succeed, not send emails: %s%s err: %s", delivery.Sent, recipients,
                              info, delivery.Failure->Text()));
  } else {
    logger.Debug(text::Format("Async sent email %d succeed, sent emails: %s", delivery.Sent, recipients));
  }
  return {};
}

// Unless SingleEmail is set, each recipient gets a mail of their own: three addresses become three
// messages, none of which names the other two, and Sent can reach 3.
Delivery NotificationService::Send(const Context& ctx, const Message& message) {
  if (message.SingleEmail) {
    return mailer.Send(ctx, {&message, 1});
  }
  std::vector<Message> copies;
  for (const std::string& recipient : message.To) {
    copies.emplace_back(message).To = {recipient};
  }
  return mailer.Send(ctx, copies);
}

Result<> NotificationService::SendEmailCommandHandler(const Context& ctx, const models::SendEmailCommand& command) {
  // Rendering comes first, so an error in a template reaches the caller and nothing is queued.
  const Result<> queued = mailQueue.Send(ctx, TRY(templates.BuildEmailMessage(cfg, command)));
  // Callers learn why the service stopped, such as a cancelled context, rather than that a queue
  // is closed.
  return queued.Is(tasks::ErrQueueClosed) ? runOutcome : queued;
}

Result<> NotificationService::SendEmailCommandHandlerSync(const Context& ctx,
                                                          const models::SendEmailCommandSync& command) {
  const Delivery delivery = Send(ctx, TRY(templates.BuildEmailMessage(cfg, command)));
  // A delivery to only some of the recipients is a failure too, even when Sent is above zero.
  if (delivery.Failure) {
    return *delivery.Failure;
  }
  return {};
}

Result<> NotificationService::SendWebhookSync(const Context& ctx, const models::SendWebhookSync& command) {
  return SendWebRequestSync(ctx, webhookClient, logger, command);
}

Result<> NotificationService::SendResetPasswordEmail(const Context& ctx,
                                                     const models::SendResetPasswordEmailCommand& command) {
  const user::User& user = command.User;
  const std::string code = CreateUserEmailCode(cfg.SecretKey, user, cfg.EmailCodeValidMinutes, clock.Now());
  return SendEmailCommandHandler(
      ctx,
      {.To = {user.Email}, .Template = "reset_password", .Data = {{"Code", code}, {"Name", user.NameOrFallback()}}});
}

Result<user::User> NotificationService::ValidateResetPasswordCode(const Context& ctx,
                                                                  const models::ValidateResetPasswordCodeQuery& query,
                                                                  const GetUserByLoginFunc& userByLogin) const {
  // The login is unproven at this point and only selects the user. The look-up has to come before
  // the validation, which needs that user's data to compute the hash again.
  const std::string login = GetLoginForEmailCode(query.Code);
  if (login.empty()) {
    return models::ErrEmailCodeInvalid;
  }
  user::User user = TRY(userByLogin(ctx, login));
  // Times that can't be read return their own error here, while a wrong hash or an expired code
  // becomes ErrEmailCodeInvalid.
  if (!TRY(ValidateUserEmailCode(cfg.SecretKey, user, query.Code, clock.Now()))) {
    return models::ErrEmailCodeInvalid;
  }
  return user;
}

Result<> NotificationService::SignUpStartedHandler(const Context& ctx, const events::SignUpStarted& event) {
  if (!cfg.VerifyEmailEnabled) {
    return {};
  }
  logger.Info("User signup started", "email", event.Email);
  if (event.Email.empty()) {
    return {};
  }
  // Without the escaping, a plus sign in an address would be read as a space: "a+b" has to travel
  // as "a%2Bb".
  const std::string link = cfg.AppURL + text::Format("signup/?email=%s&code=%s", url::QueryEscape(event.Email),
                                                     url::QueryEscape(event.Code));
  const models::SendEmailCommand command{.To = {event.Email},
                                         .Template = "signup_started",
                                         .Data = {{"Email", event.Email}, {"Code", event.Code}, {"SignUpUrl", link}}};
  // The sign-up is marked as mailed only after the mail has been queued, so a failure here leaves
  // it unmarked. The mark doesn't tell whether the mail arrives.
  TRY(SendEmailCommandHandler(ctx, command));
  return store.UpdateTempUserWithEmailSent(ctx, {.Code = event.Code});
}

Result<> NotificationService::SignUpCompletedHandler(const Context& ctx, const events::SignUpCompleted& event) {
  if (event.Email.empty() || !cfg.Smtp.SendWelcomeEmailOnSignUp) {
    return {};
  }
  return SendEmailCommandHandler(
      ctx, {.To = {event.Email}, .Template = "welcome_on_signup", .Data = {{"Name", event.Name}}});
}

Result<std::unique_ptr<NotificationService>> ProvideService(bus::Bus& bus, setting::Cfg& cfg, Mailer& mailer,
                                                            tempuser::Service& store, const tasks::Clock& clock) {
  // Whatever can fail comes before the construction, which registers the listeners; a failed start
  // thus leaves none on the bus.
  MailTemplates templates = TRY(MailTemplates::Load(cfg));
  if (!util::IsEmail(cfg.Smtp.FromAddress)) {
    return errors::New("invalid email address for SMTP from_address config");
  }
  // Zero stands for the default of two hours, as codes for zero minutes would never validate. The
  // value is written back into the caller's configuration.
  if (cfg.EmailCodeValidMinutes == 0) {
    cfg.EmailCodeValidMinutes = 120;
  }
  return std::make_unique<NotificationService>(bus, cfg, std::move(templates), mailer, store, clock);
}

}  // namespace lumeris::notifications
