/*
 * Sends HTTP requests to the notification channel routes and checks the status, the answer and the
 * secure settings that reach the service. The fixture mounts a second set of the routes under a
 * prefix of its own, backed by an in-memory service and two notifier lists that differ in type. A
 * test steers that service through `Failure` and `Stored`, calls as an editor or a viewer, and
 * then reads `Given` to see which secrets came through. The routes keep references to the
 * fixture's members, so a change to one of them shows in the next request.
 */
#include "pkg/api/alerting/notifications.h"

#include "pkg/api/routing/route_register.h"
#include "pkg/models/errors.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/alerting/notifications.h"
#include "pkg/services/alerting/notifiers.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/encryption/encryption.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using models::AlertNotification;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;
using Secrets = std::map<std::string, std::string>;

const std::string Root = "/api/double/api/alert-notifications";

/// One organisation's channels in memory. The secure settings of the last change are in `Given`.
class FakeChannels final : public alerting::AlertNotificationService {
 public:
  using Found = Result<std::optional<AlertNotification>>;

  Result<std::vector<AlertNotification>> GetAllAlertNotifications(const Context&, int64_t) override {
    TRY(Outcome());
    return Stored;
  }
  Found GetAlertNotifications(const Context&, const alerting::GetAlertNotificationsQuery& query) override {
    return Find([&](const AlertNotification& channel) { return channel.Id == query.Id; });
  }
  Found GetAlertNotificationsWithUid(const Context&,
                                     const alerting::GetAlertNotificationsWithUidQuery& query) override {
    return Find([&](const AlertNotification& channel) { return channel.Uid == query.Uid; });
  }
  Result<> CheckSettings(const Context&, const models::CreateAlertNotificationCommand&) override { return Outcome(); }
  Result<AlertNotification> CreateAlertNotificationCommand(
      const Context&, const models::CreateAlertNotificationCommand& command) override {
    TRY(Outcome());
    // The id differs from the 7 that the test's body carries, so a 9 in the answer can only come
    // from this result.
    return AlertNotification{.Id = 9, .Uid = command.Uid, .OrgId = command.OrgId, .Name = command.Name};
  }
  Result<> UpdateAlertNotification(const Context&, const models::UpdateAlertNotificationCommand& command) override {
    // Recorded before the outcome is decided, so `Given` holds the settings of a failing change
    // too.
    Given = command.SecureSettings;
    return Outcome();
  }
  Result<> UpdateAlertNotificationWithUid(const Context&,
                                          const models::UpdateAlertNotificationWithUidCommand& command) override {
    Given = command.SecureSettings;
    TRY(Outcome());
    // A rename has to be stored, or a lookup by the new uid would miss the channel. Without a new
    // uid the old one stays.
    if (!command.NewUid.empty()) {
      Stored.at(0).Uid = command.NewUid;
    }
    return {};
  }
  Result<> DeleteAlertNotification(const Context&, const alerting::DeleteAlertNotificationCommand&) override {
    return Outcome();
  }
  Result<int64_t> DeleteAlertNotificationWithUid(const Context&,
                                                 const alerting::DeleteAlertNotificationWithUidCommand&) override {
    TRY(Outcome());
    return 7;
  }
  Result<> HandleNotificationTestCommand(const Context&, const alerting::NotificationTestCommand& command) override {
    Given = command.SecureSettings;
    return Outcome();
  }

  std::vector<AlertNotification> Stored;
  Secrets Given;
  /// The error of the list and of every change.
  std::optional<Error> Failure;

 private:
  Result<> Outcome() const { return Failure ? Result<>(*Failure) : Result<>(); }

  // Lookups leave `Failure` aside: a test that sets it still finds the channel and sees the error
  // of the change itself. A miss is an empty optional, not an error.
  Found Find(const std::function<bool(const AlertNotification&)>& matches) const {
    const auto found = std::ranges::find_if(Stored, matches);
    return found != Stored.end() ? std::optional(*found) : std::nullopt;
  }
};

// The type tells which of the two lists was served. One option has select choices and the other
// has none, which covers both forms in the JSON: a list and null.
struct OneNotifier final : alerting::Notifiers {
  explicit OneNotifier(std::string type) : type(std::move(type)) {}

  std::vector<alerting::NotifierPlugin> GetNotifiers() const override {
    return {{.Type = type, .Options = {{.Element = "input"}, {.Element = "select", .SelectOptions = {{{"v", "V"}}}}}}};
  }

  const std::string type;
};

