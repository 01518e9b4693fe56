#include "pkg/api/alerting/notifications.h"

#include "pkg/api/dtos/alerting.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/errors.h"
#include "pkg/services/alerting/notifications.h"
#include "pkg/services/alerting/notifiers.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/encryption/encryption.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using models::AlertNotification;
using models::ReqContext;
using response::Response;

constexpr std::string_view ListFailed = "Failed to get alert notifications";
constexpr std::string_view ReadingFailed = "Failed to get alert notification";
constexpr std::string_view CreationFailed = "Failed to create alert notification";
constexpr std::string_view UpdateFailed = "Failed to update alert notification";
constexpr std::string_view DeletionFailed = "Failed to delete alert notification";

/// `response::For`, with 400 for settings that are refused.
response::NormalResponse ForValidated(const Error& error, std::string_view message,
                                      std::initializer_list<response::Case> cases) {
  if (const auto* invalid = error.As<alerting::ValidationError>()) {
    return response::Error(http::StatusBadRequest, invalid->Text(), error);
  }
  return response::For(error, message, cases);
}

Response Shown(const Result<std::optional<AlertNotification>>& found, std::string_view failure) {
  if (!found) {
    return response::For(found.Err(), failure);
  }
  if (!*found) {
    return response::Error(http::StatusNotFound, "Alert notification not found");
  }
  return response::JSON(http::StatusOK, dtos::NewAlertNotification(**found));
}

const std::string& UIDParam(const ReqContext& c) {
  return request::Param(c, ":uid");
}

}  // namespace

void AlertNotificationsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireEditorRole;
  using middleware::RequireSignedIn;
  using routing::Wrap;
  using API = AlertNotificationsAPI;
  routes.Group(
      "/api",
      [&](routing::RouteRegister& api) {
        api.Get("/alert-notifiers",
                services.Cfg.UnifiedAlerting.IsEnabled() ? web::Handler(RequireSignedIn) : RequireEditorRole,
                Wrap(this, &API::GetAlertNotifiers));
        api.Get("/alert-notifications/lookup", Wrap(this, &API::GetAlertNotificationLookup));
        api.Group(
            "/alert-notifications",
            [&](routing::RouteRegister& channels) {
              channels.Get("/", Wrap(this, &API::GetAlertNotifications));
              channels.Post("/test", Wrap(this, &API::NotificationTest));
              channels.Post("/", Wrap(this, &API::CreateAlertNotification));
              channels.Put("/:notificationId", Wrap(this, &API::UpdateAlertNotification));
              channels.Get("/:notificationId", Wrap(this, &API::GetAlertNotificationByID));
              channels.Delete("/:notificationId", Wrap(this, &API::DeleteAlertNotification));
              channels.Get("/uid/:uid", Wrap(this, &API::GetAlertNotificationByUID));
              channels.Put("/uid/:uid", Wrap(this, &API::UpdateAlertNotificationByUID));
              channels.Delete("/uid/:uid", Wrap(this, &API::DeleteAlertNotificationByUID));
            },
            RequireEditorRole);
      },
      RequireSignedIn);
}

Response AlertNotificationsAPI::GetAlertNotifiers(ReqContext&) const {
  const bool isUnified = services.Cfg.UnifiedAlerting.IsEnabled();
  return response::JSON(http::StatusOK,
                        (isUnified ? services.UnifiedNotifiers : services.LegacyNotifiers).GetNotifiers());
}

Response AlertNotificationsAPI::GetAlertNotificationLookup(ReqContext& c) const {
  std::vector<dtos::AlertNotificationLookup> shown;
  for (const AlertNotification& channel :
       TRY_OR(services.Notifications.GetAllAlertNotifications(c.Ctx(), c.OrgID), response::For(error, ListFailed))) {
    shown.push_back({.Id = channel.Id,
                     .Uid = channel.Uid,
                     .Name = channel.Name,
                     .Type = channel.Type,
                     .IsDefault = channel.IsDefault});
  }
  return response::JSON(http::StatusOK, shown);
}

Response AlertNotificationsAPI::GetAlertNotifications(ReqContext& c) const {
  std::vector<dtos::AlertNotification> shown;
  for (const AlertNotification& channel :
       TRY_OR(services.Notifications.GetAllAlertNotifications(c.Ctx(), c.OrgID), response::For(error, ListFailed))) {
    shown.push_back(dtos::NewAlertNotification(channel));
  }
  return response::JSON(http::StatusOK, shown);
}

Response AlertNotificationsAPI::GetAlertNotificationByID(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":notificationId"));
  // The service doesn't filter by an id of 0.
  return Shown(id == 0 ? Found(std::nullopt)
                       : services.Notifications.GetAlertNotifications(c.Ctx(), {.Id = id, .OrgId = c.OrgID}),
               ListFailed);
}

