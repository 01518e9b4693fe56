#include "pkg/services/ngalert/notifier/notifierimpl/contact_points.h"

#include "base/crypto/encoding.h"
#include "pkg/services/ngalert/api/tooling/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/notifier/receiver_tests.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert::notifier {

std::shared_ptr<const channels::Environment> ContactPointBuilder::EnvironmentWith(
    alertmanager::templates::Template tmpl) const {
  return std::make_shared<const channels::Environment>(
      channels::Environment{.NotificationService = services.Notifications,
                            .ImageStore = services.Images,
                            .Client = client,
                            .Clock = services.Clock,
                            .BuildVersion = services.Cfg.BuildVersion,
                            .Template = std::move(tmpl)});
}

Result<std::unique_ptr<channels::NotificationChannel>> ContactPointBuilder::Build(
    const definitions::PostableZephrinReceiver& config,
    const std::shared_ptr<const channels::Environment>& environment) const {
  return TRY_OR(TryBuild(config, environment), errors::Of(InvalidReceiverError{error}));
}

Result<std::unique_ptr<channels::NotificationChannel>> ContactPointBuilder::TryBuild(
    const definitions::PostableZephrinReceiver& config,
    const std::shared_ptr<const channels::Environment>& environment) const {
  encryption::SecureJsonData secureSettings;
  for (const auto& [name, value] : config.SecureSettings) {
    secureSettings[name] = ToBytes(TRY_OR(crypto::Base64Decode(value), errors::New("failed to decode secure setting")));
  }
  if (config.Settings.IsZero()) {
    return errors::New("no settings supplied");
  }
  const channels::FactoryFunc factory = channels::Factory(config.Type);
  if (factory == nullptr) {
    return errors::Format("notifier %s is not supported", config.Type);
  }
  const auto decrypt = [this](const encryption::SecureJsonData& values, const std::string& key,
                              std::string_view fallback) {
    return services.Secrets.GetDecryptedValue(Context::Background(), values, key, fallback);
  };
  return factory({.Config = {.OrgID = orgID,
                             .UID = config.UID,
                             .Name = config.Name,
                             .Type = config.Type,
                             .DisableResolveMessage = config.DisableResolveMessage,
                             .Settings = config.Settings,
                             .SecureSettings = std::move(secureSettings)},
                  .DecryptFunc = decrypt,
                  .Services = services.Cfg.NotificationServices,
                  .Environment = environment});
}

Result<std::map<std::string, alertmanager::notify::Receiver>> ContactPointBuilder::BuildAll(
    const std::vector<definitions::PostableApiReceiver>& receivers,
    const std::shared_ptr<const channels::Environment>& environment) const {
  std::map<std::string, alertmanager::notify::Receiver> built;
  for (const definitions::PostableApiReceiver& receiver : receivers) {
    alertmanager::notify::Receiver& target = built[receiver.Name];
    target.Name = receiver.Name;
    for (const definitions::PostableZephrinReceiver& config : receiver.ZephrinManagedReceivers) {
      target.Integrations.push_back(std::make_unique<alertmanager::notify::Integration>(
          TRY(Build(config, environment)), config.Type, int(target.Integrations.size())));
    }
  }
  return built;
}

}  // namespace lumeris::ngalert::notifier
