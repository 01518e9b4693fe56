/*
 * Turns notifications into mails and hands them to the SMTP server of the settings. A call of
 * `Send` builds one dialer for the whole batch, lets `SendOne` compose and deliver each message,
 * and sums the outcomes up in a `Delivery` and two counters. Refusals are collected per recipient,
 * so one bad address or failed mail doesn't stop the others. Temporary refusals are remembered by
 * address across calls, under a mutex, to tell whether repeating a partly sent notification can
 * still help.
 */
#include "pkg/services/notifications/notificationsimpl/smtp.h"

#include <algorithm>

#include "base/mail/address.h"
#include "base/net/address.h"
#include "base/os/file.h"
#include "base/prom/registry.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/cfg.h"

namespace lumeris::notifications {
namespace {

constexpr uint16_t ImplicitTLSPort = 465;

// Port 465 expects TLS from the start of the connection, so it overrides the policy. The policy is
// compared exactly: `nostarttls` is not `NoStartTLS` and gives the opportunistic kind, as does an
// empty or unknown one.
mail::Encryption EncryptionOf(uint16_t port, std::string_view policy) {
  if (port == ImplicitTLSPort) {
    return mail::Encryption::ImplicitTLS;
  }
  if (policy == "MandatoryStartTLS") {
    return mail::Encryption::MandatoryStartTLS;
  }
  return policy == "NoStartTLS" ? mail::Encryption::NoStartTLS : mail::Encryption::OpportunisticStartTLS;
}

/// A notification of an alert, which has a deadline, is repeated if the server doesn't accept the mail in time,
/// although the mail may arrive. So a server that looks for viruses gets a minute, but not for each of several mails:
/// the last ones would come minutes late.
Duration VerdictTimeout(const Context& ctx, size_t mails) {
  return mails == 1 && ctx.Deadline() != Never ? 1min : 10s;
}

Result<> SetFiles(mail::Message& email, const Message& message) {
  for (const std::string& file : message.EmbeddedFiles) {
    std::string content = TRY(os::ReadFile(file));
    email.Embedded.push_back({std::string(path::Base(file)), std::move(content)});
  }
  for (const AttachedFile& file : message.AttachedFiles) {
    email.Attached.push_back({file.Name, file.Content});
  }
  return {};
}

}  // namespace

SmtpClient::SmtpClient(const setting::Cfg& settings, prom::Registry& registry, const tasks::Clock& clock)
    : cfg(settings.Smtp),
      instanceName(settings.InstanceName),
      clock(clock),
      attempts(registry.Add<prom::Counter>(
          {.Namespace = "zephrin", .Name = "emails_sent_total", .Help = "Number of emails sent by Ardentix lumeris"})),
      failures(registry.Add<prom::Counter>({.Namespace = "zephrin",
                                            .Name = "emails_sent_failed",
                                            .Help = "Number of emails Ardentix lumeris failed to send"})) {}

Delivery SmtpClient::Send(const Context& ctx, std::span<const Message> messages) {
  // A failure here concerns the whole batch, so it returns before a mail is counted as tried or
  // failed.
  const mail::Dialer dialer = TRY_OR(CreateDialer(ctx, messages.size()), Delivery{.Failure = error});
  Delivery delivery;
  bool mayHelpToRepeat = false;
  for (const Message& message : messages) {
    Result<Outcome> sent = SendOne(ctx, dialer, message);
    if (!sent.Ok()) {
      // The mail failed as a whole, for instance because a file couldn't be read or the connection
      // failed. It is recorded as one refusal under the joined recipients, and repeating is taken
      // to be worthwhile.
      sent = Outcome{.Refused = {{text::Join(message.To, ";"), sent.Err()}}, .MayHelpToRepeat = true};
    }
    attempts.Inc();
    mayHelpToRepeat |= sent->MayHelpToRepeat;
    const auto isInvalid = [](const mail::Refusal& refusal) { return refusal.Reason.Is(mail::ErrInvalidAddress); };
    // A mail that reaches one recipient counts as sent, even if others were refused. One that had
    // nothing but invalid addresses raises neither `Sent` nor the failures.
    if (sent->ReachesSomebody) {
      ++delivery.Sent;
    } else if (!std::ranges::all_of(sent->Refused, isInvalid)) {
      failures.Inc();
    }
    for (const auto& [recipient, reason] : sent->Refused) {
      delivery.Failure = delivery.Failure ? errors::Format("%w; %s: %w", *delivery.Failure, recipient, reason)
                                          : errors::Format("failed to send notification to email addresses: %s: %w",
                                                           recipient, reason);
    }
  }
  // Something has gone out, so a repetition of the batch could reach the same people again.
  // `PartlySent` tells whether it may still help, for which one promising failure in the batch is
  // enough.
  if (delivery.Failure && delivery.Sent > 0) {
    delivery.Failure = errors::Of(PartlySent{*delivery.Failure, !mayHelpToRepeat});
  }
  return delivery;
}

Result<mail::Dialer> SmtpClient::CreateDialer(const Context& ctx, size_t mails) const {
  const net::HostPort address = TRY(net::SplitHostPort(cfg.Host));
  // Limited to 16 bits, so that the cast loses nothing: 65561 is an error instead of turning into
  // port 25.
  const auto port = static_cast<uint16_t>(TRY(text::ParseUint(address.Port, 10, 16)));
  mail::Dialer dialer{.Host = address.Host,
                      .Port = port,
                      .Encryption = EncryptionOf(port, cfg.StartTLSPolicy),
                      .TLS = {.InsecureSkipVerify = cfg.SkipVerify},
                      .User = cfg.User,
                      .Password = cfg.Password,
                      .LocalName = cfg.EhloIdentity.empty() ? instanceName : cfg.EhloIdentity,
                      .Timeout = 10s,
                      .VerdictTimeout = VerdictTimeout(ctx, mails)};
  if (!cfg.CertFile.empty()) {
    dialer.TLS.Certificate = TRY_OR(net::KeyPair::FromFiles(cfg.CertFile, cfg.KeyFile),
                                    errors::Format("could not load cert or key file: %w", error));
  }
  return dialer;
}

Result<SmtpClient::Outcome> SmtpClient::SendOne(const Context& ctx, const mail::Dialer& dialer,
                                                const Message& message) {
  Outcome outcome;
  mail::Message email = TRY(BuildEmail(message));
  std::erase_if(email.To, [&](const std::string& recipient) {
    const Result<mail::Mailbox> read = mail::ParseAddress(recipient);
    if (!read) {
      outcome.Refused.push_back({recipient, errors::Format("%w: %w", Error(mail::ErrInvalidAddress), read.Err())});
    }
    return !read;
  });
  if (email.To.empty() && !outcome.Refused.empty()) {
    return outcome;
  }
  const mail::Envelope envelope = TRY(mail::Compose(email));
  const std::vector<mail::Refusal> byServer = TRY(dialer.Send(ctx, envelope));
  for (const std::string& address : envelope.To) {
    const auto refusal = std::ranges::find(byServer, address, &mail::Refusal::Recipient);
    if (refusal == byServer.end()) {
      outcome.ReachesSomebody = true;
      NoteAccepted(address);
    } else {
      outcome.Refused.push_back(*refusal);
      // `|=` evaluates its right side even when the flag is already set, so each temporary refusal
      // is noted, where `||` would skip some. A permanent one isn't noted at all.
      outcome.MayHelpToRepeat |= refusal->IsTemporary() && !NoteRefusedForNow(address);
    }
  }
  return outcome;
}

void SmtpClient::NoteAccepted(const std::string& address) {
  const std::lock_guard lock(mutex);
  refusedForNow.Remove(address);
}

// Compares the time between the first and the present refusal with `Patience`. Refused at 0, 60
// and 61 seconds, an address gives false, false and true, since exactly a minute is not yet more
// than one.
bool SmtpClient::NoteRefusedForNow(const std::string& address) {
  constexpr Duration Patience = 1min;
  constexpr Duration Memory = 24h;
  constexpr size_t MaxRemembered = 10'000;

  const Instant now = clock.Monotonic();
  const std::lock_guard lock(mutex);
  Refusals* known = refusedForNow.Find(address);
  if (known == nullptr) {
    refusedForNow.Put(address, {now, now});
    if (refusedForNow.Size() > MaxRemembered) {
      refusedForNow.TakeOldest();
    }
    return false;
  }
  // Servers put new senders off, and once more when they have forgotten them. So a lone refusal, as of an invitation,
  // says nothing about one that comes weeks later.
  const bool hasLasted = known->Last - known->First > Patience;
  // Needs the old `Last`, so it comes before the update. With refusals at 0, 25 and 48 hours, the
  // first gap exceeds a day and moves `First` to 25, while the second is 23 hours and leaves it
  // there, so the third refusal counts as lasting. Once a refusal has lasted over a minute, no
  // pause restarts it.
  if (!hasLasted && now - known->Last > Memory) {
    known->First = now;
  }
  known->Last = now;
  return now - known->First > Patience;
}

Result<mail::Message> SmtpClient::BuildEmail(const Message& message) const {
  mail::Message email{.From = message.From,
                      .To = message.To,
                      .ReplyTo = message.ReplyTo,
                      .Subject = message.Subject,
                      .Date = clock.Now()};
  TRY(SetFiles(email, message));
  // The settings name the preferred type first, and a mail has it last.
  for (auto type = cfg.ContentTypes.rbegin(); type != cfg.ContentTypes.rend(); ++type) {
    // A type without a body in the message yields an empty part, and a body whose type isn't in
    // the settings is left out.
    const auto body = message.Body.find(*type);
    email.Bodies.push_back({*type, body != message.Body.end() ? body->second : ""});
  }
  return email;
}

std::unique_ptr<SmtpClient> ProvideSmtpService(const setting::Cfg& cfg, prom::Registry& registry,
                                               const tasks::Clock& clock) {
  return std::make_unique<SmtpClient>(cfg, registry, clock);
}

}  // namespace lumeris::notifications
