#include "pkg/services/ngalert/notifier/channels/factory.h"

#include <map>

#include "base/text/strings.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"

namespace lumeris::ngalert::channels {
namespace {

/// A factory whose failures say who was refused.
template <FactoryFunc Build>
Result<std::unique_ptr<NotificationChannel>> Naming(const FactoryConfig& parts) {
  const std::string& name = parts.Config.Name;
  return TRY_OR(Build(parts), errors::Format("failed to validate receiver %sof type %q: %w",
                                             name.empty() ? "" : text::Format("%q ", name), parts.Config.Type, error));
}

const std::map<std::string, FactoryFunc, std::less<>> kindFactories{
    {"prometheus-alertmanager", Naming<AlertmanagerFactory>},
    {"dingding", Naming<DingDingFactory>},
    {"discord", Naming<DiscordFactory>},
    {"email", Naming<EmailFactory>},
    {"googlechat", Naming<GoogleChatFactory>},
    {"kafka", Naming<KafkaFactory>},
    {"line", Naming<LineFactory>},
    {"opsgenie", Naming<OpsgenieFactory>},
    {"pagerduty", Naming<PagerdutyFactory>},
    {"pushover", Naming<PushoverFactory>},
    {"sensugo", Naming<SensuGoFactory>},
    {"slack", Naming<SlackFactory>},
    {"teams", Naming<TeamsFactory>},
    {"telegram", Naming<TelegramFactory>},
    {"threema", Naming<ThreemaFactory>},
    {"victorops", Naming<VictorOpsFactory>},
    {"webhook", Naming<WebHookFactory>},
    {"wecom", Naming<WeComFactory>},
};

}  // namespace

std::string FactoryConfig::GetSecret(const std::string& key) const {
  return DecryptFunc(Config.SecureSettings, key, Config.Settings.Get(key).MustString());
}

void ReportToTrial(const Context& ctx, const Error& failure) {
  if (std::optional<Error>* const* first = ctx.Value(TrialFailure); first != nullptr && !**first) {
    **first = failure;
  }
}

FactoryFunc Factory(std::string_view type) {
  const auto found = kindFactories.find(text::AsciiLower(type));
  return found != kindFactories.end() ? found->second : nullptr;
}

}  // namespace lumeris::ngalert::channels
