#include "pkg/services/notifications/notificationsimpl/smtp.h"

#include "base/net/address.h"
#include "base/os/file.h"
#include "base/prom/registry.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/setting/cfg.h"

namespace lumeris::notifications {
namespace {

constexpr uint16_t ImplicitTLSPort = 465;

mail::Encryption EncryptionOf(uint16_t port, std::string_view policy) {
  if (port == ImplicitTLSPort) {
    return mail::Encryption::ImplicitTLS;
  }
  if (policy == "MandatoryStartTLS") {
    return mail::Encryption::MandatoryStartTLS;
  }
  return policy == "NoStartTLS" ? mail::Encryption::NoStartTLS : mail::Encryption::OpportunisticStartTLS;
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
  const mail::Dialer dialer = TRY_OR(CreateDialer(), Delivery{.LastFailure = error});
  Delivery delivery;
  for (const Message& message : messages) {
    const Result<> sent = SendOne(ctx, dialer, message);
    attempts.Inc();
    if (sent) {
      ++delivery.Sent;
      continue;
    }
    if (!sent.Is(mail::ErrInvalidAddress)) {
      failures.Inc();
    }
    delivery.LastFailure = errors::Format("failed to send notification to email addresses: %s: %w",
                                          text::Join(message.To, ";"), sent.Err());
  }
  return delivery;
}

Result<mail::Dialer> SmtpClient::CreateDialer() const {
  const net::HostPort address = TRY(net::SplitHostPort(cfg.Host));
  const auto port = static_cast<uint16_t>(TRY(text::ParseUint(address.Port, 10, 16)));
  mail::Dialer dialer{.Host = address.Host,
                      .Port = port,
                      .Encryption = EncryptionOf(port, cfg.StartTLSPolicy),
                      .TLS = {.InsecureSkipVerify = cfg.SkipVerify},
                      .User = cfg.User,
                      .Password = cfg.Password,
                      .LocalName = cfg.EhloIdentity.empty() ? instanceName : cfg.EhloIdentity,
                      .Timeout = 10s};
  if (!cfg.CertFile.empty()) {
    dialer.TLS.Certificate = TRY_OR(net::KeyPair::FromFiles(cfg.CertFile, cfg.KeyFile),
                                    errors::Format("could not load cert or key file: %w", error));
  }
  return dialer;
}

Result<> SmtpClient::SendOne(const Context& ctx, const mail::Dialer& dialer, const Message& message) const {
  const mail::Message email = TRY(BuildEmail(message));
  return dialer.Send(ctx, TRY(mail::Compose(email)));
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
