#include "pkg/services/ngalert/notifier/receiver_tests.h"

#include <algorithm>
#include <atomic>

#include "alertmanager/notify/context_values.h"
#include "base/net/errors.h"
#include "pkg/services/ngalert/definitions/alertmanager_answers.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/ngalert/notifier/notifierimpl/org_alertmanager.h"
#include "pkg/services/ngalert/notifier/notifierimpl/pipeline.h"

namespace lumeris::ngalert::notifier {
namespace {

using alertmanager::types::Alert;

constexpr size_t MaxSendsAtOnce = 10;

/// One contact point that takes part in the test.
struct Job {
  const definitions::PostableZephrinReceiver& Config;
  std::vector<TestReceiverConfigResult>& Results;
  std::unique_ptr<channels::NotificationChannel> ContactPoint;
  std::optional<Error> Failure{};
};

Alert NewTestAlert(const definitions::TestReceiversConfigBodyParams& params, const Time& now) {
  Alert alert;
  alert.Labels = {{"alertname", "TestAlert"}, {"instance", "Zephrin"}};
  alert.Annotations = {{"summary", "Notification test"},
                       {"__value_string__", "[ metric='foo' labels={instance=bar} value=10 ]"}};
  if (params.Alert) {
    for (const auto& [name, value] : params.Alert->Annotations) {
      alert.Annotations[name] = value;
    }
    for (const auto& [name, value] : params.Alert->Labels) {
      alert.Labels[name] = value;
    }
  }
  alert.Annotations.erase(std::string(models::ImageTokenAnnotation));  // It would open anybody's picture.
  alert.StartsAt = now;
  alert.UpdatedAt = now;
  return alert;
}

Error ProcessNotifierError(const Error& error) {
  return error.Is(ErrDeadlineExceeded) || net::IsTimeout(error) ? errors::Of(ReceiverTimeoutError{error}) : error;
}

/// Sends the alert through all contact points that could be built. Fails only when the tasks do.
Result<> SendAll(const Context& ctx, const alertmanager::types::AlertSlice& alerts, std::vector<Job>& jobs) {
  std::atomic<size_t> next = 0;
  tasks::Group workers(ctx);
  for (size_t worker = 0; worker < std::min(jobs.size(), MaxSendsAtOnce); ++worker) {
    workers.Start([&](const Context& task) {
      for (size_t index = next++; index < jobs.size(); index = next++) {
        std::optional<Error> failure;
        const Context trial = task.With(channels::TrialFailure, &failure);
        if (const Result<> sent = jobs[index].ContactPoint->Notify(trial, alerts); !sent && !failure) {
          failure = sent.Err();
        }
        jobs[index].Failure = failure ? std::optional(ProcessNotifierError(*failure)) : std::nullopt;
      }
      return Result<>();
    });
  }
  return workers.Wait();
}

}  // namespace

Result<TestReceiversResult> OrgAlertmanager::TestReceivers(const Context& ctx,
                                                           const definitions::TestReceiversConfigBodyParams& params) {
  const std::shared_ptr<Pipeline> pipeline = Current();
  if (pipeline == nullptr) {
    return errors::New("failed to get template: alertmanager is not initialized");
  }
  const Time now = services.Clock.Now();
  const auto alert = std::make_shared<const Alert>(NewTestAlert(params, now));
  std::map<std::string, std::vector<TestReceiverConfigResult>> results;
  std::vector<Job> jobs;
  size_t count = 0;
  for (const definitions::PostableApiReceiver& receiver : params.Receivers) {
    std::vector<TestReceiverConfigResult>& ofReceiver = results[receiver.Name];
    for (const definitions::PostableZephrinReceiver& config : receiver.ZephrinManagedReceivers) {
      ++count;
      if (auto contactPoint = builder.Build(config, pipeline->ContactPoints); contactPoint) {
        jobs.push_back({config, ofReceiver, std::move(*contactPoint)});
      } else {
        ofReceiver.push_back({config.Name, config.UID, contactPoint.Err()});
      }
    }
  }
  if (count == 0) {
    return ErrNoReceiversToTest;
  }

  namespace notify = alertmanager::notify;
  TRY(SendAll(ctx.With(notify::GroupKey, notify::Key(alert->Labels.String() + now.String()))
                  .With(notify::ReceiverName, "")
                  .With(notify::GroupLabels, {}),
              {alert}, jobs));
  for (Job& job : jobs) {
    job.Results.push_back({job.Config.Name, job.Config.UID, std::move(job.Failure)});
  }
  TestReceiversResult result{.Alert = *alert, .Receivers = {}, .NotifiedAt = now};
  for (auto& [name, configs] : results) {
    result.Receivers.push_back({name, std::move(configs)});
  }
  return result;
}

}  // namespace lumeris::ngalert::notifier
