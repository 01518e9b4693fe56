/*
 * Stands between callers and the channel store: it checks uids, encrypts secrets and tries to
 * build the channel's notifier. Commands bring secure settings in plain text, and the store is
 * handed them encrypted with the configured key. Creating and updating by id build the notifier
 * before they write, so settings it refuses are not saved; an update by uid looks the channel up
 * and writes through the same store method. A trial builds the notifier in the same way and sends
 * a made-up alert through it, without saving the channel.
 */
#include "pkg/services/alerting/channelsimpl/service.h"

#include "base/crypto/random.h"
#include "base/tasks/clock.h"
#include "pkg/services/alerting/channelsimpl/store.h"
#include "pkg/services/alerting/eval_context.h"
#include "pkg/services/alerting/notifications.h"
#include "pkg/services/alerting/notifier.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/encryption/encryption.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/shortid.h"

namespace lumeris::alerting {
namespace {

using encryption::PlainJsonData;
using encryption::SecureJsonData;
using models::AlertNotification;
using FoundChannel = ChannelStore::FoundChannel;

// An empty uid passes: the store then generates one for a new channel and keeps the old one in an
// update.
Result<> CheckUid(std::string_view uid) {
  if (util::IsShortUIDTooLong(uid)) {
    return errors::Of(ValidationError{.Reason = "Invalid UID: Must be 40 characters or less"});
  }
  return {};
}

/// The alert that is sent when a user tries a channel out.
EvalContext CreateTestEvalContext(const Time& now, const std::string& appURL) {
  // Drawn below INT64_MAX, so the cast cannot give a negative id. Two trials get different ids,
  // save for a coincidence.
  const Rule rule{.ID = static_cast<int64_t>(crypto::RandomBelow(INT64_MAX)),
                  .DashboardID = 1,
                  .PanelID = 1,
                  .Name = "Test notification",
                  .Message = "Someone is testing the alert notification within Ardentix lumeris Tessaly.",
                  .State = models::AlertStateAlerting};
  EvalContext evaluation(rule, now, appURL, nullptr);
  evaluation.IsTestRun = true;
  evaluation.Firing = true;
  evaluation.Error = errors::New("this is only a test");
  // Fixed values, so that the message has some measurements to show.
  evaluation.EvalMatches = {{.Value = null::FloatFrom(100), .Metric = "High value"},
                            {.Value = null::FloatFrom(200), .Metric = "Higher Value"}};
  return evaluation;
}

// Has no state of its own besides the references to the services it uses and a logger.
class ChannelService final : public AlertNotificationService {
 public:
  explicit ChannelService(const ChannelServices& uses) : uses(uses) {}

  Result<std::vector<AlertNotification>> GetAllAlertNotifications(const Context& ctx, int64_t orgID) override {
    return uses.Store.GetAll(ctx, orgID);
  }

  // Finding nothing is an empty result, not an error. An id of 0 or an empty name does not
  // restrict the search.
  Result<FoundChannel> GetAlertNotifications(const Context& ctx, const GetAlertNotificationsQuery& query) override {
    return uses.Store.Get(ctx, query.OrgId, query.Id, query.Name);
  }

  Result<FoundChannel> GetAlertNotificationsWithUid(const Context& ctx,
                                                    const GetAlertNotificationsWithUidQuery& query) override {
    return uses.Store.GetByUid(ctx, query.OrgId, query.Uid);
  }

  Result<> CheckSettings(const Context& ctx, const models::CreateAlertNotificationCommand& command) override {
    TRY(CheckUid(command.Uid));
    // No id is passed on, so the secrets given here must be enough for the notifier. The notifier
    // itself is thrown away; what counts is whether it could be made.
    return CreateNotifier(ctx, {.Name = command.Name, .Type = command.Type, .Settings = command.Settings},
                          command.SecureSettings)
        .Status();
  }

  Result<AlertNotification> CreateAlertNotificationCommand(
      const Context& ctx, const models::CreateAlertNotificationCommand& command) override {
    TRY(CheckSettings(ctx, command));
    // Encrypts once more, because CreateNotifier keeps its encrypted settings in its own copy of
    // the channel.
    return uses.Store.Create(ctx, command, TRY(Encrypt(ctx, command.SecureSettings)));
  }

  Result<> UpdateAlertNotification(const Context& ctx, const models::UpdateAlertNotificationCommand& command) override {
    TRY(CheckUid(command.Uid));
    // With the id, secrets the command leaves out are read from the stored channel, so a user need
    // not type a password again to pass the check. An id that is not in the organisation ends
    // here.
    TRY(CreateNotifier(ctx,
                       {.Id = command.Id,
                        .OrgId = command.OrgId,
                        .Name = command.Name,
                        .Type = command.Type,
                        .Settings = command.Settings},
                       command.SecureSettings));
    return uses.Store.Update(ctx, command, TRY(Encrypt(ctx, command.SecureSettings)));
  }

