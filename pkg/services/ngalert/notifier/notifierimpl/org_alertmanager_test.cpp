/*
 * Drives an organisation's alert manager through its public calls and checks what comes out at the
 * far end: query answers, log entries and the requests that reach local HTTP servers. Within a
 * test, later steps build on the alerts, silences and configurations that earlier ones left.
 * Notifications are sent in the background, so the tests wait for them on queues instead of
 * sleeping. A configuration can come in by two ways that differ: Apply checks it as a user's
 * input, while one saved straight to the store is loaded more leniently.
 */
#include "pkg/services/ngalert/notifier/notifierimpl/org_alertmanager.h"

#include <sys/fsuid.h>

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/regex/allowance.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/definitions/alertmanager_answers.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/notifier/receiver_tests.h"
#include "pkg/services/ngalert/notifier/testkit/alertmanagers.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::ngalert::notifier {
namespace {

using alertmanager::types::LabelSet;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::UnorderedElementsAre;

class OrgAlertmanagerTest : public testkit::AlertmanagersTest {
 protected:
  /// The names of the alerts that a query lists.
  std::string List(const AlertsQuery& query = {}) const {
    std::vector<std::string> names;
    for (const alertmanager::models::GettableAlert& alert : MUST(Own().GetAlerts(ctx, query))) {
      names.emplace_back(alert.Alert.Labels->Get("alertname"));
    }
    // GetAlerts sorts by fingerprint, which says nothing about the names. They are put in order
    // here, so that expectations such as "a b c" hold whatever the fingerprints are.
    std::ranges::sort(names);
    return text::Join(names, " ");
  }

