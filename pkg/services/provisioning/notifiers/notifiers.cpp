#include "pkg/services/provisioning/notifiers/notifiers.h"

#include "base/text/path.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/alerting/notifications.h"
#include "pkg/services/provisioning/notifiers/config.h"
#include "pkg/services/provisioning/utils/conflicts.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/utils/orgs.h"
#include "pkg/services/provisioning/utils/passed_over.h"

namespace lumeris::provisioning::notifiers {
namespace {

using models::CreateAlertNotificationCommand;
using models::ErrAlertNotificationNotFound;
using models::ErrAlertNotificationWithSameUIDExists;
using models::UpdateAlertNotificationWithUidCommand;

/// The command that creates or updates an entry's channel.
template <class Command>
Command CommandOf(const NotificationFromConfig& entry) {
  Command command;
  command.Uid = entry.UID;
  command.OrgId = entry.OrgID;
  command.Name = entry.Name;
  command.Type = entry.Type;
  command.SendReminder = entry.SendReminder;
  command.DisableResolveMessage = entry.DisableResolveMessage;
  command.Frequency = entry.Frequency;
  command.IsDefault = entry.IsDefault;
  command.Settings = entry.Settings.IsNull() ? simplejson::New() : simplejson::NewFromAny(entry.Settings);
  command.SecureSettings = entry.SecureSettings;
  return command;
}

class NotificationProvisioner {
 public:
  explicit NotificationProvisioner(const Services& services) : services(services) {}

  Result<> ApplyChanges(const Context& ctx, std::string_view directory) const {
    utils::PassedOver passedOver;
    for (const NotificationsAsConfig& file : TRY(ReadConfig(ctx, directory, passedOver))) {
      for (const DeleteNotificationConfig& entry : file.DeleteNotifications) {
        if (const Result<> deleted = Delete(ctx, entry, file); !deleted) {
          TRY(passedOver.Note(utils::InEntry(file.Path, entry.Name, deleted.Err())));
        }
      }
      for (const NotificationFromConfig& entry : file.Notifications) {
        if (entry.OrgID != 0) {
          TRY_OR(Merge(ctx, entry), utils::InEntry(file.Path, entry.Name, error));
        }
      }
    }
    return passedOver.Outcome();
  }

 private:
  Result<std::vector<NotificationsAsConfig>> ReadConfig(const Context& ctx, std::string_view directory,
                                                        utils::PassedOver& passedOver) const {
    logger.Debug("Looking for alert notification provisioning files", "path", directory);
    std::vector<NotificationsAsConfig> files;
    const Result<std::vector<std::string>> paths = utils::ConfigFiles(directory);
    if (!paths) {
      logger.Error("Can't read alert notification provisioning files from directory", "path", directory, "error",
                   paths.Err());
      return files;
    }
    for (const std::string& path : *paths) {
      logger.Debug("Parsing alert notifications provisioning file", "path", directory, "file.Name",
                   lumeris::path::Base(path));
      const utils::File file = TRY(utils::ReadRegularFile(path));
      files.push_back(TRY_OR(ParseNotificationConfig(file.Content), errors::Format("%s: %w", path, error)));
      files.back().Path = path;
    }
    logger.Debug("Validating alert notifications");
    for (NotificationsAsConfig& file : files) {
      for (NotificationFromConfig& entry : file.Notifications) {
        if (const Result<> valid = Validate(ctx, entry); !valid) {
          TRY(passedOver.Note(
              errors::Format("%s: failed to provision %q notification: %w", file.Path, entry.Name, valid.Err())));
          entry.OrgID = 0;
        }
      }
    }
    return files;
  }

  /// Also finds out the organisation.
  Result<> Validate(const Context& ctx, NotificationFromConfig& entry) const {
    TRY(services.Manager.CheckSettings(ctx, CommandOf<CreateAlertNotificationCommand>(entry)));
    if (entry.OrgID > 0) {
      return utils::CheckOrgExists(ctx, services.Store, entry.OrgID);
    }
    entry.OrgID = TRY(utils::ResolveOrg(ctx, services.Store, entry.OrgID, entry.OrgName));
    return {};
  }

  Result<> Delete(const Context& ctx, const DeleteNotificationConfig& entry, const NotificationsAsConfig& file) const {
    const int64_t orgID = TRY(utils::ResolveOrg(ctx, services.Store, entry.OrgID, entry.OrgName));
    if (utils::IsSpared(orgID, entry.UID, file.Notifications, &NotificationFromConfig::UID)) {
      return {};
    }
    logger.Info("Deleting alert notification", "name", entry.Name, "uid", entry.UID);
    const Result<int64_t> deleted = services.Manager.DeleteAlertNotificationWithUid(ctx, {entry.UID, orgID});
    return deleted.Is(ErrAlertNotificationNotFound) ? Result<>() : deleted.Status();
  }

  Result<> Merge(const Context& ctx, const NotificationFromConfig& entry) const {
    return utils::ApplyDespiteConflicts(
        ctx, [&] { return CreateOrUpdate(ctx, entry); },
        [](const Error& error) {
          return error.Is(ErrAlertNotificationWithSameUIDExists) || error.Is(ErrAlertNotificationNotFound);
        });
  }

  Result<> CreateOrUpdate(const Context& ctx, const NotificationFromConfig& entry) const {
    if (TRY(services.Manager.GetAlertNotificationsWithUid(ctx, {entry.UID, entry.OrgID}))) {
      logger.Debug("updating alert notification from configuration", "name", entry.Name);
      return services.Manager.UpdateAlertNotificationWithUid(ctx,
                                                             CommandOf<UpdateAlertNotificationWithUidCommand>(entry));
    }
    logger.Debug("inserting alert notification from configuration", "name", entry.Name, "uid", entry.UID);
    return services.Manager.CreateAlertNotificationCommand(ctx, CommandOf<CreateAlertNotificationCommand>(entry))
        .Status();
  }

  const Services services;
  const log::Logger logger = log::New("provisioning.notifiers");
};

}  // namespace

Result<> Provision(const Context& ctx, std::string_view directory, const Services& services) {
  return NotificationProvisioner(services).ApplyChanges(ctx, directory);
}

}  // namespace lumeris::provisioning::notifiers
