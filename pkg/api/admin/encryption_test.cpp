#include "pkg/api/admin/encryption.h"

#include "base/http/testkit/raw_client.h"
#include "base/os/executable.h"
#include "base/tasks/clock.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/serverlock/serverlock.h"
#include "pkg/models/req_context.h"
#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/plugins/testkit/process.h"
#include "pkg/registry/lifetime.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/services/secrets/kvstore/migrations/migrations.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::api {
namespace {

using sqlstore::testkit::CountRows;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;

const std::string Root = "/api/admin/encryption";

testing::Matcher<Answer> Says(int status, std::string_view text) {
  return testing::AllOf(testing::Field("Status", &Answer::Status, status),
                        testing::Field("Body", &Answer::Body, std::string(text)));
}

/// The password that a back end of this server is given for the data source "rain".
std::string PasswordAtBackEnd(Console& console) {
  const auto backEnd = std::make_shared<plugins::testkit::BackEnd>();
  plugins::registry::InMemory& registry = *console.Services().PluginRegistry;
  registry.Remove("checked").Ignore();
  MUST(registry.Add(plugins::testkit::NewPlugin("checked", plugins::TypeDataSource, backEnd)));
  EXPECT_THAT(console.As(console.Admin()).Get("/api/datasources/uid/rain/health"), Answered(200));
  const auto& settings = backEnd->CheckedHealth.PluginContext.DataSourceInstanceSettings;
  return settings ? settings->DecryptedSecureJSONData.at("password") : "no settings";
}

constexpr const char* Rain = R"({"name":"rain","uid":"rain","type":"checked","access":"proxy",
                                 "secureJsonData":{"password":"geheim-7"}})";

class AdminEncryptionAPITest : public testkit::ConsoleTest {
 protected:
  /// What the back end is given after a restart, so that nothing comes from a cache.
  std::string PasswordAfterRestart(const std::string& settings = "") {
    Console restarted({.Driver = GetParam(), .Settings = settings, .Beside = &console});
    MUST(restarted.Services().SecretMigrations->Run(ctx));
    return PasswordAtBackEnd(restarted);
  }

  std::string StoredSecret() {
    return MUST(store.FromSession(ctx, [](db::DBSession& session) {
      return session.QuerySliceString("SELECT value FROM secrets WHERE namespace = 'rain'");
    }))[0][0];
  }

  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*console.Services().SQLStore);
  Caller admin = console.As(console.Admin());
};
ON_ALL_DATABASES(AdminEncryptionAPITest);

TEST_P(AdminEncryptionAPITest, APasswordReachesItsBackEndWhateverBecomesOfTheKeys) {
  const testkit::LogCapture log;
  ASSERT_THAT(admin.Post("/api/datasources", Rain), Answered(200));
  EXPECT_EQ(PasswordAtBackEnd(console), "geheim-7");
  const int64_t keys = CountRows(store, "data_keys");
  std::string stored = StoredSecret();

  EXPECT_THAT(admin.Post(Root + "/rotate-data-keys"), Says(204, ""));
  EXPECT_EQ(CountRows(store, "data_keys", "active = ?", {true}), 0);
  EXPECT_EQ(PasswordAfterRestart(), "geheim-7");

  EXPECT_THAT(admin.Post(Root + "/reencrypt-data-keys"), Says(200, "Data encryption keys re-encrypted successfully"));
  EXPECT_EQ(StoredSecret(), stored);
  EXPECT_EQ(PasswordAfterRestart(), "geheim-7");

  EXPECT_THAT(admin.Post(Root + "/reencrypt-secrets"), Says(200, "Secrets re-encrypted successfully"));
  EXPECT_NE(std::exchange(stored, StoredSecret()), stored);
  EXPECT_GT(CountRows(store, "data_keys"), keys);
  EXPECT_EQ(PasswordAfterRestart(), "geheim-7");

  const std::string incompatible = "[feature_toggles]\nenable = disableSecretsCompatibility";
  EXPECT_EQ(PasswordAfterRestart(incompatible), "geheim-7");
  EXPECT_EQ(CountRows(store, "data_source", "secure_json_data LIKE '%password%'"), 0);
  EXPECT_EQ(PasswordAfterRestart(), "geheim-7");
  EXPECT_EQ(CountRows(store, "data_source", "secure_json_data LIKE '%password%'"), 1);

  EXPECT_THAT(admin.Post(Root + "/rollback-secrets"), Says(200, "Secrets rolled back successfully"));
  EXPECT_EQ(CountRows(store, "data_keys"), 0);
  EXPECT_EQ(PasswordAfterRestart(), "geheim-7");
  EXPECT_EQ(PasswordAtBackEnd(console), "geheim-7");
  testkit::ExpectKeptSecret({"geheim-7"}, console, log);
}

