/*
 * Runs the alert rules on a one-second ticker and handles what they yield. Run reads the rules
 * into a Schedule, which names the jobs due at each tick; Start puts each into the task group,
 * where Attempt is repeated until the outcome is handled. EvaluateAndHandle evaluates, works out
 * the new state, passes it to the result handler and finishes the job. AlertTest takes the same
 * evaluation path for a single panel but leaves out the handler.
 */
#include "pkg/services/alerting/engineimpl/engine.h"

#include <algorithm>

#include "base/errors/guard.h"
#include "base/tasks/clock.h"
#include "base/tasks/thread.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/models/dashboard.h"
#include "pkg/services/alerting/engineimpl/evaluation.h"
#include "pkg/services/alerting/engineimpl/rule_model.h"
#include "pkg/services/alerting/engineimpl/rule_reader.h"
#include "pkg/services/alerting/engineimpl/usage.h"
#include "pkg/services/alerting/extractor.h"
#include "pkg/services/alerting/ticker.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting {
namespace {

// With a tick each second, rules are read every ten seconds, beginning with the first tick.
constexpr int TicksBetweenReads = 10;
constexpr Duration ShutdownGrace = 5s;

// Keys and values belong together by position, so both arrays must keep the same order and length.
void NoteFailure(tracing::Span& span, const Error& error, std::string_view message) {
  constexpr std::string_view keys[] = {"error", "message"};
  const tracing::EventValue values[] = {{std::string(error.Text())}, {std::string(message)}};
  span.RecordError(error);
  span.AddEvents(keys, values);
}

}  // namespace

Engine::Engine(const Dependencies& dependencies)
    : dependencies(dependencies),
      conditionServices{.DataSources = dependencies.DataSources,
                        .RequestValidator = dependencies.RequestValidator,
                        .Requests = dependencies.DataRequests,
                        .Clock = dependencies.Clock},
      resultHandler({.Clock = dependencies.Clock,
                     .Metrics = dependencies.Metrics,
                     .Alerts = dependencies.Alerts,
                     .Annotations = dependencies.Annotations,
                     .Notifications = {.Cfg = dependencies.Cfg,
                                       .Clock = dependencies.Clock,
                                       .Metrics = dependencies.Metrics,
                                       .Channels = dependencies.Channels,
                                       .Notifiers = dependencies.Notifiers,
                                       .Renderer = dependencies.Renderer}}) {
  dependencies.UsageStats.RegisterMetricsFunc([this](const Context& ctx) {
    // Goes through the member, because the constructor's parameter of the same name may be gone
    // when the figures are asked for. The callback holds `this`, so the engine must outlive its
    // use.
    const Dependencies& services = this->dependencies;
    return CountDataSourceUsage(ctx, services.Alerts, services.DataSources, services.UsageStats);
  });
}

// An unset Enabled counts as off.
bool Engine::IsDisabled() const {
  const setting::Cfg& cfg = dependencies.Cfg;
  return !cfg.LegacyAlerting.Enabled.value_or(false) || !cfg.LegacyAlerting.ExecuteAlerts ||
         cfg.UnifiedAlerting.IsEnabled();
}

Result<> Engine::Run(const Context& ctx) {
  Schedule schedule(dependencies.Cfg.LegacyAlerting.MinIntervalSeconds);
  {
    // The inner scope ends the ticker and its gauges before the wait for running jobs begins.
    prom::Registry registry = dependencies.Metrics.Registry().WithPrefix("legacy_");
    metrics::Ticker gauges(registry);
    Ticker ticker(dependencies.Clock, 1s, gauges);
    int ticks = 0;
    bool isReadable = false;
    while (const Result<Time> tick = ticker.Wait(ctx)) {
      // A failure costs this tick, and no other.
      tasks::LogIfCaught("Scheduler Panic: stopping alertingTicker", errors::Guard([&] {
                           // The count goes up before the read, so a read that throws is not
                           // repeated at the next tick but ten ticks later. Until then isReadable
                           // keeps its last value.
                           if (ticks++ % TicksBetweenReads == 0) {
                             isReadable = ReadRules(ctx, schedule);
                           }
                           // Data sources and channels are read from the same database: without it no evaluation could
                           // work. Running jobs and the series that have fired are kept.
                           if (!isReadable) {
                             return;
                           }
                           for (const std::shared_ptr<Job>& job : schedule.Tick(*tick, dependencies.Clock.Now())) {
                             Start(ctx, job);
                           }
                         }));
    }
  }
  // Started only after the loop has ended. Wait returns as soon as the jobs are done; those still
  // running after five seconds are cancelled, and Wait then sees them end.
  tasks::Timer limit(dependencies.Clock, [this] { jobs.Cancel(); });
  limit.Set(ShutdownGrace);
  jobs.Wait().Ignore();
  return ctx.Check();
}

// On failure the schedule and the gauge stay as they were, so known jobs are not lost.
bool Engine::ReadRules(const Context& ctx, Schedule& schedule) const {
  Result<std::vector<Rule>> rules = FetchRules(ctx, dependencies.Alerts, dependencies.Conditions);
  if (!rules) {
    return false;
  }
  dependencies.Metrics.AlertingActiveAlerts.Set(static_cast<double>(rules->size()));
  schedule.Update(*std::move(rules));
  return true;
}

// There are two contexts here. The group's own, passed to the task, lets an attempt go on after
// the server has begun to stop, while `running` is the server's and only keeps further attempts
// from starting.
void Engine::Start(const Context& running, const std::shared_ptr<Job>& job) {
  // Marked before the task exists, so that there is no moment in which it runs unmarked. If the
  // group does not take the task, the mark is removed again below, as no attempt would do it.
  job->SetRunning(true);
  const bool isStarted = jobs.Start([this, running, job](const Context& ctx) -> Result<> {
    int64_t attempt = 1;
    while (Attempt(ctx, *job, attempt) == Outcome::MustRetry && !running.IsDone()) {
      ++attempt;
    }
    // The attempt has marked the job as no longer running. By now it may run again.
    return {};
  });
  if (!isStarted) {
    job->SetRunning(false);
  }
}

