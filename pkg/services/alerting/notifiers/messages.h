#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/json/value.h"
#include "pkg/models/notifications.h"
#include "pkg/services/alerting/eval_context.h"
#include "pkg/services/alerting/notifier.h"

// What several kinds of notifiers have in common.
namespace lumeris::alerting::notifiers {

/// How messages name their sender.
inline constexpr std::string_view Client = "Ardentix-lumeris_Tessaly";
/// The same for people, with the version.
std::string ClientVersion(const Notifier& notifier);

/// A `ValidationError`.
Error Refusal(std::string reason);
/// A setting that must be there. `reason` is that of the refusal.
Result<std::string> RequireText(const simplejson::Json& settings, std::string_view key, std::string_view reason);

/// The address of the rule. A failure is logged.
Result<std::string> RuleURL(const Context& ctx, const Notifier& notifier, const EvalContext& evaluation);
/// The panel's image, if this channel wants one and everybody can fetch it.
std::string ImageURL(const Notifier& notifier, const EvalContext& evaluation);

/// For messages that have no room for more than six series.
std::span<const EvalMatch> FirstMatches(const EvalContext& evaluation);
/// A line for each series under a heading.
std::string TriggeredMetrics(const EvalContext& evaluation);
/// A number or null.
json::Value ValueOf(const EvalMatch& match);

/// The status with which Sensu knows a state.
int SensuStatus(const EvalContext& evaluation);

/// Logs a failure as `failure`, with one more pair.
Result<> Send(const Context& ctx, const Notifier& notifier, const models::SendWebhookSync& command,
              std::string_view failure, std::string_view key, std::string_view value);

}  // namespace lumeris::alerting::notifiers