  // Returns the ID of the new silence or, if it is refused, the text of the error, so one string
  // comparison covers both outcomes. The silence is in force at once and lasts an hour.
  std::string CreateSilence(alertmanager::models::Matcher matcher) const {
    const Time now = tasks::Clock::System().Now();
    alertmanager::models::PostableSilence silence;
    silence.Silence = {
        .Comment = "", .CreatedBy = "", .EndsAt = now + 1h, .Matchers = {{std::move(matcher)}}, .StartsAt = now};
    const Result<std::string> id = Own().CreateSilence(ctx, silence);
    return id ? *id : std::string(id.Err().Text());
  }
};
INSTANTIATE_TEST_SUITE_P(, OrgAlertmanagerTest, testing::Values("sqlite3"));

TEST_P(OrgAlertmanagerTest, TakesOnlyValidAlerts) {
  const Time now = tasks::Clock::System().Now();
  const auto post = [](LabelSet labels, LabelSet annotations, const Time& start, const Time& end) {
    alertmanager::models::PostableAlert alert;
    alert.Annotations = std::move(annotations);
    alert.StartsAt = start;
    alert.EndsAt = end;
    alert.Alert.Labels = std::move(labels);
    return alert;
  };
  // The first alert is valid, the next four break one rule each, and the last is valid but over.
  // Labels with empty values are dropped, which leaves the third alert with no label at all, and
  // "\xff" isn't valid UTF-8.
  const Result<> outcome = Own().PutAlerts(
      {{post({{"alertname", "open"}, {"any name-1", "a"}, {"none", ""}, {"__alert_rule_namespace_uid__", "f"}},
             {{"none", ""}}, {}, {}),
        post({{"alertname", "early"}}, {}, now, now - 1s), post({{"none", ""}}, {}, {}, {}),
        post({{"alertname", "\xff"}}, {}, {}, {}), post({{"alertname", "a"}}, {{"", "b"}}, {}, {}),
        post({{"alertname", "ended"}}, {}, {}, now - 1s)}});
  // The four refusals are joined in the order of the alerts, and they don't keep the first alert
  // from being stored. The ended alert causes no message, yet the query below leaves it out
  // because its end has passed.
  EXPECT_FAILS(outcome,
               "start time must be before end time;at least one label pair required;invalid label set: invalid value "
               "\"\\xff\";invalid annotations: invalid name \"\"");
  const std::vector<alertmanager::models::GettableAlert> alerts = MUST(Own().GetAlerts(ctx, {}));
  ASSERT_EQ(alerts.size(), 1u);
  EXPECT_EQ(*alerts[0].Alert.Labels, (LabelSet{{"alertname", "open"}, {"any name-1", "a"}}));
  EXPECT_EQ(*alerts[0].Annotations, LabelSet());
  // An alert posted with neither time gets an end five minutes after its start, so it counts as
  // resolved unless it is reported again by then.
  EXPECT_EQ(*alerts[0].EndsAt - *alerts[0].StartsAt, 5min);
  EXPECT_OK(Own().PutAlerts({}));
}

TEST_P(OrgAlertmanagerTest, ListsTheAlertsThatAQuerySelects) {
  // The rule names no labels that have to be equal, so a firing `a` inhibits every `b`. With the
  // silence for `c` this gives one alert of each kind: a is active, b inhibited and c silenced.
  ASSERT_OK(Apply(R"("inhibit_rules":[{"source_matchers":["alertname=a"],"target_matchers":["alertname=b"]}],)"
                  R"("receivers":[{"name":"ops"}])"));
  ASSERT_OK(Put({{"alertname", "a"}, {"team", "x"}}));
  ASSERT_OK(Put({{"alertname", "b"}, {"team", "x"}}));
  ASSERT_OK(Put({{"alertname", "c"}}));
  ASSERT_OK(Put({{"alertname", "ended"}}, false));
  CreateSilence({.Name = "alertname", .Value = "c"});

  // A flag that is false takes its own kind away: without the active alerts b and c remain,
  // without the silenced ones a and b. The ended alert is in none of the answers.
  EXPECT_EQ(List(), "a b c");
  EXPECT_EQ(List({.Active = false}), "b c");
  EXPECT_EQ(List({.Silenced = false}), "a b");
  EXPECT_EQ(List({.Inhibited = false}), "a c");
  EXPECT_EQ(List({.Filter = {"team=x", "alertname=~a|c"}}), "a");
  // An empty value asks for alerts without the label, and with `!=` for those that have it. Only c
  // has no team.
  EXPECT_EQ(List({.Filter = {"team="}}), "c");
  EXPECT_EQ(List({.Filter = {"team!="}}), "a b");
  EXPECT_EQ(List({.Receiver = "op"}), "");
  EXPECT_EQ(List({.Receiver = "o.*"}), "a b c");
  EXPECT_FAILS(Own().GetAlerts(ctx, {.Filter = {"a"}}), ErrAlertsQueryBadRequest);
  EXPECT_FAILS(Own().GetAlerts(ctx, {.Receiver = "("}), ErrAlertsQueryBadRequest);
  EXPECT_FAILS(Own().GetAlertGroups(ctx, {.Receiver = "("}), ErrAlertGroupsQueryBadRequest);
}

TEST_P(OrgAlertmanagerTest, LimitsTheTimeForThePatternsOfAQuery) {
  const std::string receiver(100, 'r');
  ASSERT_OK(Apply(text::Format(R"("receivers":[{"name":"ops"},{"name":"%s"}])", receiver)));
  ASSERT_OK(Put({{"alertname", "a"}, {"host", std::string(100, 'h')}}));
  // ListSilences looks at the context once per silence, so the cancelled call at the end of this
  // test fails only because there is a silence to look at.
  CreateSilence({.Name = "alertname", .Value = "b"});
  // These are 10 * 99 = 990 optional characters with three alternatives each. The pattern matches
  // the hundred characters of the label or the receiver's name, but takes many steps for it. The
  // usual time is enough, while no time at all has to fail.
  const std::string slow = R"((?:(?:.?|\S?|\w?){10}){99})";
  for (const AlertsQuery& query : {AlertsQuery{.Filter = {"host=~" + slow}}, AlertsQuery{.Receiver = slow}}) {
    EXPECT_EQ(List(query), "a");
    AlertsQuery hurried = query;
    hurried.MatchingTime = 0s;
    for (const Result<>& outcome :
         {Own().GetAlerts(ctx, hurried).Status(), Own().GetAlertGroups(ctx, hurried).Status()}) {
      EXPECT_FAILS(outcome, regex::ErrTooLargeTogether);
      EXPECT_TRUE(outcome.Is(ErrAlertsQueryBadRequest) || outcome.Is(ErrAlertGroupsQueryBadRequest));
    }
  }

  const CancelScope left = ctx.WithCancel();
  left.Cancel();
  EXPECT_FAILS(Own().GetAlerts(left, {}), ErrCanceled);
  EXPECT_FAILS(Own().GetAlertGroups(left, {}), ErrCanceled);
  EXPECT_FAILS(Own().ListSilences(left, {}), ErrCanceled);
}

TEST_P(OrgAlertmanagerTest, KeepsSilences) {
  EXPECT_EQ(CreateSilence({.IsRegex = true, .Name = "1-a", .Value = "("}),
            "unable to save silence: silence invalid: invalid label matcher 0: invalid regular expression \"(\": error "
            "parsing regexp: "
            "missing ): (: unable to create silence");
  const std::string id = CreateSilence({.Name = "a_1", .Value = "b"});
  const std::string other = CreateSilence({.IsEqual = false, .Name = "a_1", .Value = "b"});
  const auto found = MUST(Own().ListSilences(ctx, {"a_1!=b"}));
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].ID, other);
  EXPECT_FAILS(Own().ListSilences(ctx, {"b"}), ErrSilencesListBadRequest);
  // Deleting a silence ends it but keeps it in the store, so it can still be fetched by its ID,
  // now as expired. An unknown ID gives ErrNotFound instead.
  EXPECT_OK(Own().DeleteSilence(id));
  EXPECT_EQ(MUST(Own().GetSilence(id)).Status->State, "expired");
  EXPECT_FAILS(Own().DeleteSilence("x"), alertmanager::silence::ErrNotFound);
  EXPECT_FAILS(Own().GetSilence("x"), alertmanager::silence::ErrNotFound);
}

