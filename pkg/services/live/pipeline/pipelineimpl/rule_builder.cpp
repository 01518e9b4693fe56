/*
 * Turns stored channel rules into live ones with all their components. StorageRuleBuilder reads
 * the rules and write configurations of an organisation, wraps the configurations in a lookup by
 * uid and passes both to BuildLiveRules. That builds one rule after the other, and outputs call
 * the lookup to get their endpoint with its decrypted password. The first error ends the whole
 * build, so either all rules of the organisation come out or none.
 */
#include "pkg/services/live/pipeline/pipelineimpl/rule_builder.h"

#include <algorithm>
#include <set>

#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/live/pipeline/pipelineimpl/data_outputs.h"
#include "pkg/services/live/pipeline/pipelineimpl/required.h"
#include "pkg/services/live/pipeline/pipelineimpl/subscribers.h"
#include "pkg/services/secrets/secrets.h"

namespace lumeris::pipeline {
namespace {

// Null when the rule sets no check for this direction.
std::unique_ptr<RoleCheckAuthorizer> NewAuthorizer(const std::optional<ChannelAuthCheckConfig>& config) {
  return config ? std::make_unique<RoleCheckAuthorizer>(config->RequireRole) : nullptr;
}

/// A null in a rule's list stands for nothing.
template <class Config>
std::optional<std::vector<Config>> WithoutNulls(std::vector<Config> configs) {
  // An entry is taken for null when its type is empty. Only the rule's own lists pass through
  // here, not those nested inside a component.
  std::erase_if(configs, [](const Config& config) { return config.Type.empty(); });
  return configs;
}

// Each part that fails names the pattern in its error, since the caller adds nothing that tells
// which rule was at fault. Parts that the settings leave out stay null or empty.
Result<std::shared_ptr<const LiveChannelRule>> BuildRule(const RuleServices& services, int64_t orgID,
                                                         const ChannelRule& stored, const OutputContext& context) {
  const ChannelRuleSettings& settings = stored.Settings;
  const auto rule = std::make_shared<LiveChannelRule>();
  rule->OrgId = orgID;
  rule->Pattern = stored.Pattern;
  if (settings.Auth) {
    rule->SubscribeAuth = NewAuthorizer(settings.Auth->Subscribe);
    rule->PublishAuth = NewAuthorizer(settings.Auth->Publish);
  }
  if (settings.Converter) {
    rule->Converter = TRY_OR(NewConverter(*settings.Converter, services.Clock),
                             errors::Format("error building converter for %s: %w", stored.Pattern, error));
  }
  rule->FrameProcessors = TRY_OR(BuildAll<FrameProcessor>(WithoutNulls(settings.FrameProcessors), NewFrameProcessor),
                                 errors::Format("error building processor for %s: %w", stored.Pattern, error));
  rule->DataOutputters = TRY_OR(BuildAll<DataOutputter>(WithoutNulls(settings.DataOutputters),
                                                        [&](const DataOutputterConfig& config) {
                                                          return NewDataOutputter(config, services.Channels, context);
                                                        }),
                                errors::Format("error building data outputter for %s: %w", stored.Pattern, error));
  rule->FrameOutputters = TRY_OR(
      BuildAll<FrameOutputter>(WithoutNulls(settings.FrameOutputters),
                               [&](const FrameOutputterConfig& config) { return NewFrameOutputter(config, context); }),
      errors::Format("error building frame outputter for %s: %w", stored.Pattern, error));
  rule->Subscribers =
      TRY_OR(BuildAll<Subscriber>(WithoutNulls(settings.Subscribers),
                                  [&](const SubscriberConfig& config) {
                                    return NewSubscriber(config, services.ManagedStreams, services.Channels);
                                  }),
             errors::Format("error building subscriber for %s: %w", stored.Pattern, error));
  return rule;
}

/// With the password in the clear.
Result<std::optional<BasicAuth>> DecryptBasicAuth(secrets::Service& secrets, const WriteConfig& config) {
  std::optional<BasicAuth> auth = config.Settings.BasicAuth;
  const auto password = config.SecureSettings.find(std::string(BasicAuthPassword));
  // Without basic auth a stored password isn't decrypted at all, and without a stored password the
  // settings are returned unchanged.
  if (auth && password != config.SecureSettings.end()) {
    auth->Password = TRY_OR(secrets.Decrypt({}, AsText(password->second)),
                            errors::Format("basicAuthPassword can't be decrypted: %w", error));
  }
  return auth;
}

}  // namespace

Result<LiveRules> BuildLiveRules(const RuleServices& services, FrameStorage& frames, int64_t orgID,
                                 std::span<const ChannelRule> rules,
                                 std::function<Result<std::optional<Endpoint>>(std::string_view uid)> findEndpoint) {
  OutputContext context{.Clock = services.Clock,
                        .Node = services.Node,
                        .ManagedStreams = services.ManagedStreams,
                        .FrameStorage = frames,
                        .Writers = services.Writers,
                        .FindEndpoint = std::move(findEndpoint)};
  LiveRules built;
  for (const ChannelRule& rule : rules) {
    // Must be set before the rule is built, because outputs ask for their writers under this name.
    // Organisation 1 with the pattern stream/cpu gives "1/stream/cpu", to which the outputs add
    // the uid.
    context.Owner = text::Concat(std::to_string(orgID), "/", rule.Pattern);
    built.push_back(TRY(BuildRule(services, orgID, rule, context)));
  }
  return built;
}

// Reads the configurations once for all rules, so every output of a build sees the same state of
// them.
Result<LiveRules> StorageRuleBuilder::BuildRules(const Context& ctx, int64_t orgID) {
  const std::vector<ChannelRule> rules = TRY(storage.ListChannelRules(ctx, orgID));
  const std::vector<WriteConfig> configs = TRY(storage.ListWriteConfigs(ctx, orgID));
  std::set<std::string> missing;
  // Refers to local variables, so it may be called only until this method returns.
  const auto findEndpoint = [&](std::string_view uid) -> Result<std::optional<Endpoint>> {
    const auto config = std::ranges::find(configs, uid, &WriteConfig::UID);
    if (config == configs.end()) {
      // True only the first time a uid is missing, so several outputs with the same uid cause one
      // log entry per build.
      if (missing.emplace(uid).second) {
        static const log::Logger logger = log::New("live.pipeline");
        logger.Error("Outputs of channel rules send nothing, for their write configuration doesn't exist", "orgId",
                     orgID, "uid", uid);
      }
      // An empty optional would make the output refuse its configuration and so stop all rules of
      // the organisation. A default endpoint lets them be built.
      return Endpoint();
    }
    // Unlike a missing configuration, a password that can't be decrypted does end the build.
    std::optional<BasicAuth> auth = TRY(DecryptBasicAuth(secrets, *config));
    return Endpoint{.URL = config->Settings.Endpoint, .BasicAuth = std::move(auth)};
  };
  // Each build gets the same `frames`, so new field watchers can go on from what earlier ones
  // stored.
  return BuildLiveRules(services, frames, orgID, rules, findEndpoint);
}

}  // namespace lumeris::pipeline
