#pragma once

#include "pkg/services/ngalert/notifier/channels/factory.h"

// The factory of each kind. A failure is the reason alone; who was refused is added in the table behind `Factory`.
namespace lumeris::ngalert::channels {

Result<std::unique_ptr<NotificationChannel>> AlertmanagerFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> DingDingFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> DiscordFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> EmailFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> GoogleChatFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> KafkaFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> LineFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> OpsgenieFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> PagerdutyFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> PushoverFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> SensuGoFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> SlackFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> TeamsFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> TelegramFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> ThreemaFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> VictorOpsFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> WebHookFactory(const FactoryConfig& parts);
Result<std::unique_ptr<NotificationChannel>> WeComFactory(const FactoryConfig& parts);

}  // namespace lumeris::ngalert::channels