TEST_P(AdminEncryptionAPITest, TellsWhatFailed) {
  ASSERT_THAT(admin.Post("/api/datasources", Rain), Answered(200));
  MUST(store.NewSession(ctx).Exec("UPDATE secrets SET value = 'broken'"));
  for (const char* operation : {"/reencrypt-secrets", "/rollback-secrets"}) {
    EXPECT_THAT(
        admin.Post(Root + operation),
        Answered(206, R"({"message":"Something unexpected happened, refer to the server logs for more details"})"));
  }
  EXPECT_GT(CountRows(store, "data_keys"), 0);

  MUST(store.NewSession(ctx).Exec("ALTER TABLE data_keys RENAME TO out_of_reach"));
  EXPECT_THAT(admin.Post(Root + "/rotate-data-keys"), Answered(500, R"({"message":"Failed to rotate data keys"})"));
  EXPECT_THAT(admin.Post(Root + "/reencrypt-data-keys"),
              Answered(500, R"({"message":"Failed to re-encrypt data keys"})"));
}

/// Works for longer than its client has patience.
struct LongMigration final : secrets::Migrator {
  Result<bool> ReEncryptSecrets(const Context& ctx) override {
    Begun.Set();
    std::ignore = tasks::WaitForEnd(Request);
    MayGoOn = ctx.Check().Ok();
    IsAlone.Set();
    std::ignore = tasks::WaitForEnd(ctx);
    Stopped.Set();
    return false;
  }
  Result<bool> RollBackSecrets(const Context& ctx) override { return ReEncryptSecrets(ctx); }

  Context Request;
  bool MayGoOn = false;
  tasks::Signal Begun;
  tasks::Signal IsAlone;
  tasks::Signal Stopped;
};

TEST(AdminEncryption, GoesOnWithoutItsClientUntilTheServerStops) {
  Console console;
  const wiring::Graph& graph = console.Services();
  LongMigration migration;
  registry::Lifetime lifetime;
  const AdminEncryptionAPI api({.Lifetime = lifetime,
                                .Secrets = *graph.Secrets,
                                .Migrator = migration,
                                .SecretsPlugins = *graph.SecretsPlugins,
                                .SecretsPlugin = *graph.SecretsPlugin,
                                .SecretsStore = *graph.SecretsStore,
                                .Migrations = *graph.SecretMigrations});
  graph.RouteRegister->Group(
      "/long", [&](routing::RouteRegister& routes) { api.RegisterRoutes(routes); },
      [&](models::ReqContext& c) { migration.Request = c.Ctx(); });
  const Caller admin = console.As(console.Admin());
  const auto& [cookie, session] = *admin.Cookies.begin();
  const CancelScope running = Context().WithCancel();
  MUST(lifetime.Run(running));
  {
    http::testkit::RawClient client(console.Address());
    client.Send(
        text::Format("POST /long%s/reencrypt-secrets HTTP/1.1\r\nHost: x\r\nCookie: %s=%s\r\n"
                     "Content-Length: 0\r\n\r\n",
                     Root, cookie, session));
    MUST(migration.Begun.Wait(Context().WithTimeout(1min)));
  }
  MUST(migration.IsAlone.Wait(Context().WithTimeout(1min)));
  running.Cancel();
  MUST(migration.Stopped.Wait(Context().WithTimeout(1min)));
  EXPECT_TRUE(migration.MayGoOn);
}

