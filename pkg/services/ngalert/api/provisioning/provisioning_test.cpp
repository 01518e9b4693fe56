/*
 * Tests the provisioning endpoints through real HTTP handlers, services and a database.
 * `ProvisioningAPITest` runs on the supported databases and compares answers with what is stored,
 * which it reads past the API. `RivalledAPITest` builds its own services on a `Rival`, a
 * configuration store that lets a test act between the read and the save of a change, and so
 * provokes conflicts, waiting and departures at a known moment. Its APIs are mounted under
 * prefixes of their own beside the regular routes.
 */
#include "pkg/services/ngalert/api/provisioning/provisioning.h"

#include "base/crypto/encoding.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/testkit/on_wait.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/definitions/provisioning.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/provisioning/configuration.h"
#include "pkg/services/ngalert/provisioning/contact_points.h"
#include "pkg/services/ngalert/provisioning/mute_timings.h"
#include "pkg/services/ngalert/provisioning/notification_policies.h"
#include "pkg/services/ngalert/provisioning/templates.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert::api {
namespace {

using lumeris::testkit::Answer;
using lumeris::testkit::Answered;
using lumeris::testkit::Caller;
using lumeris::testkit::Console;
using lumeris::testkit::ConsoleTest;
using lumeris::testkit::Says;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;
using Lines = std::vector<std::string>;

const std::string API = "/api/v1/provisioning/";
const std::string ContactPoints = API + "contact-points";
const std::string MuteTimings = API + "mute-timings";
const std::string Policies = API + "policies";

// Builds the body of a webhook. `%q` puts the values in quotes, and the default password makes
// sure that the contact point has a secret.
std::string ContactPoint(std::string_view uid, std::string_view name, std::string_view password = "x") {
  return text::Format(R"({"uid":%q,"name":%q,"type":"webhook","settings":{"url":"http://localhost","password":%q}})",
                      uid, name, password);
}

/// The second organisation gets no configuration.
constexpr const char* Settings = "[unified_alerting]\ndisabled_orgs = 2";

class ProvisioningAPITest : public ConsoleTest {
 protected:
  ProvisioningAPITest() : ConsoleTest(Settings) { MUST(graph.RoleRegistry->RegisterFixedRoles(ctx)); }

  // Reads the configuration of organisation 1 from the store instead of the API, so secrets appear
  // as they are saved and not as "[REDACTED]".
  definitions::PostableUserConfig Stored() const {
    const provisioning::Stores stores{*graph.SQLStore, *alerting.Store, *alerting.Store};
    return MUST(provisioning::GetLastConfiguration(ctx, stores, 1)).Cfg;
  }

  /// "receiver: UID UID" for each receiver but the default one.
  Lines Receivers() const {
    Lines lines;
    for (const definitions::PostableApiReceiver& receiver : Stored().AlertmanagerConfig.Receivers) {
      if (receiver.Name != "zephrin-default-email") {
        std::string& line = lines.emplace_back(receiver.Name + ":");
        for (const definitions::PostableZephrinReceiver& contactPoint : receiver.ZephrinManagedReceivers) {
          line += " " + contactPoint.UID;
        }
      }
    }
    return lines;
  }

  // The saved secret is Base64 around the encrypted bytes, so it is decoded first. `at` throws for
  // an unknown contact point or a missing secret, so neither can pass for an empty password.
  std::string StoredPassword(const std::string& uid) const {
    const definitions::PostableUserConfig stored = Stored();
    const std::string secret = stored.GetZephrinReceiverMap().at(uid)->SecureSettings.at("password");
    return MUST(graph.Secrets->Decrypt(ctx, MUST(crypto::Base64Decode(secret))));
  }

  std::map<std::string, models::Provenance> ProvenancesOf(std::string_view type) const {
    return MUST(alerting.Store->GetProvenances(ctx, 1, type));
  }

  wiring::Graph& graph = console.Services();
  // Must stay below `graph`, from which it is initialised.
  const wiring::Alerting& alerting = *graph.Alerting;
  Caller admin = console.As(console.Admin());
};
ON_ALL_DATABASES(ProvisioningAPITest);

TEST_P(ProvisioningAPITest, KeepsTheSecretsOfContactPoints) {
  // The answer marks `authorization_credentials` as redacted too, though none were sent. The list
  // below shows just the password.
  EXPECT_THAT(admin.Post(ContactPoints, ContactPoint("p", "ops", "sesame")),
              Answered(202, R"({"uid":"p","name":"ops","type":"webhook","provenance":"api","settings":{
                  "url":"http://localhost","password":"[REDACTED]","authorization_credentials":"[REDACTED]"}})"));
  // Compared as text, including the order of the keys, and used below as the reference for later
  // lists.
  const Answer listed = admin.Get(ContactPoints + "?name=ops");
  EXPECT_EQ(
      listed.Body,
      R"([{"uid":"p","name":"ops","type":"webhook","settings":{"password":"[REDACTED]","url":"http://localhost"},)"
      R"("disableResolveMessage":false,"provenance":"api"}])");
  EXPECT_EQ(StoredPassword("p"), "sesame");

