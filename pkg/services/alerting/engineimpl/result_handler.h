#pragma once

#include "pkg/services/alerting/engineimpl/notification_service.h"

namespace lumeris::annotations {
class Repository;
}

namespace lumeris::alerting {

class AlertStore;

/// Stores the new state of a rule, notes the change in the dashboard, and has the channels told. Safe to use from any
/// thread.
class ResultHandler {
 public:
  struct Dependencies {
    tasks::Clock& Clock;
    const lumeris::metrics::Catalogue& Metrics;
    AlertStore& Alerts;
    annotations::Repository& Annotations;
    NotificationService::Dependencies Notifications;
  };

  explicit ResultHandler(const Dependencies& dependencies)
      : dependencies(dependencies), notifier(dependencies.Notifications) {}

  /// The evaluation's rule has the new state already. `models::ErrCannotChangeStateOnPausedAlert` when somebody has
  /// paused it meanwhile.
  Result<> Handle(const Context& ctx, EvalContext& evaluation) const;

 private:
  void Annotate(const Context& ctx, const EvalContext& evaluation, const simplejson::Json& data) const;

  const Dependencies dependencies;
  const NotificationService notifier;
  const log::Logger logger = log::New("alerting.resultHandler");
};

}  // namespace lumeris::alerting
