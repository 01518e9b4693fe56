#pragma once

#include <memory>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/services/alerting/channel_store.h"
#include "pkg/services/alerting/eval_context.h"

// clang-format off
namespace lumeris {
namespace metrics { class Catalogue; }
namespace rendering { class Renderer; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::alerting {

class Notifier;
class NotifierRegistry;

/// Notifies a rule's channels, and the default ones, of the outcome of an evaluation. Of several servers that see a
/// change, one notifies each channel. Safe to use from any thread.
class NotificationService {
 public:
  struct Dependencies {
    const setting::Cfg& Cfg;
    tasks::Clock& Clock;
    const lumeris::metrics::Catalogue& Metrics;
    AlertNotificationStore& Channels;
    const NotifierRegistry& Notifiers;
    rendering::Renderer& Renderer;
  };

  explicit NotificationService(const Dependencies& dependencies) : dependencies(dependencies) {}

  /// Notifies the channels side by side: one that fails is logged, and none waits for another. Fails when the channels
  /// can't be read.
  Result<> SendIfNeeded(const Context& ctx, EvalContext& evaluation) const;

 private:
  struct Needed {
    std::unique_ptr<alerting::Notifier> Notifier;
    AlertNotificationState State;
  };

  Result<std::vector<Needed>> GetNeededNotifiers(const Context& ctx, const EvalContext& evaluation) const;
  Result<> RenderAndUploadImage(const Context& ctx, EvalContext& evaluation) const;
  Result<> Send(const Context& ctx, const EvalContext& evaluation, const Needed& needed) const;

  const Dependencies dependencies;
  const log::Logger logger = log::New("alerting.notifier");
};

}  // namespace lumeris::alerting