  // Exactly as it is stored, for this server may have the wrong key.
  const auto secret = [&] { return Stored().GetZephrinReceiverMap().at("p")->SecureSettings.at("password"); };
  const std::string encrypted = secret();
  // The uid `other` in the body gives way to the `p` of the path, and "[REDACTED]" stands for the
  // secret that is already stored.
  EXPECT_THAT(admin.Put(ContactPoints + "/p", ContactPoint("other", "ops", "[REDACTED]")),
              Says(202, "contactpoint updated"));
  EXPECT_EQ(secret(), encrypted);
  EXPECT_EQ(admin.Get(ContactPoints + "?name=ops").Body, listed.Body);
  // Another value than the placeholder is taken as a new secret.
  EXPECT_THAT(admin.Put(ContactPoints + "/p", ContactPoint("p", "ops", "new")), Answered(202));
  EXPECT_EQ(StoredPassword("p"), "new");

  // A secret may also have come in among the other settings.
  definitions::PostableUserConfig plain = Stored();
  // The receiver added by the POST above is the last one, after the default receiver.
  auto& stored = plain.AlertmanagerConfig.Receivers.back().ZephrinManagedReceivers.at(0);
  // Takes the encrypted password away and puts a readable one among the plain settings.
  stored.SecureSettings.clear();
  stored.Settings.Set("password", "plain");
  // Saved through the store, because the API would encrypt the password on its way in.
  ASSERT_OK(alerting.Store->SaveAlertmanagerConfigurationWithCallback(
      ctx, {.AlertmanagerConfiguration = MUST(json::Marshal(plain)), .ConfigurationVersion = "v1", .OrgID = 1}, {}));
  EXPECT_EQ(admin.Get(ContactPoints + "?name=ops").Body, listed.Body);
  // Keeping the placeholder moves the plain password to the secure settings, which is where
  // `StoredPassword` looks for it.
  EXPECT_THAT(admin.Put(ContactPoints + "/p", ContactPoint("p", "ops", "[REDACTED]")), Answered(202));
  EXPECT_EQ(StoredPassword("p"), "plain");

  // A secret that can't be read any more is not replaced by an empty one.
  ASSERT_OK(
      graph.SQLStore->WithDbSession(ctx, [](db::DBSession& s) { return s.Exec("DELETE FROM data_keys").Status(); }));
  // With the old data keys deleted, the password saved above can no longer be decrypted.
  MUST(graph.Secrets->RotateDataKeys(ctx));
  // The list still works, as it shows the placeholder and not the secret.
  EXPECT_EQ(admin.Get(ContactPoints + "?name=ops").Body, listed.Body);
  // The whole configuration is compared, so a failed update must not leave even a partial change.
  const std::string before = MUST(json::Marshal(Stored()));
  EXPECT_THAT(admin.Put(ContactPoints + "/p", ContactPoint("p", "ops", "[REDACTED]")).Body,
              HasSubstr("failed to decrypt stored secure setting: password: "));
  EXPECT_EQ(MUST(json::Marshal(Stored())), before);
}

// Contact points of the same name share a receiver, and policies refer to receivers by name.
// Renaming a contact point therefore moves it between receivers, and the policies must not be left
// with a name that is gone.
TEST_P(ProvisioningAPITest, ContactPointsFollowTheirNames) {
  const auto put = [&](std::string_view uid, std::string_view name) {
    EXPECT_THAT(admin.Put(text::Concat(ContactPoints, "/", uid), ContactPoint(uid, name)), Answered(202));
  };
  // The receiver of the first child policy, which starts as "two" and is followed through the
  // renames.
  const auto policy = [&] { return Stored().AlertmanagerConfig.Route->Routes.at(0).Receiver; };
  // `a` and `b` end up in one receiver, `c` in another.
  for (const auto& [uid, name] : {std::pair("a", "one"), {"b", "one"}, {"c", "two"}}) {
    EXPECT_THAT(admin.Post(ContactPoints, ContactPoint(uid, name)), Answered(202));
  }
  EXPECT_THAT(admin.Put(Policies, R"({"receiver":"one","routes":[{"receiver":"two"}]})"),
              Says(202, "policies updated"));
  EXPECT_THAT(Receivers(), ElementsAre("one: a b", "two: c"));

  put("c", "three");  // Alone, it takes the receiver and its policies along.
  EXPECT_THAT(Receivers(), ElementsAre("one: a b", "three: c"));
  EXPECT_EQ(policy(), "three");
  // `a` leaves `b` behind, so "one" stays and a new receiver is added at the end.
  put("a", "four");
  EXPECT_THAT(Receivers(), ElementsAre("one: b", "three: c", "four: a"));
  // `c` is alone in "three" but "one" exists already. It joins that receiver, "three" disappears,
  // and the policy that pointed to it now names "one".
  put("c", "one");
  EXPECT_THAT(Receivers(), ElementsAre("one: b c", "four: a"));
  EXPECT_EQ(policy(), "one");

  // Allowed although policies use "one", because `c` remains in it. Deleting `c` as well would
  // empty a receiver in use and is refused.
  EXPECT_THAT(admin.Delete(ContactPoints + "/b"), Says(202, "contactpoint deleted"));
  EXPECT_THAT(admin.Delete(ContactPoints + "/c"),
              Says(500, "contact point 'one' is currently used by a notification policy"));
  EXPECT_THAT(admin.Delete(ContactPoints + "/a"), Answered(202));
  // Deleting an unknown contact point counts as success.
  EXPECT_THAT(admin.Delete(ContactPoints + "/unknown"), Answered(202));
  EXPECT_THAT(Receivers(), ElementsAre("one: c"));
  // The provenances of the deleted contact points have gone with them.
  EXPECT_THAT(ProvenancesOf("contactPoint"), ElementsAre(testing::Pair("c", models::ProvenanceAPI)));
}