TEST(AdminSecretsPlugin, IsRefusedWhereNoneIsInstalled) {
  Console console;
  Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Post(Root + "/migrate-secrets/to-plugin"), Says(400, "Secrets plugin is not available"));
  EXPECT_THAT(admin.Post(Root + "/migrate-secrets/from-plugin"), Says(400, "Secrets plugin is not installed"));
  EXPECT_THAT(admin.Post(Root + "/delete-secretsmanagerplugin-secrets"), Says(400, "Secrets plugin is not installed"));
}

/// Each server moves secrets once when it starts, under the lock that the routes need. Returns when so many have.
void AwaitStarts(size_t servers, const testkit::LogCapture& log, sqlstore::SQLStore& store) {
  constexpr size_t Services = 2;
  const Instant end = tasks::DeadlineAfter(1min);
  while (log.Find("Finished secret migration service").size() < servers * Services ||
         CountRows(store, "server_lock", "operation_uid = 'secret migration task '") > 0) {
    ASSERT_LT(tasks::Clock::System().Monotonic(), end);
  }
}

TEST(AdminSecretsPlugin, TakesTheSecretsAndGivesThemBack) {
  const testkit::LogCapture log;
  const testkit::TempFolder folder;
  folder.Write("vault/plugin.json", R"({"id": "vault", "type": "secretsmanager", "backend": true})");
  plugins::testkit::WriteExecutable(folder, text::Concat("vault/secrets_plugin_start_linux_", os::Architecture),
                                    plugins::testkit::PeerScript("Diagnostics SecretsManager"));
  const std::string settings =
      "[paths]\nplugins = " + folder.Path() + "\n[plugins]\nallow_loading_unsigned_plugins = vault\n";
  Console unused(Console::Options{.Settings = settings, .RealTime = true});
  auto& store = dynamic_cast<sqlstore::SQLStore&>(*unused.Services().SQLStore);
  const auto stored = [&] { return CountRows(store, "secrets", "type = 'datasource'"); };
  const std::string deletion = Root + "/delete-secretsmanagerplugin-secrets";

  Caller admin = unused.As(unused.Admin());
  ASSERT_THAT(admin.Post("/api/datasources", Rain), Answered(200));
  EXPECT_THAT(admin.Post(Root + "/migrate-secrets/to-plugin"), Says(400, "Secrets plugin is not available"));
  EXPECT_THAT(admin.Post(deletion), Says(400, "Secrets plugin is not available"));
  EXPECT_EQ(stored(), 1);

  AwaitStarts(1, log, store);
  Console console(
      Console::Options{.Settings = settings + "[secrets]\nuse_plugin = true", .Beside = &unused, .RealTime = true});
  admin = console.As(console.Admin());
  const auto migrate = [&](std::string_view direction) {
    EXPECT_THAT(admin.Post(text::Format("%s/migrate-secrets/%s-plugin", Root, direction)),
                Says(200, text::Format("Secret migration %s plugin triggered successfully", direction)));
  };
  AwaitStarts(2, log, store);
  migrate("from");
  EXPECT_EQ(stored(), 1);
  migrate("to");
  EXPECT_EQ(stored(), 0);
  EXPECT_EQ(PasswordAtBackEnd(console), "geheim-7");
  EXPECT_THAT(admin.Post(deletion), Says(200, "All 1 Secrets Manager plugin secrets deleted"));
  EXPECT_THAT(admin.Post(deletion), Says(200, "All 0 Secrets Manager plugin secrets deleted"));

  MUST(console.Services().ServerLock->LockExecuteAndRelease({}, "secret migration task ", 1min, [&](const Context&) {
    for (const char* direction : {"to", "from"}) {
      EXPECT_THAT(admin.Post(text::Format("%s/migrate-secrets/%s-plugin", Root, direction)),
                  Says(500, text::Format("Secret migration %s plugin failed", direction)));
    }
  }));
}

}  // namespace
}  // namespace lumeris::api
