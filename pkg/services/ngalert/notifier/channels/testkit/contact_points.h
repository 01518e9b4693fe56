#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/http/testkit/test_server.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"
#include "pkg/services/ngalert/store/images.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels::testkit {

struct Call {
  std::string Method;
  std::string Target;  ///< Path and query, as they were sent.
  http::Header Header;
  std::string Body;
};

struct PeerAnswer {
  int Status = 200;
  std::string Body;
};

/// Contact points of any kind, and a peer that records what they send.
///
///   TEST_F(ContactPointTest, ...) {
///     AddAlert({{"alertname", "Hot"}});
///     EXPECT_OK(Notify("webhook", R"({"url":"{peer}/hook"})"));
///     EXPECT_EQ(Calls.Poll()->Target, "/hook");
class ContactPointTest : public testing::Test, private notifications::Service, private store::ImageStore {
 protected:
  ContactPointTest();

  /// "{peer}" in settings and secrets stands for the peer's URL.
  Result<std::unique_ptr<NotificationChannel>> Build(std::string_view kind, std::string_view settings,
                                                     const std::map<std::string, std::string>& secrets = {});

  /// Tells of `Alerts`, which are the group {alertname="Hot"} of the receiver "ops", with the key "key".
  Result<> Notify(std::string_view kind, std::string_view settings,
                  const std::map<std::string, std::string>& secrets = {});

  /// One that began a minute ago.
  void AddAlert(alertmanager::types::LabelSet labels, alertmanager::types::LabelSet annotations = {},
                Duration endsIn = 1h);

  const lumeris::testkit::LogCapture Log;
  lumeris::testkit::ManualClock Clock;
  alertmanager::types::AlertSlice Alerts;
  std::map<std::string, models::Image, std::less<>> Images;  ///< By their tokens.
  std::vector<lumeris::models::SendEmailCommandSync> Mails;
  tasks::Queue<PeerAnswer> Answers{100};  ///< For the next calls; after them 200 without a body.
  tasks::Queue<Call> Calls{100};

 private:
  Result<> SendEmailCommandHandler(const Context& ctx, const lumeris::models::SendEmailCommand& command) override;
  Result<> SendEmailCommandHandlerSync(const Context& ctx,
                                       const lumeris::models::SendEmailCommandSync& command) override;
  Result<> SendWebhookSync(const Context& ctx, const lumeris::models::SendWebhookSync& command) override;
  Result<models::Image> GetImage(const Context& ctx, std::string_view token) override;

  void Serve(http::ResponseWriter& writer, http::Request& request);

  const http::Client webhookClient;
  const http::Client client;
  http::testkit::TestServer peer;
  const setting::NotificationServicesSettings services;
  std::shared_ptr<const Environment> environment;
};

}  // namespace lumeris::ngalert::channels::testkit
