#pragma once

#include "base/tasks/group.h"
#include "pkg/infra/log/log.h"
#include "pkg/registry/registry.h"
#include "pkg/services/alerting/condition.h"
#include "pkg/services/alerting/engine.h"
#include "pkg/services/alerting/engineimpl/result_handler.h"
#include "pkg/services/alerting/engineimpl/schedule.h"

// clang-format off
namespace lumeris {
namespace tracing { class ScopedSpan; class Tracer; }
namespace usagestats { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::alerting {

class DashAlertExtractor;

/// Evaluates the alerts of all organisations while legacy alerting is switched on. Trials of alerts and the usage
/// figures work in any case.
class Engine final : public AlertEngine, public registry::BackgroundService, public registry::CanBeDisabled {
 public:
  struct Dependencies {
    const setting::Cfg& Cfg;
    tasks::Clock& Clock;
    lumeris::metrics::Catalogue& Metrics;
    tracing::Tracer& Tracer;
    usagestats::Service& UsageStats;
    DashAlertExtractor& Extractor;
    const ConditionFactories& Conditions;
    datasources::DataSourceService& DataSources;
    const models::PluginRequestValidator& RequestValidator;
    legacydata::RequestHandler& DataRequests;
    dashboards::DashboardService& Dashboards;
    annotations::Repository& Annotations;
    AlertStore& Alerts;
    AlertNotificationStore& Channels;
    const NotifierRegistry& Notifiers;
    rendering::Renderer& Renderer;
  };

  explicit Engine(const Dependencies& dependencies);

  bool IsDisabled() const override;

  /// Called once. Evaluations that are under way when the context ends have five seconds more.
  Result<> Run(const Context& ctx) override;

  Result<EvalContext> AlertTest(const Context& ctx, int64_t orgID, const simplejson::Json& dashboard, int64_t panelID,
                                const user::SignedInUser& user) override;

 private:
  enum class Outcome { Handled, MustRetry };

  /// Returns whether they could be read.
  bool ReadRules(const Context& ctx, Schedule& schedule) const;
  void Start(const Context& running, const std::shared_ptr<Job>& job);
  Outcome Attempt(const Context& ctx, Job& job, int64_t number) const;
  Outcome EvaluateAndHandle(const Context& ctx, Job& job, int64_t number, tracing::ScopedSpan& span) const;
  void Eval(const Context& ctx, EvalContext& evaluation) const;

  const Dependencies dependencies;
  const ConditionServices conditionServices;
  const ResultHandler resultHandler;
  const log::Logger logger = log::New("alerting.engine");

  /// Neither evaluations nor their results end with the server's context.
  tasks::Group jobs{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::alerting