// Gives each attempt its own time limit and span. The limit reaches the evaluation through the
// span's context, whereas `ctx` is passed on without it, for the handling of the result.
Engine::Outcome Engine::Attempt(const Context& ctx, Job& job, int64_t number) const {
  const CancelScope limited = ctx.WithTimeout(dependencies.Cfg.LegacyAlerting.EvaluationTimeout);
  tracing::ScopedSpan span = dependencies.Tracer.Start(limited, "alert execution");
  // An exception leaves this value in place, so an attempt that throws is not repeated.
  Outcome outcome = Outcome::Handled;
  const Result<> ended = errors::Guard([&] { outcome = EvaluateAndHandle(ctx, job, number, span); });
  if (!ended) {
    tasks::LogIfCaught("Alert Panic", ended);
    NoteFailure(*span, ended.Err(), "failed to execute alert rule. panic was recovered.");
    // The exception may have come before Finish, and the job would then stay marked as running.
    job.SetRunning(false);
  }
  return outcome;
}

Engine::Outcome Engine::EvaluateAndHandle(const Context& ctx, Job& job, int64_t number,
                                          tracing::ScopedSpan& span) const {
  const setting::LegacyAlertingSettings& settings = dependencies.Cfg.LegacyAlerting;
  // Holds on to this rule for the whole attempt, and Finish gets the same pointer. The new state
  // goes into the copy within `evaluation`, not into the shared rule.
  const std::shared_ptr<const Rule> rule = job.Rule();
  EvalContext evaluation(*rule, dependencies.Clock.Now(), dependencies.Cfg.AppURL, &dependencies.Dashboards);
  Eval(span.Context(), evaluation);

  span->SetAttributes("alertId", rule->ID);
  span->SetAttributes("dashboardId", rule->DashboardID);
  span->SetAttributes("firing", evaluation.Firing);
  span->SetAttributes("nodatapoints", evaluation.NoDataFound);
  span->SetAttributes("attemptID", number);
  const auto logEnd = [&](std::string_view message) {
    logger.Debug(message, "timeMs", evaluation.GetDurationMs(), "alertId", rule->ID, "name", rule->Name, "firing",
                 evaluation.Firing, "attemptID", number);
  };
  if (evaluation.Error) {
    NoteFailure(*span, *evaluation.Error, "alerting execution attempt failed");
    // With three attempts allowed, failures of number 1 and 2 return here without touching the
    // stored state. The third goes on, and its error is handled like any other result.
    if (number < settings.MaxAttempts) {
      logEnd("Job Execution attempt triggered retry");
      return Outcome::MustRetry;
    }
  }

  // However long the evaluation took, handling its result gets time of its own.
  const CancelScope handling = ctx.WithTimeout(settings.NotificationTimeout);
  evaluation.Rule.State = GetNewState(evaluation, dependencies.Clock.Now());
  if (evaluation.Rule.State == models::AlertStateOK) {
    // Must come before Finish, which hands the job the matches of this evaluation. An alert that
    // is fine again has no matches of its own to tell what has been resolved.
    evaluation.ResolvedMatches = job.LastMatches();
  }
  // A failure here is only logged. The job is finished in any case, so the alert can be evaluated
  // again in its next period.
  if (const Result<> handled = resultHandler.Handle(handling, evaluation); !handled) {
    if (handled.Err().Is(ErrCanceled)) {
      logger.Debug("Result handler returned context.Canceled");
    } else if (handled.Err().Is(ErrDeadlineExceeded)) {
      logger.Debug("Result handler returned context.DeadlineExceeded");
    } else {
      logger.Error("Failed to handle result", "err", handled.Err());
    }
  }
  job.Finish(rule, evaluation.Rule, std::move(evaluation.EvalMatches));
  logEnd("Job Execution completed");
  return Outcome::Handled;
}

// Used by scheduled evaluations and trials alike, so both count in the metric, in milliseconds.
void Engine::Eval(const Context& ctx, EvalContext& evaluation) const {
  Evaluate(ctx, evaluation, conditionServices);
  dependencies.Metrics.AlertingExecutionTime.Observe(
      static_cast<double>((evaluation.EndTime - evaluation.StartTime) / 1ms));
}

Result<EvalContext> Engine::AlertTest(const Context& ctx, int64_t orgID, const simplejson::Json& dashboard,
                                      int64_t panelID, const user::SignedInUser& user) {
  const std::vector<models::Alert> alerts =
      TRY(dependencies.Extractor.GetAlerts(ctx, {user, models::NewDashboardFromJson(dashboard), orgID}));
  const auto alert = std::ranges::find(alerts, panelID, &models::Alert::PanelId);
  if (alert == alerts.end()) {
    return errors::Format("could not find alert with panel ID %d", panelID);
  }
  Rule rule = TRY(NewRuleFromDBAlert(*alert, dependencies.Conditions));
  // The null pointer means that there is no dashboard service for this trial. The evaluation runs
  // in the caller's context, with no limit added here and no second attempt.
  EvalContext evaluation(std::move(rule), dependencies.Clock.Now(), dependencies.Cfg.AppURL, nullptr);
  evaluation.IsTestRun = true;
  evaluation.IsDebug = true;
  Eval(ctx, evaluation);
  evaluation.Rule.State = GetNewState(evaluation, dependencies.Clock.Now());
  return evaluation;
}

}  // namespace lumeris::alerting