class AlertNotificationsAPITest : public ::testing::Test {
 protected:
  explicit AlertNotificationsAPITest(bool isUnifiedAlertingOn = true) {
    // Set before the routes are registered, so that registration and handlers see the same value.
    graph.Cfg->UnifiedAlerting.Enabled = isUnifiedAlertingOn;
    // Beside the real routes.
    graph.RouteRegister->Group("/api/double", [&](routing::RouteRegister& routes) { area.RegisterRoutes(routes); });
    // Encrypted with the key of the same configuration that `area` gets, since an update must
    // decrypt these values to carry them over.
    channels.Stored.push_back({.Id = 7,
                               .Uid = "mail",
                               .OrgId = 1,
                               .Name = "Mail",
                               .Type = "email",
                               .Frequency = 90min,
                               .SecureSettings = MUST(graph.Encryption->EncryptJsonData(
                                   {}, {{"password", "old"}, {"token", "kept"}}, graph.Cfg->SecretKey))});
    editor = console.As(console.NewUser("ed", "Editor"));
    viewer = console.As(console.NewUser("vera"));
  }

  // The order matters: members are built from top to bottom, and `area` binds references to the
  // graph, the channels and both notifier lists, which must therefore stand above it.
  testkit::Console console;
  wiring::Graph& graph = console.Services();
  FakeChannels channels;
  const OneNotifier legacy{"legacy"};
  const OneNotifier unified{"unified"};
  const AlertNotificationsAPI area{{.Cfg = *graph.Cfg,
                                    .Notifications = channels,
                                    .Encryption = *graph.Encryption,
                                    .LegacyNotifiers = legacy,
                                    .UnifiedNotifiers = unified}};
  Caller editor{""};
  Caller viewer{""};
};

TEST_F(AlertNotificationsAPITest, ShowsChannelsWithoutTheirSecrets) {
  const std::string mail = R"({"id":7,"uid":"mail","name":"Mail","type":"email","frequency":"1h30m",
                               "secureFields":{"password":true,"token":true}})";
  EXPECT_THAT(editor.Get(Root), Answered(200, "[" + mail + "]"));
  for (const char* path : {"/7", "/uid/mail"}) {
    EXPECT_THAT(editor.Get(Root + path), Answered(200, mail));
  }
  // An id of 0, an unknown id and an unknown uid all count as missing; only an id that is no
  // number is a bad request.
  for (const char* path : {"/0", "/8", "/uid/x"}) {
    EXPECT_THAT(editor.Get(Root + path), Says(404, "Alert notification not found"));
  }
  EXPECT_THAT(editor.Get(Root + "/x"), Says(400, "notificationId is invalid"));
  // Compared as text, so the order of the fields counts, and so does the absence of the frequency
  // and the secure fields.
  EXPECT_EQ(viewer.Get(Root + "/lookup").Body,
            R"([{"id":7,"uid":"mail","name":"Mail","type":"email","isDefault":false}])");
  for (const char* path : {"", "/7", "/uid/mail"}) {
    EXPECT_THAT(viewer.Get(Root + path), Answered(403));
  }
  channels.Failure = errors::New("out of reach");
  EXPECT_THAT(editor.Get(Root), Says(500, "Failed to get alert notifications"));
  EXPECT_THAT(editor.Get(Root + "/lookup"), Says(500, "Failed to get alert notifications"));
}

TEST_F(AlertNotificationsAPITest, UpdatesKeepTheSecretsThatTheyDoNotName) {
  const std::string rest = R"("name":"Mail","type":"email","settings":{"a":1})";
  // The body's id names the channel, not the path's.
  EXPECT_THAT(editor.Put(Root + "/5", R"({"id":7,"secureSettings":{"password":"new"},)" + rest + "}"),
              Answered(200, R"({"id":7})"));
  // The request names only the password, so "new" replaces "old", while the token is filled in
  // from the stored channel.
  EXPECT_EQ(channels.Given, (Secrets{{"password", "new"}, {"token", "kept"}}));
  // Without any secure settings nothing is filled in, and the service receives an empty map.
  EXPECT_THAT(editor.Put(Root + "/5", R"({"id":7,)" + rest + "}"), Answered(200));
  EXPECT_EQ(channels.Given, Secrets());
  // An empty token still counts as named and isn't replaced by "kept"; the password isn't named
  // and comes back as "old". The body's uid renames the channel, and the answer shows the new one.
  EXPECT_THAT(editor.Put(Root + "/uid/mail", R"({"uid":"post","secureSettings":{"token":""},)" + rest + "}"),
              Answered(200, R"({"id":7,"uid":"post"})"));
  EXPECT_EQ(channels.Given, (Secrets{{"password", "old"}, {"token", ""}}));
  EXPECT_THAT(editor.Put(Root + "/5", R"({"id":8,)" + rest + "}"), Says(404, "Alert notification not found"));
}