  Result<> UpdateAlertNotificationWithUid(const Context& ctx,
                                          const models::UpdateAlertNotificationWithUidCommand& command) override {
    // Both uids are checked before the store is asked, so one that is too long is reported even if
    // the channel does not exist.
    TRY(CheckUid(command.Uid));
    TRY(CheckUid(command.NewUid));
    const SecureJsonData encrypted = TRY(Encrypt(ctx, command.SecureSettings));
    const AlertNotification channel = TRY(Stored(ctx, command.OrgId, command.Uid));
    // Becomes an update by id, with the new uid in the place of the uid. If it is empty, the
    // channel keeps the one it has. The lookup was a separate session: should the channel be
    // deleted in between, the store reports it as not found.
    return uses.Store.Update(ctx,
                             {.Id = channel.Id,
                              .Uid = command.NewUid,
                              .Name = command.Name,
                              .Type = command.Type,
                              .SendReminder = command.SendReminder,
                              .DisableResolveMessage = command.DisableResolveMessage,
                              .Frequency = command.Frequency,
                              .IsDefault = command.IsDefault,
                              .Settings = command.Settings,
                              .OrgId = command.OrgId},
                             encrypted);
  }

  Result<> DeleteAlertNotification(const Context& ctx, const DeleteAlertNotificationCommand& command) override {
    return uses.Store.Delete(ctx, command.OrgId, command.Id);
  }

  // Returns the id, which a caller that knows just the uid could not tell after the deletion.
  Result<int64_t> DeleteAlertNotificationWithUid(const Context& ctx,
                                                 const DeleteAlertNotificationWithUidCommand& command) override {
    const int64_t id = TRY(Stored(ctx, command.OrgId, command.Uid)).Id;
    TRY(uses.Store.Delete(ctx, command.OrgId, id));
    return id;
  }

  Result<> HandleNotificationTestCommand(const Context& ctx, const NotificationTestCommand& command) override {
    // An id of 0 tries out a channel that is not saved yet, with the given secrets alone. With an
    // id, the stored secrets fill the gaps.
    const std::unique_ptr<Notifier> notifier = TRY(CreateNotifier(ctx,
                                                                  {.Id = command.ID,
                                                                   .OrgId = command.OrgID,
                                                                   .Name = command.Name,
                                                                   .Type = command.Type,
                                                                   .Settings = command.Settings},
                                                                  command.SecureSettings));
    // An error from sending is the answer to the user, so it is returned as it is.
    return SendNotification(ctx, *notifier, CreateTestEvalContext(uses.Clock.Now(), uses.Cfg.AppURL), uses.Metrics);
  }

 private:
  // Turns the store's empty result into an error, for callers that cannot go on without the
  // channel.
  Result<AlertNotification> Stored(const Context& ctx, int64_t orgID, const std::string& uid) const {
    FoundChannel channel = TRY(uses.Store.GetByUid(ctx, orgID, uid));
    if (!channel) {
      return models::ErrAlertNotificationNotFound;
    }
    return std::move(*channel);
  }

  // Must use the same key as the decryption in CreateNotifier, or stored secrets could not be read
  // back.
  Result<SecureJsonData> Encrypt(const Context& ctx, const PlainJsonData& settings) const {
    return uses.Encryption.EncryptJsonData(ctx, settings, uses.Cfg.SecretKey);
  }

  /// The notifier of a channel, which is stored already if it has an id: then its secure settings fill in those that
  /// are not given.
  Result<std::unique_ptr<Notifier>> CreateNotifier(const Context& ctx, AlertNotification channel,
                                                   PlainJsonData secureSettings) const {
    // Ids of stored channels are positive; 0 means that there is nothing to look up.
    if (channel.Id > 0) {
      const FoundChannel stored = TRY(uses.Store.Get(ctx, channel.OrgId, channel.Id));
      if (!stored) {
        // Gives the user a readable text and keeps the known error as the cause, so that callers
        // can still test for it.
        return errors::New("unable to find the alert notification", models::ErrAlertNotificationNotFound);
      }
      // A merge leaves keys that are present alone, so given values win. With "secret" stored, a
      // given password of "" stays empty, and leaving the password out yields "secret".
      secureSettings.merge(TRY(uses.Encryption.DecryptJsonData(ctx, stored->SecureSettings, uses.Cfg.SecretKey)));
    }
    // The notifier expects its channel as the store would hold it, with encrypted secrets, so the
    // merged ones are encrypted again.
    channel.SecureSettings = TRY(Encrypt(ctx, secureSettings));
    Result<std::unique_ptr<Notifier>> notifier = uses.Notifiers.InitNotifier(ctx, channel);
    if (!notifier) {
      // Logged here for the operator and still returned, so the caller decides what the user sees.
      logger.Error("Failed to create notifier", "error", notifier.Err());
    }
    return notifier;
  }

  const ChannelServices uses;
  const log::Logger logger = log::New("alerting.testnotification");
};

}  // namespace

// The service copies the struct, but its members are references: what they refer to must outlive
// the service.
std::unique_ptr<AlertNotificationService> ProvideAlertNotificationService(const ChannelServices& uses) {
  return std::make_unique<ChannelService>(uses);
}

}  // namespace lumeris::alerting