TEST_P(ProvisioningAPITest, RefusesContactPoints) {
  EXPECT_THAT(admin.Post(ContactPoints, ContactPoint("a", "one")), Answered(202));
  const std::string settings = R"("settings":{"url":"http://localhost"})";
  // Each case names the method, the rest of the path, the body and the expected answer, with `a`
  // in "one" as the sole contact point posted before. The PUT to `/b` sends the uid `a`, which
  // exists, yet gets 404 because the path decides.
  const std::tuple<std::string_view, std::string, std::string, int, std::string_view> cases[] = {
      {"POST", "", ContactPoint("a", "two"), 500,
       "receiver configuration with UID 'a' already exist in contact point 'one'. Please use unique identifiers for "
       "receivers across all contact points"},
      {"POST", "", "{" + settings + "}", 400, "invalid object specification: type should not be an empty string"},
      {"POST", "", R"({"type":"webhook"})", 400, "invalid object specification: settings should not be empty"},
      {"POST", "", R"({"type":"pigeon",)" + settings + "}", 400, "invalid object specification: unknown type 'pigeon'"},
      {"POST", "", R"({"type":"Webhook",)" + settings + "}", 500, "no secrets configured for type 'Webhook'"},
      {"POST", "", ContactPoint("b", "two", "[REDACTED]"), 400,
       "invalid object specification: setting 'password' is '[REDACTED]' in place of the secret"},
      {"POST", "", R"({"type":"webhook","settings":{}})", 400,
       R"(invalid object specification: failed to validate receiver of type "webhook": could not find url property in settings)"},
      {"PUT", "/b", ContactPoint("a", "one"), 404, "object not found: contact point with uid 'b' not found"},
      {"PUT", "/a", R"({"type":"webhook"})", 400, "invalid object specification: settings should not be empty"},
      {"PUT", "/a", "[]", 400, "bad request data"},
  };
  // Taken before the refused requests and compared after them, to show that none of them saved a
  // part of its change.
  const std::string before = MUST(json::Marshal(Stored()));
  for (const auto& [method, path, body, status, message] : cases) {
    EXPECT_THAT(admin.Do(method, ContactPoints + path, body), Says(status, message)) << body;
  }
  // Makes the contact point belong to a file. The API may not take it over, even with an otherwise
  // valid body.
  MUST(alerting.Store->SetProvenance(ctx, definitions::EmbeddedContactPoint{.UID = "a"}, 1, models::ProvenanceFile));
  EXPECT_THAT(admin.Put(ContactPoints + "/a", ContactPoint("a", "one")),
              Says(500, "cannot changed provenance from 'file' to 'api'"));
  EXPECT_EQ(MUST(json::Marshal(Stored())), before);

  // A file that has been accepted so far may have it.
  const definitions::EmbeddedContactPoint fromFile{
      .UID = "b",
      .Name = "two",
      .Type = "webhook",
      .Settings = MUST(simplejson::NewJson(R"({"url":"http://localhost","password":"[REDACTED]"})"))};
  // The same placeholder that the API refuses for a new contact point is accepted with the
  // provenance of a file.
  EXPECT_OK(alerting.ContactPoints->CreateContactPoint(ctx, 1, fromFile, models::ProvenanceFile));
}

// Two servers on one database get 24 new contact points at once. Turns keep apart the requests of
// a single server, so between the two it takes the repeated attempts to save everything.
TEST_P(ProvisioningAPITest, LosesNoContactPointOfManyClients) {
  constexpr int Clients = 24;
  Console second({.Driver = GetParam(), .Settings = Settings, .Beside = &console});
  Lines sent;
  tasks::Group clients;
  for (int i = 0; i < Clients; ++i) {
    // Two digits keep the order of the text equal to that of the numbers, so `sent` is already
    // sorted for the comparison. Later additions may move the elements of `sent`, which is why the
    // task below copies the uid.
    const std::string& uid = sent.emplace_back(text::Format("p%02d", i));
    Caller client = (i % 2 == 0 ? console : second).As(console.Admin());
    clients.Start([uid, client](const Context&) mutable -> Result<> {
      EXPECT_THAT(client.Post(ContactPoints, ContactPoint(uid, uid)), Answered(202));
      return {};
    });
  }
  ASSERT_OK(clients.Wait());
  Lines stored;
  for (const auto& [uid, contactPoint] : Stored().GetZephrinReceiverMap()) {
    // The entry with an empty uid was not posted by a client.
    if (!uid.empty()) {
      stored.push_back(uid);
    }
  }
  Lines owned;
  for (const auto& [uid, provenance] : ProvenancesOf("contactPoint")) {
    owned.push_back(uid);
  }
  // Exact equality finds lost contact points as well as unexpected ones. The provenances are
  // compared too, as each contact point needs its own.
  EXPECT_EQ(stored, sent);
  EXPECT_EQ(owned, sent);
}

/// Lets something happen between the read of a change and its save.
class Rival : public store::AMConfigStore {
 public:
  explicit Rival(store::AMConfigStore& configurations) : configurations(configurations) {}

  Result<models::AlertConfiguration> GetLatestAlertmanagerConfiguration(const Context& ctx, int64_t orgID) override {
    // Counts reads through this store; those a test makes on the real store don't show up here.
    ++Reads;
    // Read before the action runs, so the caller gets a version that the action may have made out
    // of date.
    models::AlertConfiguration latest = TRY(configurations.GetLatestAlertmanagerConfiguration(ctx, orgID));
    // Emptied before the call, so that reads caused by the action itself don't start it again. A
    // test can also tell from the empty function that the action has run.
    if (const auto action = std::exchange(Meanwhile, {})) {
      action(latest);
    }
    return latest;
  }

  Result<> UpdateAlertmanagerConfiguration(const Context& ctx,
                                           const models::SaveAlertmanagerConfigurationCmd& command) override {
    Result<> updated = configurations.UpdateAlertmanagerConfiguration(ctx, command);
    // The conflict is counted and still returned, so that the API reacts to it as usual.
    if (updated.Is(store::ErrConfigurationHashMismatch)) {
      ++Conflicts;
    }
    // Signals that a save was attempted, whether it succeeded or not. Few tests take from this
    // queue of one, so a full queue must not hold up the save.
    Saves.Offer(true);
    return updated;
  }

  std::function<void(const models::AlertConfiguration& latest)> Meanwhile;  ///< Called once.
  // Atomic, since requests of several clients count at the same time.
  std::atomic<int> Reads = 0;
  std::atomic<int> Conflicts = 0;
  tasks::Queue<bool> Saves{1};

 private:
  store::AMConfigStore& configurations;
};

class RivalledAPITest : public testing::Test {
 protected:
  // Runs after the members below are initialised, so `api` is ready to be served.
  RivalledAPITest() { Serve("/rivalled", api); }

  // Mounts an API under a prefix of its own, so several with different waits can stand beside the
  // regular one.
  void Serve(std::string_view prefix, const ProvisioningAPI& served) const {
    graph.RouteRegister->Group(prefix, [&](routing::RouteRegister& routes) { served.RegisterRoutes(routes); });
  }

  Console console{Settings};
  // The members from here on build on those above them, up to `api`, so their order matters.
  wiring::Graph& graph = console.Services();
  const wiring::Alerting& alerting = *graph.Alerting;
  Rival rival{*alerting.Store};
  // The configuration goes through the rival, while provenances go straight to the real store.
  const provisioning::Stores stores{*graph.SQLStore, rival, *alerting.Store};
  const provisioning::ContactPointService contactPoints{{stores, *graph.Secrets, graph.Cfg->NotificationServices}};
  const provisioning::MuteTimingService muteTimings{stores};
  const provisioning::NotificationPolicyService policies{stores, graph.Cfg->UnifiedAlerting};
  const provisioning::TemplateService templates{stores};
  const ProvisioningAPI::Services services{.AccessControl = *graph.AccessControl,
                                           .AlertRules = *alerting.AlertRules,
                                           .ContactPoints = contactPoints,
                                           .MuteTimings = muteTimings,
                                           .Policies = policies,
                                           .Templates = templates,
                                           .Metrics = alerting.Metrics->API};
  // An hour is long enough that no request of a test gives up its turn on a slow machine.
  const ProvisioningAPI api{services, /*longestWait=*/1h};
};

TEST_F(RivalledAPITest, ChangesWhatSomebodyElseHasJustChanged) {
  Caller admin = console.As(console.Admin());
  // The added space leaves the JSON as it was but changes its hash, so the save of the request in
  // progress must conflict. Going to the real store keeps this save out of the rival's counts.
  const auto storeAnother = [&](const models::AlertConfiguration& latest) {
    MUST(alerting.Store->UpdateAlertmanagerConfiguration(
        {}, {.AlertmanagerConfiguration = latest.AlertmanagerConfiguration + " ",
             .FetchedConfigurationHash = latest.ConfigurationHash,
             .ConfigurationVersion = latest.ConfigurationVersion,
             .OrgID = latest.OrgID}));
  };

  const std::string night = R"({"name":"night","time_intervals":[]})";
  // The cases build on one another and must stay in this order. The contact point is renamed to
  // "staff" before the policies name it, and the policies are reset before it is deleted, since a
  // receiver in use can't be removed.
  const std::tuple<std::string_view, std::string_view, std::string, int, std::string_view> cases[] = {
      {"POST", "contact-points", ContactPoint("p", "ops"), 202, R"({"uid":"p","name":"ops"})"},
      {"GET", "contact-points?name=ops", "", 200, R"([{"settings":{"password":"[REDACTED]"}}])"},
      {"PUT", "contact-points/p", ContactPoint("p", "staff"), 202, "{}"},
      {"PUT", "templates/t", R"({"template":"{{ define \"t\" }}Hello{{ end }}"})", 202,
       R"({"name":"t","template":"{{ define \"t\" }}Hello{{ end }}"})"},
      {"POST", "mute-timings", night, 201, night},
      {"PUT", "mute-timings/night", night, 202, night},
      {"PUT", "policies", R"({"receiver":"staff"})", 202, "{}"},
      {"DELETE", "policies", "", 202, "{}"},
      {"DELETE", "contact-points/p", "", 202, "{}"},
      {"DELETE", "templates/t", "", 204, ""},
      {"DELETE", "mute-timings/night", "", 204, ""},
  };
  for (const auto& [method, path, body, status, answer] : cases) {
    // Armed anew for each case, as it runs once.
    rival.Meanwhile = storeAnother;
    EXPECT_THAT(admin.Do(method, text::Concat("/rivalled", API, path), body), Answered(status, answer))
        << method << " " << path;
    // Proves that the request read through the rival and that the other save did happen. Otherwise
    // the case would pass without a race.
    EXPECT_FALSE(rival.Meanwhile);
  }
}

// Repeated attempts would hide a conflict from the clients, so the test counts conflicts at the
// store. None may occur if the requests really take turns.
TEST_F(RivalledAPITest, ManyClientsOfOneServerCauseNoConflicts) {
  const Caller admin = console.As(console.Admin());
  tasks::Group clients;
  for (int i = 0; i < 16; ++i) {
    clients.Start([uid = text::Format("p%d", i), client = admin](const Context&) mutable {
      EXPECT_THAT(client.Post("/rivalled" + ContactPoints, ContactPoint(uid, uid)), Answered(202));
      return Result<>();
    });
  }
  ASSERT_OK(clients.Wait());
  EXPECT_EQ(rival.Conflicts, 0);
}

TEST_F(RivalledAPITest, ManyChangesLeaveTimeForThoseOfASlowerServer) {
  std::atomic<bool> stop = false;
  // Needs no atomic: the client's task alone changes it, and the test reads it after `Wait`.
  int changes = 0;
  tasks::Group clients;
  clients.Start([&, client = console.As(console.Admin())](const Context&) mutable {
    // The limit ends the test even if no pause ever comes. Each round writes a different number
    // into the template.
    for (; changes < 500 && !stop; ++changes) {
      const std::string body = text::Format(R"({"template":"{{ define \"t\" }}%d{{ end }}"})", changes);
      EXPECT_THAT(client.Put("/rivalled" + API + "templates/t", body), Answered(202));
    }
    return Result<>();
  });
  // Waits for the first save, so that the quiet time before the client has started is not mistaken
  // for a pause.
  MUST(rival.Saves.Receive({}));
  // Between its read and its save, the other server needs a while in which nobody else saves.
  while (rival.Saves.Receive(Context().WithTimeout(60ms)).Ok()) {
  }
  // Reached once 60ms have passed without a save. The pause of 100ms after 32 turns provides such
  // a gap.
  stop = true;
  ASSERT_OK(clients.Wait());
  // Reaching 500 would mean that the client ran to its end without leaving a gap.
  EXPECT_LT(changes, 500);
}

TEST_F(RivalledAPITest, RequestsGoOnWhenTheirTurnDoesNotCome) {
  // Without patience, a request goes on at once if the turn is taken.
  const ProvisioningAPI impatient(services, /*longestWait=*/0s);
  Serve("/impatient", impatient);
  Caller admin = console.As(console.Admin());
  // Runs inside the request for `b`, which holds the turn and has read the configuration. The
  // request for `a` can finish here because it doesn't insist on a turn; if it did, both would
  // wait for each other.
  rival.Meanwhile = [other = admin](const auto&) mutable {
    EXPECT_THAT(other.Post("/impatient" + ContactPoints, ContactPoint("a", "one")), Answered(202));
  };
  EXPECT_THAT(admin.Post("/impatient" + ContactPoints, ContactPoint("b", "one")), Answered(202));
  // The save of `b` fails once against the version with `a` in it, and the second attempt
  // succeeds.
  EXPECT_EQ(rival.Conflicts, 1);
}

TEST_F(RivalledAPITest, ClientsThatLeaveBeforeTheirTurnChangeNothing) {
  // The same `api` as under "/rivalled", so requests to both prefixes compete for the same turns.
  Serve("/leaving", api);
  // Gives the request a context that is cancelled as soon as its handler starts to wait, like a
  // client that hangs up in the queue.
  const web::Middleware leaveWhenWaiting = [](const http::Handler& handler) -> http::Handler {
    return [handler](http::ResponseWriter& writer, http::Request& request) {
      const CancelScope connection = request.Context.WithCancel();
      const lumeris::testkit::OnWait leave([&] { connection.Cancel(); });
      request.Context = connection;
      handler(writer, request);
    };
  };
  graph.RouteRegister->ForEach([&](std::string_view, std::string_view pattern, web::Handlers& chain) {
    if (pattern.starts_with("/leaving")) {
      // Placed right before the last handler of the chain, so that waiting in the guards before it
      // doesn't count.
      chain.insert(chain.end() - 1, leaveWhenWaiting);
    }
  });
  Caller admin = console.As(console.Admin());
  // An administrator of a second organisation, which has no configuration.
  Caller stranger = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  rival.Meanwhile = [&, other = admin](const auto&) mutable {
    // The outer request holds the turn of this organisation. This one has to wait, is cancelled by
    // that, and ends with 499.
    EXPECT_THAT(other.Delete("/leaving" + Policies), Answered(499));
    // The one read is that of the outer request: the cancelled one stopped before it looked at the
    // configuration.
    EXPECT_EQ(rival.Reads, 1);
    // Another organisation's turns are its own, so this request doesn't wait.
    EXPECT_THAT(stranger.Delete("/leaving" + Policies), Says(500, "could not find an Alertmanager configuration"));
  };
  // Starts the scene: its read sets off the action above while it holds the turn.
  EXPECT_THAT(admin.Post("/rivalled" + ContactPoints, ContactPoint("a", "one")), Answered(202));
}

TEST_P(ProvisioningAPITest, ReplacesAndResetsThePolicies) {
  // The tree before any change, against which the refused changes and the reset are measured.
  const std::string original = admin.Get(Policies).Body;
  EXPECT_THAT(original, Not(HasSubstr("provenance")));
  EXPECT_THAT(admin.Post(ContactPoints, ContactPoint("a", "one")), Answered(202));
  EXPECT_THAT(admin.Post(MuteTimings, R"({"name":"night","time_intervals":[]})"), Answered(201));

  // One fault each: no receiver at the root, matchers at the root, an unknown receiver in a child
  // and an unknown mute timing.
  const std::pair<std::string_view, std::string_view> refused[] = {
      {R"({})", "root route must specify a default receiver"},
      {R"({"receiver":"one","match":{"a":"b"}})", "root route must not have any matchers"},
      {R"({"receiver":"one","routes":[{"receiver":"two"}]})", "receiver 'two' does not exist"},
      {R"({"receiver":"one","routes":[{"receiver":"one","mute_time_intervals":["day"]}]})",
       "mute time interval 'day' does not exist"},
  };
  for (const auto& [tree, message] : refused) {
    EXPECT_THAT(admin.Put(Policies, std::string(tree)),
                Says(400, text::Concat("invalid object specification: ", message)));
  }
  EXPECT_EQ(admin.Get(Policies).Body, original);

  EXPECT_THAT(
      admin.Put(Policies, R"({"receiver":"one","routes":[{"receiver":"one","mute_time_intervals":["night"]}]})"),
      Answered(202));
  EXPECT_THAT(admin.Get(Policies), Answered(200, R"({"receiver":"one","provenance":"api"})"));
  // The child policy mutes by "night" and notifies "one", so neither can be deleted until the
  // policies are reset.
  EXPECT_THAT(admin.Delete(MuteTimings + "/night"),
              Says(500, "mute time 'night' is currently used by a notification policy"));
  EXPECT_THAT(admin.Delete(ContactPoints + "/a"), Answered(500));

  // The default receiver comes back with its tree.
  EXPECT_THAT(Receivers(), ElementsAre("one: a"));
  // The reset answers with the restored tree, which is again free of a provenance.
  EXPECT_EQ(admin.Delete(Policies).Body, original);
  EXPECT_EQ(admin.Get(Policies).Body, original);
  EXPECT_THAT(admin.Delete(MuteTimings + "/night"), Answered(204));
  // `Receivers` leaves out the default receiver, so its return is checked by number: it and "one".
  EXPECT_THAT(Stored().AlertmanagerConfig.Receivers, SizeIs(2));

  Caller stranger = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  const std::string missing = "could not find an Alertmanager configuration";
  // The same missing configuration gives 404 for reading and replacing policies but 500 for
  // resetting them and for listing contact points.
  EXPECT_THAT(stranger.Get(Policies), Says(404, missing));
  EXPECT_THAT(stranger.Put(Policies, R"({"receiver":"one"})"), Says(404, missing));
  EXPECT_THAT(stranger.Delete(Policies), Says(500, missing));
  EXPECT_THAT(stranger.Get(ContactPoints), Says(500, missing));
}

TEST_P(ProvisioningAPITest, KeepsMuteTimings) {
  EXPECT_EQ(admin.Get(MuteTimings).Body, "[]");
  // Deleting a timing that doesn't exist succeeds.
  EXPECT_THAT(admin.Delete(MuteTimings + "/night"), Answered(204));
  // Left without its closing brace, so that the provenance can be appended to the expected answer.
  const std::string night =
      R"({"name":"night","time_intervals":[{"times":[{"start_time":"22:00","end_time":"24:00"}]}])";
  EXPECT_EQ(admin.Post(MuteTimings, night + "}").Body, night + R"(,"provenance":"api"})");
  EXPECT_THAT(admin.Post(MuteTimings, night + "}"),
              Says(400, "invalid object specification: a mute timing with this name already exists"));
  EXPECT_THAT(admin.Post(MuteTimings, R"({"time_intervals":[]})"),
              Says(400, "invalid object specification: missing name in mute time interval"));

  // Has no name of its own. The PUT takes it from the path, whereas the POST above is refused
  // without one.
  const std::string weekend = R"({"time_intervals":[{"weekdays":["saturday","sunday"]}]})";
  EXPECT_THAT(admin.Put(MuteTimings + "/night", weekend), Answered(202, R"({"name":"night","provenance":"api"})"));
  // A name that differs in case is another timing, and PUT does not create it.
  EXPECT_THAT(admin.Put(MuteTimings + "/Night", weekend), Answered(404));
  // Neither the list nor the single timing shows a provenance, although one is stored.
  EXPECT_EQ(admin.Get(MuteTimings).Body, R"([{"name":"night","time_intervals":[{"weekdays":["saturday","sunday"]}]}])");
  EXPECT_EQ(admin.Get(MuteTimings + "/night").Body,
            R"({"name":"night","time_intervals":[{"weekdays":["saturday","sunday"]}]})");
  EXPECT_EQ(admin.Get(MuteTimings + "/day").Status, 404);
  EXPECT_THAT(ProvenancesOf("muteTimeInterval"), SizeIs(1));
  EXPECT_THAT(admin.Delete(MuteTimings + "/night"), Answered(204));
  EXPECT_THAT(ProvenancesOf("muteTimeInterval"), SizeIs(0));

  // Whoever deletes the whole configuration leaves the provenances of its mute timings behind.
  definitions::MuteTimeInterval lost;
  lost.Name = "lost";
  ASSERT_OK(alerting.Store->SetProvenance(ctx, lost, 1, models::ProvenanceAPI));
  // The timing itself is not there, but its provenance has to be removed all the same.
  EXPECT_THAT(admin.Delete(MuteTimings + "/lost"), Answered(204));
  EXPECT_THAT(ProvenancesOf("muteTimeInterval"), SizeIs(0));
}

TEST_P(ProvisioningAPITest, KeepsTemplates) {
  const std::string templates = API + "templates";
  EXPECT_EQ(admin.Get(templates).Body, "[]");
  // The expected text of a template sent as " Hello ": trimmed, indented by two spaces and wrapped
  // in a definition that bears the name of the path. The last brace is missing on purpose, as the
  // answers end differently.
  const std::string stored = R"({"name":"slack","template":"{{ define \"slack\" }}\n  Hello\n{{ end }}")";
  EXPECT_EQ(admin.Put(templates + "/slack", R"({"template":" Hello "})").Body, stored + R"(,"provenance":"api"})");
  EXPECT_EQ(admin.Get(templates).Body, "[" + stored + "}]");
  EXPECT_EQ(admin.Get(templates + "/slack").Body, stored + "}");
  EXPECT_EQ(admin.Get(templates + "/teams").Status, 404);
  EXPECT_THAT(admin.Put(templates + "/slack", "{}"),
              Says(400, "invalid object specification: template must have content"));
  // `shout` is not a function that templates know. The details after the prefix are left open.
  EXPECT_THAT(admin.Put(templates + "/slack", R"({"template":"{{ shout }}"})").Body,
              HasSubstr("invalid object specification: invalid template: "));
  // The encoded slash keeps `../slack` together as a single path parameter, which is then refused
  // as a name.
  EXPECT_THAT(admin.Put(templates + "/..%2Fslack", R"({"template":"a"})"), Answered(400));
  // The refused requests have left no provenance behind; the one entry is that of "slack".
  EXPECT_THAT(ProvenancesOf("template"), SizeIs(1));
  EXPECT_THAT(admin.Delete(templates + "/slack"), Answered(204));
  EXPECT_EQ(admin.Get(templates).Body, "[]");
  EXPECT_THAT(ProvenancesOf("template"), SizeIs(0));
}

TEST_P(ProvisioningAPITest, KeepsAlertRules) {
  const std::string rules = API + "alert-rules";
  const std::string group = API + "folder/f/rule-groups/g";
  EXPECT_THAT(admin.Post("/api/folders", R"({"title":"F","uid":"f"})"), Answered(200));
  // The body claims organisation 7 on purpose, to show that the caller's organisation replaces it.
  const auto rule = [](std::string_view uid, std::string_view title) {
    return text::Format(R"({"uid":%q,"orgID":7,"folderUID":"f","ruleGroup":"g","title":%q,"condition":"A","for":"1m",)"
                        R"("noDataState":"OK","execErrState":"OK","labels":{"a":"b"},"data":[{"refId":"A",)"
                        R"("datasourceUid":"__expr__","model":{"expression":"1","type":"math"}}]})",
                        uid, title);
  };
  EXPECT_THAT(admin.Post(rules, rule("r", "first")), Answered(201, R"({"uid":"r","orgID":1,"provenance":"api"})"));
  EXPECT_THAT(admin.Post(rules, rule("s", "")), Answered(400));
  // "soon" is no duration, so the body can't be read and the rule doesn't get as far as the
  // service.
  EXPECT_THAT(admin.Post(rules, text::ReplaceAll(rule("s", "s"), "1m", "soon")), Says(400, "bad request data"));
  // The uid is empty in the body and comes from the path.
  EXPECT_THAT(admin.Put(rules + "/r", rule("", "renamed")), Answered(200, R"({"uid":"r","title":"renamed"})"));
  EXPECT_THAT(admin.Get(rules + "/r"), Answered(200, R"({"folderUID":"f","ruleGroup":"g","title":"renamed","for":"1m",
      "noDataState":"OK","execErrState":"OK","labels":{"a":"b"},"provenance":"api"})"));
  EXPECT_EQ(admin.Put(rules + "/unknown", rule("", "x")).Status, 404);
  EXPECT_THAT(admin.Get(rules + "/unknown"), Says(500, "could not find alert rule"));

  // The title "other" gives way to the "g" of the path. The empty list of rules is echoed but
  // removes nothing: the group read next still holds `r`, now with the interval 120.
  EXPECT_THAT(admin.Put(group, R"({"title":"other","interval":120,"rules":[]})"),
              Answered(200, R"({"title":"g","folderUid":"f","interval":120,"rules":[]})"));
  EXPECT_THAT(admin.Get(group), Answered(200, R"({"title":"g","folderUid":"f","interval":120,"rules":[{"uid":"r"}]})"));
  MUST(alerting.Store->SetProvenance(ctx, models::AlertRule{.UID = "r"}, 1, models::ProvenanceFile));
  // Putting a group back as it was read is accepted even though its rule belongs to a file, and
  // the rule keeps that provenance.
  EXPECT_THAT(admin.Put(group, admin.Get(group).Body), Answered(200));
  EXPECT_THAT(ProvenancesOf("alertRule"), ElementsAre(testing::Pair("r", models::ProvenanceFile)));
  MUST(alerting.Store->SetProvenance(ctx, models::AlertRule{.UID = "r"}, 1, models::ProvenanceAPI));
  EXPECT_THAT(admin.Put(group, R"({"interval":15})"), Answered(400));
  EXPECT_THAT(admin.Delete(rules + "/r"), Answered(204));
  // `r` was the last rule of the group, and a group without rules doesn't exist.
  EXPECT_THAT(admin.Get(group), Says(404, "rulegroup not found"));

  graph.Cfg->Quota.Enabled = true;
  // Zero means that no rule may be added, not that there is no limit. It stands at the end because
  // it would block the creation of rules in the steps above.
  graph.Cfg->Quota.Org.AlertRule = 0;
  EXPECT_THAT(admin.Post(rules, rule("r", "first")), Says(403, "quota has been exceeded"));
}

}  // namespace
}  // namespace lumeris::ngalert::api