TEST_F(AlertNotificationsAPITest, TellsWhatFailed) {
  // One body serves all routes. The id is needed by the update whose channel the body names. A uid
  // is left out on purpose: it would rename the channel, and later rows couldn't find "/uid/mail".
  const std::string channel = R"({"id":7,"name":"n","type":"email","settings":{"a":1}})";
  const struct {
    const char* method;
    const char* path;
    const char* success;
    const char* failure;
  } routes[] = {
      {"POST", "", R"({"id":9,"name":"n"})", "Failed to create alert notification"},
      {"PUT", "/7", R"({"id":7})", "Failed to update alert notification"},
      {"PUT", "/uid/mail", R"({"id":7})", "Failed to update alert notification"},
      {"DELETE", "/7", R"({"message":"Notification deleted"})", "Failed to delete alert notification"},
      {"DELETE", "/uid/mail", R"({"message":"Notification deleted","id":7})", "Failed to delete alert notification"},
      {"POST", "/test", R"({"message":"Test notification sent"})", "Failed to send alert notifications"},
  };
  for (const auto& [method, path, success, failure] : routes) {
    SCOPED_TRACE(text::Format("%s %s", method, path));
    // The row before left its error behind.
    channels.Failure.reset();
    EXPECT_THAT(editor.Do(method, Root + path, channel), Answered(200, success));
    channels.Failure = errors::New("out of reach");
    EXPECT_THAT(editor.Do(method, Root + path, channel), Says(500, failure));
    // The error is still set here, so a 403 shows that the role is checked before the service is
    // asked.
    EXPECT_THAT(viewer.Do(method, Root + path, channel), Answered(403));
  }

  const Error invalid = errors::Of(alerting::ValidationError{"Invalid UID"});
  // The same error needn't give the same status everywhere: a validation error is a 400 for
  // creating, testing and updating by id, but a 500 for updating by uid.
  const std::tuple<const char*, const char*, Error, int, std::string_view> cases[] = {
      {"POST", "", models::ErrAlertNotificationWithSameNameExists, 409, "Failed to create alert notification"},
      {"POST", "", models::ErrAlertNotificationWithSameUIDExists, 409, "Failed to create alert notification"},
      {"POST", "", invalid, 400, "alert validation error: Invalid UID"},
      {"PUT", "/7", invalid, 400, "alert validation error: Invalid UID"},
      {"PUT", "/uid/mail", invalid, 500, "Failed to update alert notification"},
      {"PUT", "/7", models::ErrAlertNotificationNotFound, 404, "alert notification not found"},
      {"PUT", "/uid/mail", models::ErrAlertNotificationNotFound, 404, "alert notification not found"},
      {"DELETE", "/7", models::ErrAlertNotificationNotFound, 404, "alert notification not found"},
      {"DELETE", "/uid/mail", models::ErrAlertNotificationNotFound, 404, "alert notification not found"},
      {"POST", "/test", invalid, 400, "alert validation error: Invalid UID"},
      {"POST", "/test", models::ErrSmtpNotConfigured, 412, models::ErrSmtpNotConfigured.Text},
  };
  for (const auto& [method, path, failure, status, message] : cases) {
    channels.Failure = failure;
    EXPECT_THAT(editor.Do(method, Root + path, channel), Says(status, message)) << method << " " << path;
  }
  // The error of the last case is still set, so a 400 rather than a 412 shows that the incomplete
  // body is refused before the service is called.
  EXPECT_THAT(editor.Post(Root, R"({"name":"n"})"), Says(400, "bad request data"));
}

TEST_F(AlertNotificationsAPITest, OffersTheNotifiersOfUnifiedAlertingToEverybody) {
  EXPECT_THAT(viewer.Get("/api/double/api/alert-notifiers"), Answered(200, R"([{"type":"unified","options":[
      {"element":"input","selectOptions":null,"showWhen":{"field":"","is":""}},
      {"element":"select","selectOptions":[{"value":"v","label":"V"}]}]}])"));
}

class WithLegacyAlerting : public AlertNotificationsAPITest {
 protected:
  WithLegacyAlerting() : AlertNotificationsAPITest(false) {}
};

TEST_F(WithLegacyAlerting, OffersItsNotifiersToEditors) {
  // The viewer whom unified alerting lets in is refused once it is off.
  EXPECT_THAT(viewer.Get("/api/double/api/alert-notifiers"), Answered(403));
  EXPECT_THAT(editor.Get("/api/double/api/alert-notifiers"), Answered(200, R"([{"type":"legacy"}])"));
}

}  // namespace
}  // namespace lumeris::api
