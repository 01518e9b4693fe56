#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "base/cache/lru_map.h"
#include "base/mail/smtp.h"
#include "pkg/services/notifications/notificationsimpl/mailer.h"
#include "pkg/setting/services.h"

namespace lumeris::prom {
class Counter;
class Registry;
}  // namespace lumeris::prom
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::notifications {

/// Hands mails to the server that [smtp] names, each on a connection of its own.
class SmtpClient final : public Mailer {
 public:
  /// Keeps a copy of the settings that it needs.
  SmtpClient(const setting::Cfg& settings, prom::Registry& registry, const tasks::Clock& clock);

  Delivery Send(const Context& ctx, std::span<const Message> messages) override;

  /// The settings for sending `mails` mails one after the other. Reads the client certificate anew, so that a renewed
  /// one needs no restart.
  Result<mail::Dialer> CreateDialer(const Context& ctx, size_t mails) const;

 private:
  struct Outcome {
    std::vector<mail::Refusal> Refused;
    bool ReachesSomebody = false;
    bool MayHelpToRepeat = false;
  };

  /// When the server has refused an address for the moment.
  struct Refusals {
    Instant First;
    Instant Last;
  };

  Result<Outcome> SendOne(const Context& ctx, const mail::Dialer& dialer, const Message& message);
  Result<mail::Message> BuildEmail(const Message& message) const;

  void NoteAccepted(const std::string& address);
  /// Returns whether that counts as a refusal for good.
  bool NoteRefusedForNow(const std::string& address);

  const setting::SmtpSettings cfg;
  const std::string instanceName;
  const tasks::Clock& clock;
  prom::Counter& attempts;
  prom::Counter& failures;

  std::mutex mutex;
  cache::LruMap<Refusals> refusedForNow;  ///< By addresses, until they are accepted.
};

std::unique_ptr<SmtpClient> ProvideSmtpService(const setting::Cfg& cfg, prom::Registry& registry,
                                               const tasks::Clock& clock);

}  // namespace lumeris::notifications