TEST_P(OrgAlertmanagerTest, UpdatesOnlyAlertsThatItKnowsAsFiring) {
  ASSERT_OK(ApplyWebhook());
  ASSERT_OK(Put({{"alertname", "fires"}}));
  ASSERT_OK(Put({{"alertname", "ends"}}));
  ASSERT_OK(Put({{"alertname", "has ended"}}, false));
  definitions::PostableAlerts reports;
  // Here `ends` is firing, `has ended` is known but resolved, and `new` is unknown, so only the
  // first report may have an effect. The stored alerts don't have the namespace label, so it has
  // to be dropped before a report can be matched with one of them.
  for (const char* name : {"ends", "has ended", "new"}) {
    reports.PostableAlerts.emplace_back().Alert.Labels = {{"alertname", name}, {"__alert_rule_namespace_uid__", "f"}};
  }
  reports.PostableAlerts.front().EndsAt = tasks::Clock::System().Now();
  ASSERT_OK(Own().UpdateAlerts(reports));
  EXPECT_EQ(List(), "fires");
}

TEST_P(OrgAlertmanagerTest, UsersReplaceTheDefaultTemplates) {
  // A reference to an unknown template fails only when the template is executed, not when it is
  // parsed, so this configuration is accepted and the notification still goes out.
  constexpr std::string_view Failing = R"({{ define \"default.title\" }}{{ template \"unknown\" }}{{ end }})";
  ASSERT_OK(Apply(text::Concat(WebhookReceiver, R"(},"template_files":{"Mine":")", Failing, "\"")));
  ASSERT_OK(Put({{"alertname", "A"}}));
  EXPECT_EQ(NextCall(), "firing A");
  EXPECT_EQ(Log.Find("failed to template webhook message").size(), 1u);

  definitions::TestReceiversConfigBodyParams params;
  MUST(json::Unmarshal(Expanded(text::Concat("{", WebhookReceiver, "}")), params));
  // The request names no alert, so `TestAlert` is used. The templates are those of the
  // configuration in force, so the same failure turns up in the result, although the webhook is
  // called.
  const TestReceiversResult tried = MUST(Own().TestReceivers(ctx, params));
  EXPECT_EQ(NextCall(), "firing TestAlert");
  const std::optional<Error>& failure = tried.Receivers.at(0).Configs.at(0).Error;
  ASSERT_TRUE(failure);
  EXPECT_THAT(failure->Text(), HasSubstr("no template \"unknown\" is defined"));
}

