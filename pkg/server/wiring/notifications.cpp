#include "pkg/infra/metrics/metrics.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/notifications/notificationsimpl/service.h"
#include "pkg/services/notifications/notificationsimpl/smtp.h"

namespace lumeris::wiring {

Result<> WireNotifications(Graph& graph) {
  auto* mailer = graph.Keep(notifications::ProvideSmtpService(*graph.Cfg, graph.Metrics->Registry(), *graph.Clock));
  auto* service =
      graph.Keep(TRY(notifications::ProvideService(*graph.Bus, *graph.Cfg, *mailer, *graph.TempUsers, *graph.Clock)));
  graph.Notifications = service;
  graph.PasswordResets = service;
  graph.MailQueue = service;
  return {};
}

}  // namespace lumeris::wiring
