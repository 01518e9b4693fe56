#include "pkg/services/ngalert/notifier/notifierimpl/registry.h"

#include "alertmanager/silence/silencepb/silence.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/ngalert/definitions/alertmanager_answers.h"
#include "pkg/services/ngalert/notifier/notifierimpl/org_alertmanager.h"
#include "pkg/services/ngalert/notifier/testkit/alertmanagers.h"

namespace lumeris::ngalert::notifier {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class RegistryTest : public testkit::AlertmanagersTest {
 protected:
  std::string Stored() { return MUST(store.GetLatestAlertmanagerConfiguration(ctx, 1)).AlertmanagerConfiguration; }

  std::string Shown() const {
    return MUST(json::Marshal(MUST(Alertmanagers->GetAlertmanagerConfiguration(ctx, 1)).AlertmanagerConfig.Receivers));
  }

  std::string DataOf(int64_t orgID, std::string_view file) const {
    return text::Format("%s/alerting/%d/%s", Data.Path(), orgID, file);
  }
};
ON_ALL_DATABASES(RegistryTest);

TEST_P(RegistryTest, ARestartRepeatsNoNotificationAndKeepsSilences) {
  ASSERT_OK(ApplyWebhook());
  ASSERT_OK(Put({{"alertname", "A"}}));
  EXPECT_EQ(NextCall(), "firing A");

  alertmanager::models::PostableSilence silence;
  silence.Silence = {.Comment = "c",
                     .CreatedBy = "ann",
                     .EndsAt = Time(tasks::Clock::System().Now() + 1h),
                     .Matchers = {{{.Name = "my-label", .Value = "x"}}},
                     .StartsAt = Time(tasks::Clock::System().Now())};
  const std::string id = MUST(Own().CreateSilence(ctx, silence));

  Start();
  EXPECT_OK(Own().GetSilence(id));
  ASSERT_OK(Put({{"alertname", "A"}}));
  ASSERT_OK(Put({{"alertname", "Silenced"}, {"my-label", "x"}}));
  ASSERT_OK(Put({{"alertname", "B"}}));
  EXPECT_EQ(NextCall(), "firing B");
  ASSERT_OK(Put({{"alertname", "A"}}, false));
  EXPECT_EQ(NextCall(), "resolved A");
}

TEST_P(RegistryTest, ARestartNeedsNoRoomOnTheDisk) {
  ASSERT_OK(ApplyWebhook());
  ASSERT_OK(Put({{"alertname", "A"}}));
  EXPECT_EQ(NextCall(), "firing A");
  Stop();
  for (const std::string_view file : {NotificationLogFilename, std::string_view("__default__.tmpl")}) {
    ASSERT_OK(os::RemoveAll(DataOf(1, file)));
    ASSERT_OK(os::MakeDirectories(DataOf(1, file)));  // No file can be written in its place.
  }

  Start();
  EXPECT_THAT(Log.Find("error writing file"), testing::SizeIs(1));
  EXPECT_THAT(Log.Find("can't write the template files"), testing::SizeIs(1));
  ASSERT_OK(Put({{"alertname", "A"}}));
  ASSERT_OK(Put({{"alertname", "B"}}));
  EXPECT_EQ(NextCall(), "firing B");
  ASSERT_OK(Put({{"alertname", "A"}}, false));
  EXPECT_EQ(NextCall(), "resolved A");
}

TEST_P(RegistryTest, RunBeginsWithTheLatestStoredConfiguration) {
  ASSERT_OK(store.SaveAlertmanagerConfigurationWithCallback(
      ctx,
      {.AlertmanagerConfiguration = Expanded(text::Concat(
           R"({"alertmanager_config":{"route":{"receiver":"ops","group_wait":"0s"},)", WebhookReceiver, "}}")),
       .ConfigurationVersion = "v1",
       .OrgID = 1},
      {}));
  ASSERT_OK(Put({{"alertname", "A"}}));
  tasks::Group running(ctx);
  running.Start([this](const Context& task) { return Alertmanagers->Run(task); });
  EXPECT_EQ(NextCall(), "firing A");
  running.Cancel();
  EXPECT_OK(running.Wait());
}

TEST_P(RegistryTest, ARefusedConfigurationChangesNothing) {
  ASSERT_OK(ApplyWebhook());
  const std::string before = Stored();
  const Result<> refused =
      Apply(R"("receivers":[{"name":"ops","zephrin_managed_receiver_configs":[{"type":"Pigeon","settings":{}}]}])");
  EXPECT_FAILS(refused,
               "failed to save and apply Alertmanager configuration: failed to build integration map: the receiver is "
               "invalid: notifier Pigeon is not supported");
  EXPECT_TRUE(refused.Err().As<AlertmanagerConfigRejectedError>());
  EXPECT_FAILS(Apply(R"("receivers":[{"name":"ops","zephrin_managed_receiver_configs":[{"uid":"x"}]}])"),
               "unknown receiver: x");
  for (const auto& [templates, message] :
       {std::pair(R"("a":"","b/c":"")", "template file name 'b/c' is not valid"),
        std::pair(R"("a":"","b":"{{ nothing }}")", "template: b:1: function \"nothing\" not defined")}) {
    EXPECT_FAILS(Apply(text::Concat(WebhookReceiver, R"(},"template_files":{)", templates)),
                 text::Concat("failed to save and apply Alertmanager configuration: ", message));
  }
  EXPECT_EQ(MUST(os::ReadNames(DataOf(1, ""))), std::vector<std::string>{"__default__.tmpl"});
  EXPECT_EQ(Stored(), before);
  MUST(Alertmanagers->LoadAndSyncAlertmanagersForOrgs(ctx));
  ASSERT_OK(Put({{"alertname", "A"}}));
  EXPECT_EQ(NextCall(), "firing A");
}

TEST_P(RegistryTest, ASynchronisationDoesNotUndoASave) {
  const models::AlertConfiguration before = MUST(store.GetLatestAlertmanagerConfiguration(ctx, 1));
  ASSERT_OK(ApplyWebhook());
  const lumeris::testkit::LogCapture log;
  ASSERT_OK(dynamic_cast<OrgAlertmanager&>(Own()).ApplyConfig(ctx, before));
  EXPECT_EQ(Own().GetReceivers().at(0).Name, "ops");
  // Nor does it apply the same again, for then all groups would begin anew.
  EXPECT_EQ(log.CountLinesWith("neither config nor template have changed"), 1);
}

TEST_P(RegistryTest, SecretsStayWithoutBeingShown) {
  constexpr std::string_view Format =
      R"("receivers":[{"name":"ops","zephrin_managed_receiver_configs":[{%s"name":"hook","type":"webhook",)"
      R"("settings":{"url":"{peer}"}%s}]}])";
  ASSERT_OK(Apply(text::Format(Format, "", R"(,"secureSettings":{"password":"secret","empty":""})")));
  EXPECT_THAT(Stored(), Not(HasSubstr("secret\"")));
  EXPECT_THAT(Shown(), AllOf(HasSubstr(R"("secureFields":{"password":true})"), Not(HasSubstr("secret\""))));

  const std::string uid = MUST(Alertmanagers->GetAlertmanagerConfiguration(ctx, 1))
                              .AlertmanagerConfig.Receivers[0]
                              .ZephrinManagedReceivers[0]
                              .UID;
  const std::string before = Shown();
  ASSERT_OK(Apply(text::Format(Format, text::Format(R"("uid":"%s",)", uid), "")));
  EXPECT_EQ(Shown(), before);
  const definitions::GettableStatus status = Own().GetStatus();
  EXPECT_THAT(status.Config.Receivers[0].ZephrinManagedReceivers[0].SecureSettings, IsEmpty());

  // A contact point without a uid is a new one, even if one without a uid is stored.
  ASSERT_OK(store.SaveAlertmanagerConfigurationWithCallback(
      ctx, {.AlertmanagerConfiguration = text::ReplaceAll(Stored(), uid, ""), .ConfigurationVersion = "v1", .OrgID = 1},
      {}));
  ASSERT_OK(Apply(text::Format(Format, "", "")));
  EXPECT_THAT(Shown(), HasSubstr(R"("secureFields":{})"));
}

TEST_P(RegistryTest, KeepsTheSilencesThatAnUpgradeLeaves) {
  alertmanager::silencepb::MeshSilence silence{.Silence = {{.Id = "s", .Matchers = {{.Name = "a", .Pattern = "b"}}}}};
  silence.Silence->StartsAt = tasks::Clock::System().Now();
  silence.Silence->EndsAt = silence.ExpiresAt = tasks::Clock::System().Now() + 1h;
  const std::string state = MUST(alertmanager::silencepb::MarshalState({{"s", silence}}));

  Orgs = {1, 2, 3};
  ASSERT_OK(os::MakeDirectories(DataOf(2, "")));
  ASSERT_OK(os::WriteFile(DataOf(2, "silences"), state));
  ASSERT_OK(os::MakeDirectories(DataOf(3, "")));
  ASSERT_OK(os::WriteFile(DataOf(3, "silences"), "{{ define \"a\" }}b{{ end }}"));
  MUST(Alertmanagers->LoadAndSyncAlertmanagersForOrgs(ctx));

  // The file is gone, so a server that is killed now must find the silences elsewhere.
  EXPECT_FAILS(os::Stat(DataOf(2, "silences")), testing::_);
  EXPECT_TRUE(MUST(console.Services().KVStore->Get(ctx, 2, "alertmanager", "silences")));
  EXPECT_OK(MUST(Alertmanagers->AlertmanagerFor(2))->GetSilence("s"));
  EXPECT_THAT(MUST(MUST(Alertmanagers->AlertmanagerFor(3))->ListSilences(ctx, {})), IsEmpty());
}

TEST_P(RegistryTest, SavingSilencesKeepsThoseOfOtherServers) {
  const log::Logger logger = log::New("other");
  prom::Registry metrics;
  const auto other =
      MUST(alertmanager::silence::Silences::New({.Retention = 1h}, logger, metrics, tasks::Clock::System()));
  const Time now = tasks::Clock::System().Now();
  const std::string theirs =
      MUST(other->Set({.Matchers = {{.Name = "a", .Pattern = "b"}}, .StartsAt = now, .EndsAt = now + 1h}));
  alertmanager::models::PostableSilence silence;
  silence.Silence = {
      .Comment = "", .CreatedBy = "", .EndsAt = now + 1h, .Matchers = {{{.Name = "a", .Value = "c"}}}, .StartsAt = now};
  const std::string ours = MUST(Own().CreateSilence(ctx, silence));
  const FileStore files(1, *console.Services().KVStore, Data.Path());
  MUST(files.Persist(ctx, SilencesFilename, *other));

  Start();
  EXPECT_OK(Own().GetSilence(ours));
  EXPECT_OK(Own().GetSilence(theirs));
  // A saved state that can't be read holds up nobody.
  MUST(console.Services().KVStore->Set(ctx, 1, KVNamespace, SilencesFilename, "?"));
  Start();
  EXPECT_OK(Own().GetSilence(theirs));
}

TEST_P(RegistryTest, StartsAndStopsAlertManagersWithTheirOrganisations) {
  Orgs = {1, 2};
  MUST(Alertmanagers->LoadAndSyncAlertmanagersForOrgs(ctx));
  EXPECT_OK(Alertmanagers->AlertmanagerFor(2));
  EXPECT_TRUE(MUST(store.GetLatestAlertmanagerConfiguration(ctx, 2)).Default);

  Start();  // This has saved the state of both.
  kvstore::KVStore& saved = *console.Services().KVStore;
  OrgsAreUnknown = true;
  EXPECT_FAILS(Alertmanagers->LoadAndSyncAlertmanagersForOrgs(ctx), "no database");
  EXPECT_OK(Alertmanagers->AlertmanagerFor(2));
  EXPECT_TRUE(MUST(saved.Get(ctx, 2, "alertmanager", "silences")));

  OrgsAreUnknown = false;
  Orgs = {1};
  ASSERT_OK(os::WriteFile(DataOf(1, "../note"), "a"));
  MUST(Alertmanagers->LoadAndSyncAlertmanagersForOrgs(ctx));
  EXPECT_FAILS(Alertmanagers->AlertmanagerFor(2), ErrOrgAlertmanagerMissing);
  EXPECT_FALSE(MUST(saved.Get(ctx, 2, "alertmanager", "silences")));
  EXPECT_EQ(MUST(os::ReadNames(DataOf(1, ".."))), (std::vector<std::string>{"1", "note"}));
  EXPECT_TRUE(MUST(saved.Get(ctx, 1, "alertmanager", "silences")));

  // A new server whose `disabled_orgs` names all organisations leaves alone what the other servers have saved.
  Stop();
  ASSERT_OK(os::RemoveAll(Data / "alerting"));
  Orgs = {};
  Start();
  EXPECT_TRUE(MUST(saved.Get(ctx, 1, "alertmanager", "silences")));
}

TEST_P(RegistryTest, ReceiversOfOneNameAreOne) {
  ASSERT_OK(Apply(R"("receivers":[{"name":"ops","zephrin_managed_receiver_configs":[)"
                  R"({"type":"webhook","settings":{"url":"{peer}"}}]},)"
                  R"({"name":"ops","zephrin_managed_receiver_configs":[)"
                  R"({"type":"webhook","disableResolveMessage":true,"settings":{"url":"{peer}"}}]},{"name":"idle"}])"));
  ASSERT_OK(Put({{"alertname", "A"}}));
  EXPECT_EQ(NextCall(), "firing A");
  EXPECT_EQ(NextCall(), "firing A");
  const std::vector<alertmanager::models::Receiver> receivers = Own().GetReceivers();
  EXPECT_EQ(receivers[0].Name, "idle");
  EXPECT_EQ(receivers[0].Active, false);
  EXPECT_EQ(receivers[1].Active, true);
  ASSERT_EQ(receivers[1].Integrations->size(), 2u);
  EXPECT_EQ(receivers[1].Integrations->at(1).SendResolved, false);
}

}  // namespace
}  // namespace lumeris::ngalert::notifier