TEST_P(OrgAlertmanagerTest, ChangedTemplatesHoldAlsoWhenTheirFilesCannotBeWritten) {
  tasks::Queue<std::string> titles{10};
  const http::testkit::TestServer peer([&](http::ResponseWriter&, http::Request& request) {
    titles.Offer(MUST(json::Parse(MUST(io::ReadAll(*request.Body))))["title"].String());
  });
  const std::string folder = Data / "alerting/1";
  MUST(os::MakeDirectories(folder + "/Mine"));  // No file can be written in its place.
  // Alerts are grouped by name and each round uses a new one, so it starts a new group, which the
  // zero group_wait flushes at once. The second round shows that the changed text is used although
  // its file can't be written.
  for (const char* title : {"one", "other"}) {
    MUST(store.SaveAlertmanagerConfigurationWithCallback(
        ctx,
        {.AlertmanagerConfiguration = text::Format(
             R"({"template_files":{"Mine":"{{ define \"default.title\" }}%s{{ end }}"},"alertmanager_config":{)"
             R"("route":{"receiver":"ops","group_by":["alertname"],"group_wait":"0s"},"receivers":[{"name":"ops",)"
             R"("zephrin_managed_receiver_configs":[{"type":"webhook","settings":{"url":%q}}]}]}})",
             title, peer.URL()),
         .ConfigurationVersion = "v1",
         .OrgID = 1},
        {}));
    MUST(Alertmanagers->LoadAndSyncAlertmanagersForOrgs(ctx));
    MUST(Put({{"alertname", title}}));
    EXPECT_EQ(MUST(titles.Receive(ctx.WithTimeout(30s))), title);
  }
  EXPECT_EQ(Log.Find("can't write the template files").size(), 2u);

  // This configuration has no template `Mine`, so the entry of that name is removed, even though
  // it is a directory.
  MUST(ApplyWebhook());
  EXPECT_EQ(MUST(os::ReadNames(folder)), std::vector<std::string>{"__default__.tmpl"});
}

TEST_P(OrgAlertmanagerTest, AClosedFolderCountsAsAnEmptyState) {
  const FileStore files(2, *console.Services().KVStore, Data.Path());
  MUST(os::ChangePermissions(Data / "alerting", 0));
  // The call returns the previous ID and reports no failure. Where the process may not change it,
  // nothing happens, and the mode 0 alone keeps the folder closed to its owner.
  const int own = setfsuid(65534);  // Root may open what is closed. This ends that for the thread.
  const Result<FileStore::StateFile> state = files.FilepathFor(ctx, SilencesFilename);
  // The ID is restored first, since a foreign user may not change the folder's mode. The result is
  // unpacked only after both steps, so that a failure can't leave the folder closed for whatever
  // runs next.
  setfsuid(own);
  MUST(os::ChangePermissions(Data / "alerting", 0750));
  EXPECT_EQ(MUST(state).Unwritten, "");
}

TEST_P(OrgAlertmanagerTest, TriesContactPointsOut) {
  const auto test = [this](const Context& limited, std::string_view receivers) {
    definitions::TestReceiversConfigBodyParams params;
    MUST(
        json::Unmarshal(Expanded(text::Concat(R"({"alert":{"labels":{"alertname":"Mine"},"annotations":{"summary":"s",)"
                                              R"("__alertImageToken__":"of somebody else's picture"}},"receivers":[)",
                                              receivers, "]}")),
                        params));
    return Own().TestReceivers(limited, params);
  };
  EXPECT_FAILS(test(ctx, R"({"name":"a"})"), ErrNoReceiversToTest);

  const TestReceiversResult mixed =
      MUST(test(ctx, R"({"name":"b","zephrin_managed_receiver_configs":[{"uid":"u","type":"webhook",)"
                     R"("settings":{"url":"{peer}"}},{"type":"pigeon","settings":{}}]},{"name":"a"})"));
  EXPECT_EQ(NextCall(), "firing Mine");
  EXPECT_EQ(mixed.Alert.Annotations.Get("summary"), "s");
  EXPECT_EQ(mixed.Alert.Annotations.Get("__alertImageToken__"), "");
  ASSERT_EQ(mixed.Receivers.size(), 2u);
  // The result has its own order: `a` comes before `b`, and the contact point of the unknown type
  // before the webhook, though both pairs were posted the other way round.
  EXPECT_EQ(mixed.Receivers[0].Name, "a");
  EXPECT_TRUE(mixed.Receivers[1].Configs.at(0).Error->As<InvalidReceiverError>());
  EXPECT_EQ(mixed.Receivers[1].Configs.at(1).UID, "u");
  EXPECT_FALSE(mixed.Receivers[1].Configs.at(1).Error);

  // The caller's limit of ten milliseconds shows up as an error of the contact point that didn't
  // answer in time. The call as a whole still succeeds.
  const TestReceiversResult late =
      MUST(test(ctx.WithTimeout(10ms), R"({"name":"a","zephrin_managed_receiver_configs":[{"type":"webhook",)"
                                       R"("settings":{"url":"{silent}"}}]})"));
  EXPECT_TRUE(late.Receivers.at(0).Configs.at(0).Error->As<ReceiverTimeoutError>());
}

TEST_P(OrgAlertmanagerTest, ContactPointsGetTheirSecretsAsSoonAsTheseCanBeRead) {
  tasks::Queue<std::string> requests{10};
  const http::testkit::TestServer peer([&](http::ResponseWriter&, http::Request& request) {
    requests.Offer(text::Concat(request.URL.Path, " ", request.Header.Get("Authorization")));
  });
  const auto next = [&] { return MUST(requests.Receive(ctx.WithTimeout(30s))); };
  const auto execute = [&](std::string_view statement) {
    MUST(console.Services().SQLStore->WithDbSession(ctx, [&](db::DBSession& s) { return s.Exec(statement).Status(); }));
  };
  // Slack's address itself is a secret.
  MUST(Apply(text::Format(R"("receivers":[{"name":"ops","zephrin_managed_receiver_configs":[)"
                          R"({"name":"a","type":"webhook","settings":{"url":"%s/hook"},)"
                          R"("secureSettings":{"authorization_credentials":"sesame"}},)"
                          R"({"name":"b","type":"slack","settings":{},"secureSettings":{"url":"%s/slack"}}]}])",
                          peer.URL(), peer.URL())));
  MUST(console.Services().Secrets->RotateDataKeys(ctx));  // No data key is cached any more.
  // Renaming the table makes the data keys unreadable without losing them, so they can be brought
  // back unchanged below.
  execute("ALTER TABLE data_keys RENAME TO hidden_keys");
  Start();
  MUST(Put({{"alertname", "A"}}));
  // The webhook has its address in the plain settings, so it is called, but without its
  // credentials: nothing follows the space. Slack has to wait until its address can be read.
  EXPECT_EQ(next(), "/hook ");
  EXPECT_THAT(Log.Find("can't read a secret of the contact point"), Not(IsEmpty()));

  execute("ALTER TABLE hidden_keys RENAME TO data_keys");
  EXPECT_EQ(next(), "/slack ");
  MUST(Put({{"alertname", "B"}}));
  EXPECT_THAT((std::vector{next(), next()}), UnorderedElementsAre("/hook Bearer sesame", "/slack "));
}

TEST_P(OrgAlertmanagerTest, OfAStoredConfigurationAContactPointThatCannotBeBuiltFailsAlone) {
  const std::string receivers = Expanded(
      R"("receivers":[{"name":"ops","zephrin_managed_receiver_configs":[{"name":"chat","type":"slack","settings":{}},)"
      R"({"name":"hook","type":"webhook","settings":{"url":"{peer}"}}]}])");
  EXPECT_FAILS(Apply(receivers), HasSubstr("failed to validate receiver \"chat\""));

  // Saving directly skips the check that has just refused these receivers. Once loaded, they come
  // into force without `chat`, and `hook` still notifies.
  MUST(store.SaveAlertmanagerConfigurationWithCallback(
      ctx,
      {.AlertmanagerConfiguration =
           text::Concat(R"({"alertmanager_config":{"route":{"receiver":"ops","group_wait":"0s"},)", receivers, "}}"),
       .ConfigurationVersion = "v1",
       .OrgID = 1},
      {}));
  MUST(Alertmanagers->LoadAndSyncAlertmanagersForOrgs(ctx));
  MUST(Put({{"alertname", "A"}}));
  EXPECT_EQ(NextCall(), "firing A");
  const auto logged = Log.Find("can't build the contact point");
  ASSERT_EQ(logged.size(), 1u);
  EXPECT_EQ(logged[0].at("contactPoint"), "chat");
}

TEST_P(OrgAlertmanagerTest, AMuteTimingInAnUnknownZoneMutesNothing) {
  const auto timing = [](std::string_view name, std::string_view zone) {
    // The interval sets nothing but the zone, so in a known zone it would mute at all times. That
    // a notification arrives proves that the timing is left out.
    return text::Format(R"("mute_time_intervals":[{"name":%q,"time_intervals":[{"location":%q}]}],)", name, zone);
  };
  MUST(store.SaveAlertmanagerConfigurationWithCallback(
      ctx,
      {.AlertmanagerConfiguration =
           Expanded(text::Concat(R"({"alertmanager_config":{"route":{"receiver":"ops","group_wait":"0s","routes":[)"
                                 R"({"receiver":"ops","mute_time_intervals":["always"]}]},)",
                                 timing("always", "Mars/Olympus"), WebhookReceiver, "}}")),
       .ConfigurationVersion = "v1",
       .OrgID = 1},
      {}));
  MUST(Alertmanagers->LoadAndSyncAlertmanagersForOrgs(ctx));
  MUST(Put({{"alertname", "A"}}));
  EXPECT_EQ(NextCall(), "firing A");
  const auto logged = Log.Find("the mute timing mutes nothing in a time zone that this machine doesn't know");
  ASSERT_EQ(logged.size(), 1u);
  EXPECT_EQ(logged[0].at("muteTiming"), "always");
  EXPECT_EQ(logged[0].at("zone"), "Mars/Olympus");

  // Another unknown zone is refused, but the one that the configuration in force already has is
  // accepted, even under a new name for the timing.
  EXPECT_FAILS(Apply(text::Concat(timing("always", "Mars/Elysium"), WebhookReceiver)),
               HasSubstr("unknown time zone Mars/Elysium"));
  EXPECT_OK(Apply(text::Concat(timing("renamed", "Mars/Olympus"), WebhookReceiver)));
}

/// While a notification is under way, the next configuration can't know its outcome, so its group has to wait.
TEST_P(OrgAlertmanagerTest, ASlowNotificationDelaysOnlyItsGroupWhenTheConfigurationChanges) {
  tasks::Queue<std::string> requests{10};
  tasks::Queue<bool> goOn{1};
  const http::testkit::TestServer slow([&](http::ResponseWriter&, http::Request& request) {
    requests.Offer(MUST(json::Parse(MUST(io::ReadAll(*request.Body))))["title"].String());
    if (request.URL.Path == "/slow") {
      goOn.Receive(Context().WithTimeout(30s)).Ignore();
    }
  });
  const auto apply = [&](std::string_view path) {
    return Apply(text::Format(R"("receivers":[{"name":"ops","zephrin_managed_receiver_configs":[)"
                              R"({"name":"hook","type":"webhook","settings":{"url":%q}}]}])",
                              slow.URL() + std::string(path)));
  };
  const auto next = [&] { return MUST(requests.Receive(ctx.WithTimeout(30s))); };
  MUST(apply("/slow"));
  MUST(Put({{"alertname", "A"}}));
  EXPECT_EQ(next(), "[FIRING:1] A ");
  // The first notification is still unanswered here, held back by `goOn`. A then ends and B
  // begins, and B is notified first because A's group waits for that answer.
  MUST(apply("/quick"));
  MUST(Put({{"alertname", "A"}}, false));
  MUST(Put({{"alertname", "B"}}));
  EXPECT_EQ(next(), "[FIRING:1] B ");
  goOn.Offer(true);
  // The end of A is announced because its firing has been recorded as sent by now. Without such a
  // record there would be nobody to tell that it is over.
  EXPECT_EQ(next(), "[RESOLVED] A ");
}

/// Tells how much time each flush has left when it asks whether the cluster has settled.
class SettlingPeer final : public alertmanager::cluster::ClusterPeer {
 public:
  bool Ready() const override { return IsReady; }
  void WaitReady(const Context& flush, tasks::Then then) const override {
    // DeadlineAfter(0s) is the present moment, so the difference is the time that the flush has
    // left. Calling `then` right away means that the wait itself uses up none of it.
    TimesLeft.Offer(flush.Deadline() - tasks::DeadlineAfter(0s));
    then({});
  }
  int Position() const override { return 0; }
  std::unique_ptr<alertmanager::cluster::ClusterChannel> AddState(std::string_view, alertmanager::cluster::State&,
                                                                  prom::Registry&) override {
    return std::make_unique<Channel>();
  }

  std::atomic<bool> IsReady = false;
  mutable tasks::Queue<Duration> TimesLeft{10};

 private:
  struct Channel final : alertmanager::cluster::ClusterChannel {
    void Broadcast(std::string) override {}
  };
};

TEST_P(OrgAlertmanagerTest, TheWaitForTheClusterTakesNoTimeFromNotifications) {
  const Services services = ServicesOfAlertmanagers();
  // The client, the turns and the peer are declared before the alert manager and so destroyed
  // after it. Its pipelines keep references to the turns and the peer.
  const http::Client client;
  alertmanager::notify::SendTurns sendTurns;
  SettlingPeer peer;
  const auto alertmanager = MUST(OrgAlertmanager::New(ctx, 2, services, client, sendTurns, peer));
  MUST(alertmanager->ApplyConfig(
      ctx, {.AlertmanagerConfiguration = R"({"alertmanager_config":{"route":{"receiver":"ops","group_wait":"0s",)"
                                         R"("group_by":["alertname"],"group_interval":"10s"},)"
                                         R"("receivers":[{"name":"ops"}]}})"}));
  const auto timeFor = [&](std::string_view name) {
    alertmanager::models::PostableAlert alert;
    alert.Alert.Labels = {{"alertname", std::string(name)}};
    MUST(alertmanager->PutAlerts({{alert}}));
    return MUST(peer.TimesLeft.Receive(ctx.WithTimeout(30s)));
  };
  // A flush gets max(10s, 10s) for its notifications, nothing for its turn at position 0, and
  // SettleTimeout on top while the peer isn't ready. Once it is ready, the ten seconds are all
  // there is, less what has passed before the peer is asked.
  EXPECT_GT(timeFor("A"), 30s);
  peer.IsReady = true;
  EXPECT_LE(timeFor("B"), 10s);
}

}  // namespace
}  // namespace lumeris::ngalert::notifier
