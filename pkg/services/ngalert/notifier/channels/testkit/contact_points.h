#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"
#include "pkg/services/ngalert/store/images.h"
#include "pkg/services/notifications/testkit/peer.h"

namespace lumeris::ngalert::channels::testkit {

using notifications::testkit::Call;
using notifications::testkit::PeerAnswer;

/// Contact points of any kind, and a peer that records what they send.
///
///   TEST_F(ContactPointTest, ...) {
///     AddAlert({{"alertname", "Hot"}});
///     EXPECT_OK(Notify("webhook", R"({"url":"{peer}/hook"})"));
///     EXPECT_EQ(Calls.Poll()->Target, "/hook");
class ContactPointTest : public testing::Test,
                         protected notifications::testkit::RecordingPeer,
                         private store::ImageStore {
 protected:
  ContactPointTest();

  /// "{peer}" in settings and secrets stands for the peer's URL.
  Result<std::unique_ptr<NotificationChannel>> Build(std::string_view kind, std::string_view settings,
                                                     const std::map<std::string, std::string>& secrets = {});

  /// Notifies of `Alerts`, which are the group {alertname="Hot"} of the receiver "ops", with the key "key".
  Result<> Notify(std::string_view kind, std::string_view settings,
                  const std::map<std::string, std::string>& secrets = {});

  /// One that began a minute ago.
  void AddAlert(alertmanager::types::LabelSet labels, alertmanager::types::LabelSet annotations = {},
                Duration endsIn = 1h);

  const lumeris::testkit::LogCapture Log;
  lumeris::testkit::ManualClock Clock;
  alertmanager::types::AlertSlice Alerts;
  std::map<std::string, models::Image, std::less<>> Images;  ///< By their tokens.

 private:
  Result<models::Image> GetImage(const Context& ctx, std::string_view token) override;

  const http::Client client;
  std::shared_ptr<const Environment> environment;
};

}  // namespace lumeris::ngalert::channels::testkit
