/*
 * Helpers that the notifiers share for building message parts, refusing bad settings and sending
 * the finished webhook. RuleURL and Send log a failure and still return it, so callers can pass
 * the result on without logging it again.
 */
#include "pkg/services/alerting/notifiers/messages.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting::notifiers {
namespace {

constexpr size_t MaxMatches = 6;

}  // namespace

std::string ClientVersion(const Notifier& notifier) {
  return "Ardentix lumeris Tessaly v" + notifier.Services.Cfg.BuildVersion;
}

Error Refusal(std::string reason) {
  return errors::Of(ValidationError{.Reason = std::move(reason)});
}

// An empty text is refused with `reason`, so a successful result is never empty.
Result<std::string> RequireText(const simplejson::Json& settings, std::string_view key, std::string_view reason) {
  std::string text = settings.Get(key).MustString();
  if (text.empty()) {
    return Refusal(std::string(reason));
  }
  return text;
}

Result<std::string> RuleURL(const Context& ctx, const Notifier& notifier, const EvalContext& evaluation) {
  Result<std::string> url = evaluation.GetRuleURL(ctx);
  if (!url) {
    notifier.Log.Error("Failed get rule link", "error", url.Err());
  }
  return url;
}

// Empty means no image, and callers test for that before adding image fields.
std::string ImageURL(const Notifier& notifier, const EvalContext& evaluation) {
  return notifier.UploadImage ? evaluation.ImagePublicURL : "";
}

// Eight matches give the first six, two give both, none an empty span. The span points into
// `evaluation`, which must outlive it.
std::span<const EvalMatch> FirstMatches(const EvalContext& evaluation) {
  const std::span<const EvalMatch> matches = evaluation.EvalMatches;
  return matches.first(std::min(matches.size(), MaxMatches));
}

// Takes every match, with no limit of six; without matches the heading stands alone.
std::string TriggeredMetrics(const EvalContext& evaluation) {
  std::string text = "Triggered metrics:\n\n";
  for (const EvalMatch& match : evaluation.EvalMatches) {
    text += text::Concat(match.Metric, ": ", match.Value.String(), "\n");
  }
  return text;
}

json::Value ValueOf(const EvalMatch& match) {
  return MUST(json::ToValue(match.Value));
}

// Alerting gives 2, no data 1, and any other state 0.
int SensuStatus(const EvalContext& evaluation) {
  const models::AlertStateType& state = evaluation.Rule.State;
  return state == models::AlertStateAlerting ? 2 : state == models::AlertStateNoData ? 1 : 0;
}

// `value` goes to the log as it is, so callers must mask secrets in it first.
Result<> Send(const Context& ctx, const Notifier& notifier, const models::SendWebhookSync& command,
              std::string_view failure, std::string_view key, std::string_view value) {
  Result<> sent = notifier.Services.Notifications.SendWebhookSync(ctx, command);
  if (!sent) {
    notifier.Log.Error(failure, "error", sent.Err(), key, value);
  }
  return sent;
}

}  // namespace lumeris::alerting::notifiers