Response AlertNotificationsAPI::GetAlertNotificationByUID(ReqContext& c) const {
  const std::string& uid = UIDParam(c);
  return Shown(
      uid.empty() ? Found(std::nullopt) : services.Notifications.GetAlertNotificationsWithUid(c.Ctx(), {uid, c.OrgID}),
      ListFailed);
}

Response AlertNotificationsAPI::CreateAlertNotification(ReqContext& c) const {
  auto command = TRY(request::Bound<models::CreateAlertNotificationCommand>(c));
  command.OrgId = c.OrgID;
  const AlertNotification created =
      TRY_OR(services.Notifications.CreateAlertNotificationCommand(c.Ctx(), command),
             ForValidated(error, CreationFailed,
                          {{models::ErrAlertNotificationWithSameNameExists, http::StatusConflict, CreationFailed},
                           {models::ErrAlertNotificationWithSameUIDExists, http::StatusConflict, CreationFailed}}));
  return response::JSON(http::StatusOK, dtos::NewAlertNotification(created));
}

Result<> AlertNotificationsAPI::FillWithSecureSettingsData(const Context& ctx, const Found& stored,
                                                           std::map<std::string, std::string>& settings) const {
  TRY(stored);
  if (*stored) {
    settings.merge(TRY(services.Encryption.DecryptJsonData(ctx, (*stored)->SecureSettings, services.Cfg.SecretKey)));
  }
  return {};
}

Response AlertNotificationsAPI::UpdateAlertNotification(ReqContext& c) const {
  auto command = TRY(request::Bound<models::UpdateAlertNotificationCommand>(c));
  command.OrgId = c.OrgID;
  const auto read = [&] {
    return services.Notifications.GetAlertNotifications(c.Ctx(), {.Id = command.Id, .OrgId = c.OrgID});
  };
  if (!command.SecureSettings.empty()) {
    TRY_OR(FillWithSecureSettingsData(c.Ctx(), read(), command.SecureSettings), response::For(error, UpdateFailed));
  }
  TRY_OR(services.Notifications.UpdateAlertNotification(c.Ctx(), command),
         ForValidated(error, UpdateFailed, {{models::ErrAlertNotificationNotFound, http::StatusNotFound, ""}}));
  return Shown(read(), ReadingFailed);
}

Response AlertNotificationsAPI::UpdateAlertNotificationByUID(ReqContext& c) const {
  auto command = TRY(request::Bound<models::UpdateAlertNotificationWithUidCommand>(c));
  command.Uid = UIDParam(c);
  command.OrgId = c.OrgID;
  const auto read = [&](const std::string& uid) {
    return services.Notifications.GetAlertNotificationsWithUid(c.Ctx(), {uid, c.OrgID});
  };
  if (!command.SecureSettings.empty()) {
    TRY_OR(FillWithSecureSettingsData(c.Ctx(), read(command.Uid), command.SecureSettings),
           response::For(error, UpdateFailed));
  }
  TRY_OR(services.Notifications.UpdateAlertNotificationWithUid(c.Ctx(), command),
         response::For(error, UpdateFailed,
                       {{models::ErrAlertNotificationNotFound, http::StatusNotFound, "", response::Cause::Dropped}}));
  return Shown(read(command.NewUid.empty() ? command.Uid : command.NewUid), ReadingFailed);
}

Response AlertNotificationsAPI::DeleteAlertNotification(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":notificationId"));
  TRY_OR(services.Notifications.DeleteAlertNotification(c.Ctx(), {id, c.OrgID}),
         response::For(error, DeletionFailed,
                       {{models::ErrAlertNotificationNotFound, http::StatusNotFound, "", response::Cause::Dropped}}));
  return response::Success("Notification deleted");
}

Response AlertNotificationsAPI::DeleteAlertNotificationByUID(ReqContext& c) const {
  const int64_t id = TRY_OR(
      services.Notifications.DeleteAlertNotificationWithUid(c.Ctx(), {UIDParam(c), c.OrgID}),
      response::For(error, DeletionFailed,
                    {{models::ErrAlertNotificationNotFound, http::StatusNotFound, "", response::Cause::Dropped}}));
  return response::JSON(http::StatusOK, json::Value::Object({{"message", "Notification deleted"}, {"id", id}}));
}

Response AlertNotificationsAPI::NotificationTest(ReqContext& c) const {
  const auto command = TRY(request::Bound<dtos::NotificationTestCommand>(c));
  TRY_OR(services.Notifications.HandleNotificationTestCommand(c.Ctx(), {.OrgID = c.OrgID,
                                                                        .ID = command.ID,
                                                                        .Name = command.Name,
                                                                        .Type = command.Type,
                                                                        .Settings = command.Settings,
                                                                        .SecureSettings = command.SecureSettings}),
         ForValidated(error, "Failed to send alert notifications",
                      {{models::ErrSmtpNotConfigured, http::StatusPreconditionFailed, ""}}));
  return response::Success("Test notification sent");
}

}  // namespace lumeris::api
