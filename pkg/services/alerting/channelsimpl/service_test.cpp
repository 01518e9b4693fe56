/*
 * Drives the channel service with channels of the type "recorder", whose sent messages the test
 * kit keeps for inspection. Secrets are checked from both ends: the stored bytes must not show the
 * plain text, and a message sent on trial must carry the decrypted password. The other tests cover
 * what is refused before anything is stored, and the content of the made-up alert.
 */
#include "pkg/services/alerting/channelsimpl/service.h"

#include "pkg/server/testkit/console.h"
#include "pkg/services/alerting/testkit/channels.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting {
namespace {

using models::CreateAlertNotificationCommand;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testkit::SentMessage;

// The least a recorder accepts: without a url it cannot be made.
const simplejson::Json Settings = MUST(simplejson::NewJson(R"({"url":"http://localhost"})"));

class NotificationServiceTest : public ::testing::Test {
 protected:
  // A valid command, which tests spoil or save. The uid serves as the name too, so different uids
  // do not clash by name.
  static CreateAlertNotificationCommand Recorder(const std::string& uid) {
    return {.Uid = uid,
            .Name = uid,
            .Type = "recorder",
            .Settings = Settings,
            .SecureSettings = {{"password", "secret"}},
            .OrgId = 1};
  }

  /// What the channel sends when it is tried out with these secure settings.
  std::vector<SentMessage> Test(int64_t id, const std::map<std::string, std::string>& secureSettings = {}) {
    // An id of 0 stands for a channel that has not been saved.
    MUST(service.HandleNotificationTestCommand({}, {.OrgID = 1,
                                                    .ID = id,
                                                    .Name = "a",
                                                    .Type = "recorder",
                                                    .Settings = Settings,
                                                    .SecureSettings = secureSettings}));
    // The tests look at the first message after each trial, so this has to give what was sent
    // since the last call.
    return testkit::Channels::Sent();
  }

  // Must be declared before the channels, which are built from its services and destroyed before
  // it.
  lumeris::testkit::Console console;
  const testkit::Channels channels{console.Services()};
  AlertNotificationService& service = *channels.Service;
};

TEST_F(NotificationServiceTest, RefusesWhatCannotNotify) {
  // Each case breaks one field of a valid command. 41 characters is one more than a uid may have.
  const std::pair<std::function<void(CreateAlertNotificationCommand&)>, std::string> cases[] = {
      {[](auto& command) { command.Uid = std::string(41, 'a'); }, "Invalid UID: Must be 40 characters or less"},
      {[](auto& command) { command.Type = "pigeon"; }, R"(unsupported notification type "pigeon")"},
      {[](auto& command) { command.Settings = simplejson::New(); }, "Could not find url property in settings"},
  };
  for (const auto& [spoil, failure] : cases) {
    CreateAlertNotificationCommand command = Recorder("a");
    spoil(command);
    EXPECT_FAILS(service.CreateAlertNotificationCommand({}, command), HasSubstr(failure));
  }
  // None of the refused commands may have left a channel behind.
  EXPECT_THAT(MUST(service.GetAllAlertNotifications({}, 1)), IsEmpty());

  // 40 characters is the longest uid that is accepted.
  const int64_t id = MUST(service.CreateAlertNotificationCommand({}, Recorder(std::string(40, 'a')))).Id;
  // Leaves the settings out. Unlike secrets, they are not filled in from the stored channel, so
  // the url is missing.
  const models::UpdateAlertNotificationCommand update{.Id = id, .Name = "a", .Type = "recorder", .OrgId = 1};
  EXPECT_FAILS(service.UpdateAlertNotification({}, update), HasSubstr("Could not find url"));
  EXPECT_FAILS(service.UpdateAlertNotification({}, {.Id = 99, .OrgId = 1}), models::ErrAlertNotificationNotFound);
  // No channel has an empty uid, yet the complaint is about the new uid: it is checked before the
  // lookup.
  EXPECT_FAILS(service.UpdateAlertNotificationWithUid({}, {.NewUid = std::string(41, 'a'), .OrgId = 1}),
               HasSubstr("Invalid UID"));
}

TEST_F(NotificationServiceTest, KeepsSecretsEncrypted) {
  const models::AlertNotification created = MUST(service.CreateAlertNotificationCommand({}, Recorder("a")));
  const Bytes& stored = created.SecureSettings.at("password");
  EXPECT_THAT(std::string(stored.begin(), stored.end()), testing::Not(HasSubstr("secret")));
  // No password is given, so the stored one is decrypted and used.
  EXPECT_EQ(Test(created.Id).at(0).Password, "secret");
  // An empty password counts as given and is not replaced by the stored one.
  EXPECT_EQ(Test(created.Id, {{"password", ""}}).at(0).Password, "");
  // Without an id there is no stored channel to take the password from.
  EXPECT_EQ(Test(0).at(0).Password, "");

  // The new uid is left out, so the channel keeps the uid "a" and later calls still find it.
  const auto update = [&](const std::map<std::string, std::string>& secureSettings) {
    return service.UpdateAlertNotificationWithUid({}, {.Name = "a",
                                                       .Type = "recorder",
                                                       .Settings = Settings,
                                                       .SecureSettings = secureSettings,
                                                       .Uid = "a",
                                                       .OrgId = 1});
  };
  // An update without secrets must not wipe the stored ones.
  ASSERT_OK(update({}));
  EXPECT_EQ(Test(created.Id).at(0).Password, "secret");
  ASSERT_OK(update({{"password", "new"}}));
  EXPECT_EQ(Test(created.Id).at(0).Password, "new");

  EXPECT_EQ(MUST(service.DeleteAlertNotificationWithUid({}, {"a", 1})), created.Id);
  EXPECT_FAILS(service.DeleteAlertNotificationWithUid({}, {"a", 1}), models::ErrAlertNotificationNotFound);
  // The update looks the uid up first, so it fails after the deletion instead of creating the
  // channel anew.
  EXPECT_FAILS(update({}), models::ErrAlertNotificationNotFound);
}

TEST_F(NotificationServiceTest, TriesAChannelOutWithAMadeUpAlert) {
  const SentMessage first = Test(0).at(0);
  const EvalContext& evaluation = first.Evaluation;
  EXPECT_TRUE(evaluation.IsTestRun && evaluation.Firing);
  EXPECT_EQ(MUST(evaluation.GetNotificationTitle()), "[Alerting] Test notification");
  EXPECT_EQ(evaluation.Rule.Message, "Someone is testing the alert notification within Ardentix lumeris Tessaly.");
  // For a test run the link leads to the application itself, as the made-up rule has no dashboard
  // to show.
  EXPECT_EQ(MUST(evaluation.GetRuleURL({})), console.Services().Cfg->AppURL);
  EXPECT_EQ(evaluation.Error->Text(), "this is only a test");
  ASSERT_THAT(evaluation.EvalMatches, SizeIs(2));
  // Values are printed with three decimals, so 100 becomes "100.000".
  EXPECT_EQ(evaluation.EvalMatches[0].Value.String(), "100.000");
  EXPECT_EQ(evaluation.EvalMatches[1].Value.String(), "200.000");
  // A second trial has to come from a different rule id.
  EXPECT_NE(Test(0).at(0).Evaluation.Rule.ID, evaluation.Rule.ID);

  // The recorder can be made with this password but refuses to send, which shows that errors from
  // sending reach the caller.
  EXPECT_FAILS(service.HandleNotificationTestCommand(
                   {}, {.Type = "recorder", .Settings = Settings, .SecureSettings = {{"password", "wrong"}}}),
               "refused");
  // Organisation 2 has no channel 1. The lookup fails before the missing settings could matter.
  EXPECT_FAILS(service.HandleNotificationTestCommand({}, {.OrgID = 2, .ID = 1, .Type = "recorder"}),
               "unable to find the alert notification");
}

}  // namespace
}  // namespace lumeris::alerting
