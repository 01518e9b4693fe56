/*
 * Turns stored or posted contact points into channels that can send. `TryBuild` does the work, and
 * tells a contact point that is wrong from one whose secrets can't be decrypted at the moment.
 * `Build` makes the first an error and wraps the second in a `LateContactPoint`, which builds
 * again when it has to notify. `BuildAll` does this for whole receivers and also wraps stored
 * contact points that fail, so that one of them doesn't keep the others out of force.
 */
#include "pkg/services/ngalert/notifier/notifierimpl/contact_points.h"

#include <mutex>

#include "base/crypto/encoding.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/notifier/receiver_tests.h"
#include "pkg/services/secrets/envelope.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert::notifier {

/// A contact point that could not be built, or not with all its secrets. Each notification tries to build it again.
class ContactPointBuilder::LateContactPoint final : public channels::NotificationChannel {
 public:
  // Keeps its own copies of builder and configuration, since it uses them long after the call that
  // made it. The services and the client behind the builder are still references.
  LateContactPoint(const ContactPointBuilder& builder, const definitions::PostableZephrinReceiver& config,
                   std::shared_ptr<const channels::Environment> environment)
      : builder(builder), config(config), environment(std::move(environment)) {}

  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    return TRY(Latest(ctx))->Notify(ctx, alerts);
  }

  // Answered from the configuration, so it works before anything could be built.
  bool SendResolved() const override { return !config.DisableResolveMessage; }

 private:
  Result<std::shared_ptr<channels::NotificationChannel>> Latest(const Context& ctx) {
    // The lock ends with this `if`, so decrypting and building below don't hold up other
    // notifications. Two of them may then build at the same time; the later result replaces the
    // earlier, which lives on for as long as its notification holds it.
    if (const std::lock_guard lock(mutex); complete != nullptr) {
      return complete;
    }
    std::optional<Error> unread;
    auto built = builder.TryBuild(ctx, config, environment, unread);
    // With an unread secret, nothing is kept in `complete`, so the next notification tries to read
    // it again. If the channel can't be built without the secret, the error is marked as
    // retryable. If it can, this one message goes out through it, and a trial still learns of the
    // secret.
    if (unread) {
      builder.logger.Error("can't read a secret of the contact point", "contactPoint", config.Name, "uid", config.UID,
                           "err", *unread);
      if (!built) {
        return alertmanager::notify::Retryable(errors::Format("failed to decrypt secure settings: %w", *unread));
      }
      channels::ReportToTrial(ctx, errors::Format("failed to decrypt secure settings: %w", *unread));
      return std::shared_ptr(std::move(*built));
    }
    const std::lock_guard lock(mutex);
    // Reached only when no secret was unreadable. A failure here returns before the assignment, so
    // `complete` stays null and the next notification builds again.
    complete = TRY(std::move(built));
    return complete;
  }

  const ContactPointBuilder builder;
  const definitions::PostableZephrinReceiver config;
  const std::shared_ptr<const channels::Environment> environment;

  std::mutex mutex;
  std::shared_ptr<channels::NotificationChannel> complete;  ///< Once all secrets have been read.
};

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
  std::optional<Error> unread;
  auto built = TryBuild(Context::Background(), config, environment, unread);
  // Looks at the secrets before the result. A channel built without a secret would lack it for
  // good, and a failed build may be due only to the missing secret, so neither result is used.
  if (unread) {
    return std::make_unique<LateContactPoint>(*this, config, environment);
  }
  return TRY_OR(std::move(built), errors::Of(InvalidReceiverError{error}));
}

// Sets `unread` only when decryption fails. It can be set although the build succeeds, so callers
// must check both.
Result<std::unique_ptr<channels::NotificationChannel>> ContactPointBuilder::TryBuild(
    const Context& ctx, const definitions::PostableZephrinReceiver& config,
    const std::shared_ptr<const channels::Environment>& environment, std::optional<Error>& unread) const {
  encryption::SecureJsonData secureSettings;
  for (const auto& [name, value] : config.SecureSettings) {
    // Stored values are encrypted and then Base64-encoded; only the encoding is removed here. Text
    // that isn't Base64 is an ordinary error and leaves `unread` unset, because trying again can't
    // help.
    secureSettings[name] = ToBytes(TRY_OR(crypto::Base64Decode(value), errors::New("failed to decode secure setting")));
  }
  if (config.Settings.IsZero()) {
    return errors::New("no settings supplied");
  }
  const channels::FactoryFunc factory = channels::Factory(config.Type);
  if (factory == nullptr) {
    return errors::Format("notifier %s is not supported", config.Type);
  }
  // Refers to `ctx` and `unread` of this call, so the factory may use it only while it builds. If
  // several secrets fail, the last error remains.
  const auto decrypt = [&](const encryption::SecureJsonData& values, const std::string& key,
                           std::string_view fallback) {
    return encryption::DecryptOne(values, key, fallback, [&](std::string_view value) {
      Result<std::string> plain = services.Secrets.Decrypt(ctx, value);
      // A value that looks empty holds no secret that could be missed, so failing to decrypt it
      // doesn't delay the contact point.
      if (!plain && !secrets::LooksEmpty(value)) {
        unread = plain.Err();
      }
      return plain;
    });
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
    const std::shared_ptr<const channels::Environment>& environment, const IsStored& isStored) const {
  std::map<std::string, alertmanager::notify::Receiver> built;
  for (const definitions::PostableApiReceiver& receiver : receivers) {
    alertmanager::notify::Receiver& target = built[receiver.Name];
    target.Name = receiver.Name;
    for (const definitions::PostableZephrinReceiver& config : receiver.ZephrinManagedReceivers) {
      Result<std::unique_ptr<channels::NotificationChannel>> contactPoint = Build(config, environment);
      // Only what is stored already gets this leniency; a new contact point that can't be built
      // fails the whole call in `TRY` below. The error is logged first, because the assignment
      // discards it.
      if (!contactPoint && isStored(config)) {
        logger.Error("can't build the contact point", "contactPoint", config.Name, "uid", config.UID, "err",
                     contactPoint.Err());
        contactPoint = std::make_unique<LateContactPoint>(*this, config, environment);
      }
      // The index is the number of integrations before this one. It goes on across receivers of
      // one name: two contact points and then one more get 0, 1 and 2.
      target.Integrations.push_back(std::make_unique<alertmanager::notify::Integration>(
          TRY(std::move(contactPoint)), config.Type, int(target.Integrations.size())));
    }
  }
  return built;
}

}  // namespace lumeris::ngalert::notifier
