/*
 * Checks the migrations together with the provider that runs them, on the databases under test.
 * `Start` plays a start of the server, whose pass logs failures, while `TriggerPluginMigration`
 * returns them. Data sources are replaced by a recorder, and the plug-in's `Objection` lets a test
 * refuse a call or act in the middle of a migration. Most tests break a migration at some step and
 * then check that no secret was lost and no newer value overwritten.
 */
#include "pkg/services/secrets/kvstore/migrations/migrations.h"

#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/serverlock/serverlock.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/datasources/testkit/idle.h"
#include "pkg/services/secrets/kvstore/testkit/fixture.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::secrets::kvstore::migrations {
namespace {

using datasources::DataSource;
using sqlstore::testkit::CountRows;
using Held = testkit::MemoryPlugin::Secrets;

/// Keeps the updates that it is asked for.
struct RecordedDataSources final : datasources::testkit::IdleDataSources {
  Result<std::vector<DataSource>> GetAllDataSources(const Context&) override { return All; }

  // A data source that isn't in `Secure` gets an empty map, which stands for one without secrets.
  Result<PlainJsonData> DecryptedValues(const Context&, const DataSource& dataSource) override {
    return Secure[dataSource.Id];
  }

  // A refused update is not recorded, so `Updates` has just those that went through.
  Result<DataSource> UpdateDataSource(const Context&, const datasources::UpdateDataSourceCommand& command) override {
    if (command.Id == Refused) {
      return Refusal;
    }
    Updates.push_back(command);
    return DataSource{};
  }

  std::vector<DataSource> All;
  std::map<int64_t, PlainJsonData> Secure;
  int64_t Refused = 0;
  Error Refusal = errors::New("refused");
  std::vector<datasources::UpdateDataSourceCommand> Updates;
};

class SecretMigrationsTest : public testkit::SecretsStoreTest {
 protected:
  /// A start of the server with its pass.
  void Start() {
    MUST(Restart());
    // Built after `Restart`, from the store and the plug-in that `served` and `remote` point to
    // now.
    provider = ProvideSecretMigrationProvider(
        around.Cfg, locks,
        {ProvideDataSourceMigrationService(dataSources, *served, *values, features),
         ProvideMigrateToPluginService(*served, *remote, around.Clock),
         ProvideMigrateFromPluginService(store, *secrets.Service, *remote, around.Clock)});
    MUST(provider->Run(ctx));
  }

  // No call has an empty name, so `Refuse("")` lifts the refusal. The name is kept as a view and
  // must outlive the objection, as the literals passed here do.
  void Refuse(std::string_view refused) {
    plugin.Objection = [refused](std::string_view call) { return call == refused ? "sealed" : ""; };
  }

  std::optional<std::string> Status() { return MUST(values->Get(ctx, 0, "datasource", "secretMigrationStatus")); }
  bool IsFatal() { return MUST(remote->IsPluginStartupErrorFatal(ctx)); }
  void Exec(std::string_view statement) { MUST(store.NewSession(ctx).Exec(statement)); }

  const lumeris::testkit::LogCapture capture;
  serverlock::ServerLockService locks{store, around.Tracer, around.Clock};
  RecordedDataSources dataSources;
  std::unique_ptr<SecretMigrationProvider> provider;
};
ON_ALL_DATABASES(SecretMigrationsTest);

TEST_P(SecretMigrationsTest, DataSourcesAreRewrittenOnceForEachSwitchOfTheToggle) {
  dataSources.All = {{.Id = 1,
                      .OrgId = 2,
                      .Name = "old",
                      .Password = "p",
                      .User = "u",
                      .BasicAuthPassword = "b",
                      .IsDefault = true,
                      .ReadOnly = true},
                     {.Id = 2, .Name = "new"}};
  dataSources.Secure[1] = {{"password", "newer"}};
  dataSources.Refused = 2;
  Start();
  // The second data source was refused, so the status stays unset although the first was updated.
  // Both services of the pass still report that they finished.
  EXPECT_EQ(Status(), std::nullopt);
  EXPECT_EQ(capture.Find("Stopped secret migration service").at(0).at("reason"), "refused");
  EXPECT_EQ(capture.Find("Finished secret migration service").size(), 2U);
  const datasources::UpdateDataSourceCommand update = dataSources.Updates.at(0);
  // The secrets come from `DecryptedValues`, which has "newer", and not from the old field with
  // "p".
  EXPECT_EQ(update.SecureJsonData, (PlainJsonData{{"password", "newer"}}));
  EXPECT_TRUE(update.OrgId == 2 && update.Name == "old" && update.User == "u" && update.IsDefault && update.ReadOnly);

  // Somebody was quicker.
  dataSources.Refusal = datasources::DataSourceOldVersionError;
  Start();
  EXPECT_EQ(Status(), "compatible");

  dataSources.Refused = 0;
  // Two starts for each switch give two updates, one per data source, so the second start did
  // nothing. The data source "new" is rewritten each time because the recorder stores nothing and
  // the store never gets its entry.
  for (const bool disabled : {true, false, true}) {
    features = {disabled ? featuremgmt::FlagDisableSecretsCompatibility : ""};
    dataSources.Updates.clear();
    Start();
    Start();
    ASSERT_EQ(dataSources.Updates.size(), 2U);
    EXPECT_TRUE(dataSources.Updates[1].SecureJsonData.empty());
    EXPECT_EQ(Status(), disabled ? "complete" : "compatible");
  }
}

TEST_P(SecretMigrationsTest, WhatCanBeReadMovesToThePluginOnceAllOfItIsCopied) {
  ASSERT_OK(table->Set(ctx, 1, "a", "t", "one"));
  ASSERT_OK(table->Set(ctx, 2, "b", "t", "two"));
  // This row can't be decrypted, so it can't be copied. It has to stay in the table when the
  // others are deleted.
  sqlstore::testkit::InsertRow(store, "secrets", {{"value", "damaged!"}});
  Configure("use_plugin", false);
  Start();
  EXPECT_EQ(plugin.Held, Held());

  Configure("use_plugin", true);
  // Lets the first secret into the plug-in and refuses later ones. Before it refuses, the secret
  // of organisation 2 must still be readable through the server's store.
  plugin.Objection = [&](std::string_view call) {
    if (call != "SetSecret" || plugin.Held.empty()) {
      return "";
    }
    EXPECT_EQ(MUST(served->Get(ctx, 2, "b", "t")), "two");
    return "sealed";
  };
  Start();
  EXPECT_FAILS(provider->TriggerPluginMigration(ctx, true), "sealed");
  // One secret was copied, yet all three rows are still there, because deletion waits until every
  // copy has succeeded.
  EXPECT_EQ(CountRows(store, "secrets"), 3);

  Refuse("");
  EXPECT_OK(provider->TriggerPluginMigration(ctx, true));
  EXPECT_EQ(plugin.Held, (Held{{{1, "a", "t"}, "one"}, {{2, "b", "t"}, "two"}}));
  EXPECT_EQ(CountRows(store, "secrets"), 1);
  EXPECT_EQ(CountRows(store, "secrets", "value = 'damaged!'"), 1);
  EXPECT_EQ(capture.Find("Cleaning secret 2 of 2").size(), 1U);
}

TEST_P(SecretMigrationsTest, RowsThatCouldNotBeDeletedAreNotCopiedOverNewerValues) {
  features = {featuremgmt::FlagDisableSecretsCompatibility};
  ASSERT_OK(table->Set(ctx, 1, "a", "t", "old"));
  ASSERT_OK(table->Set(ctx, 1, "b", "t", "old"));
  around.Clock.Advance(1s);
  // Takes the table away at a call to the plug-in that still holds nothing. The rows have been
  // read by then, so the copies succeed and the deletions fail.
  plugin.Objection = [&](std::string_view) {
    if (plugin.Held.empty()) {
      Exec("ALTER TABLE secrets RENAME TO out_of_reach");
    }
    return "";
  };
  Start();
  EXPECT_EQ(capture.Find("plugin migrator encountered error while deleting unified secrets").size(), 1U);
  EXPECT_FALSE(IsFatal());
  Exec("ALTER TABLE out_of_reach RENAME TO secrets");

  // Now "a" is newer in the plug-in and "b" in the table, while the table may still have the old
  // row of "a". The second pass must carry over "b" without bringing "a" back to "old".
  ASSERT_OK(served->Set(ctx, 1, "a", "t", "newer in the plug-in"));
  ASSERT_OK(table->Set(ctx, 1, "b", "t", "newer in the table"));
  Start();
  EXPECT_EQ(plugin.Held, (Held{{{1, "a", "t"}, "newer in the plug-in"}, {{1, "b", "t"}, "newer in the table"}}));
  EXPECT_EQ(CountRows(store, "secrets"), 0);
  EXPECT_TRUE(IsFatal());
  EXPECT_EQ(CountRows(store, "kv_store", "namespace = 'secretsmanagerplugin'"), 1);
}

TEST_P(SecretMigrationsTest, WhatTheTableHasIsKeptInEitherDirectionUnlessItIsEmpty) {
  struct Case {
    std::string InTable;
    std::optional<std::string> InPlugin;
    std::string Kept;
  };
  const std::string old = R"({"password":"old"})";
  const std::string changed = R"({"password":"new"})";
  // Each case gives the table's value, the plug-in's, and the one to be kept. An empty "{}" in the
  // table yields to `old`, but stays if the plug-in has nothing. The text "null" is not that empty
  // entry, so it wins like any other value.
  const Case cases[] = {{"{}", {}, "{}"},        {"{}", old, old},         {changed, {}, changed},
                        {changed, old, changed}, {changed, "{}", changed}, {"null", old, "null"}};
  Start();
  for (const auto& [inTable, inPlugin, kept] : cases) {
    for (const bool toPlugin : {true, false}) {
      SCOPED_TRACE(
          text::Format("%s, plug-in: %s, to the plug-in: %v", inTable, inPlugin.value_or("nothing"), toPlugin));
      ASSERT_OK(table->Set(ctx, 1, "rain", "datasource", inTable));
      plugin.Held.clear();
      if (inPlugin) {
        plugin.Held = {{{1, "rain", "datasource"}, *inPlugin}};
      }
      ASSERT_OK(provider->TriggerPluginMigration(ctx, toPlugin));
      const std::optional<std::string> left = MUST(table->Get(ctx, 1, "rain", "datasource"));
      // The secret must end up in the target alone: the side it came from is empty afterwards, in
      // both directions.
      if (toPlugin) {
        EXPECT_EQ(plugin.Held, (Held{{{1, "rain", "datasource"}, kept}}));
        EXPECT_EQ(left, std::nullopt);
      } else {
        EXPECT_EQ(plugin.Held, Held());
        EXPECT_EQ(left, kept);
      }
    }
  }
}

TEST_P(SecretMigrationsTest, WhatChangesAfterABrokenMigrationStaysChanged) {
  Start();
  ASSERT_OK(table->Set(ctx, 1, "a", "t", "old"));
  ASSERT_OK(table->Set(ctx, 1, "b", "t", "old"));
  plugin.Objection = [](std::string_view) { return "sealed"; };
  EXPECT_FALSE(provider->TriggerPluginMigration(ctx, true));
  plugin.Objection = [](std::string_view) { return ""; };
  // Written between the broken migration and its repetition. The old row of "a" must not replace
  // it, while "b", which nobody touched, is still carried over.
  ASSERT_OK(served->Set(ctx, 1, "a", "t", "new"));

  ASSERT_OK(provider->TriggerPluginMigration(ctx, true));
  EXPECT_EQ(plugin.Held, (Held{{{1, "a", "t"}, "new"}, {{1, "b", "t"}, "old"}}));
}

TEST_P(SecretMigrationsTest, WhatChangesDuringAMigrationStaysChanged) {
  Start();
  ASSERT_OK(table->Set(ctx, 1, "a", "t", "old"));
  bool isSaved = false;
  plugin.Objection = [&](std::string_view call) {
    // Saves a newer value while the old one is on its way into the plug-in. `std::exchange` sets
    // the flag before the nested `Set`, which calls the plug-in again and would otherwise recurse
    // without end.
    if (call == "SetSecret" && !std::exchange(isSaved, true)) {
      EXPECT_OK(served->Set(ctx, 1, "a", "t", "new"));
    }
    return "";
  };
  for (int pass = 0; pass < 2; pass++) {
    ASSERT_OK(provider->TriggerPluginMigration(ctx, true));
    // Ten seconds outlast the cache, so the read shows what is stored. The second pass makes sure
    // that no old row was left to be copied later.
    around.Clock.Advance(10s);
    EXPECT_EQ(MUST(served->Get(ctx, 1, "a", "t")), "new");
  }
  EXPECT_EQ(CountRows(store, "secrets"), 0);
}

TEST_P(SecretMigrationsTest, SecretsComeBackFromThePluginWhichIsThenReleased) {
  Configure("use_plugin", false);
  Configure("migrate_from_plugin", true);
  plugin.Installed = false;
  Start();
  EXPECT_EQ(capture.Find("Stopped secret migration service").at(0).at("reason"),
            "remote secret management plugin is unavailable");

  plugin.Installed = true;
  plugin.Held = {{{1, "a", "t"}, "one"}, {{2, "b", "t"}, "two"}};
  ASSERT_OK(remote->SetPluginStartupErrorFatal(ctx, true));
  // If the secrets can't be listed, nothing has moved, so the plug-in must keep running and stay
  // required.
  Refuse("GetAllSecrets");
  EXPECT_FAILS(provider->TriggerPluginMigration(ctx, false), "sealed");
  EXPECT_TRUE(plugin.Running && IsFatal());

  Refuse("DeleteSecret");
  EXPECT_OK(provider->TriggerPluginMigration(ctx, false));
  // Both deletions failed, but both secrets are in the table. The migration counts as done, and
  // the plug-in is stopped and no longer required.
  EXPECT_EQ(capture.Find("Error deleting secret from plugin after migration").size(), 2U);
  EXPECT_EQ(MUST(table->Get(ctx, 2, "b", "t")), "two");
  EXPECT_FALSE(plugin.Running || IsFatal());

  Refuse("");
  Configure("use_plugin", true);
  // Without the table the copies fail, and the plug-in must keep both secrets. The next attempt
  // empties it but leaves it running, as "use_plugin" is now set.
  Exec("ALTER TABLE secrets RENAME TO out_of_reach");
  EXPECT_FALSE(provider->TriggerPluginMigration(ctx, false).Ok());
  EXPECT_EQ(plugin.Held.size(), 2U);
  Exec("ALTER TABLE out_of_reach RENAME TO secrets");
  EXPECT_OK(provider->TriggerPluginMigration(ctx, false));
  EXPECT_EQ(plugin.Held, Held());
  EXPECT_TRUE(plugin.Running);
}

TEST_P(SecretMigrationsTest, NothingMovesWhileAnotherInstanceHoldsTheLock) {
  // Takes the provider's lock under its exact name, trailing space included. The pass at the start
  // only logs that the lock is taken, while the triggered migration returns the error.
  ASSERT_OK(locks.LockExecuteAndRelease(ctx, "secret migration task ", 10min, [&](const Context&) {
    Start();
    EXPECT_FAILS(provider->TriggerPluginMigration(ctx, true),
                 "there is already a lock for this actionName: secret migration task ");
  }));
  EXPECT_EQ(Status(), std::nullopt);
  EXPECT_EQ(capture.Find("Server lock for secret migration already exists").size(), 1U);
}

}  // namespace
}  // namespace lumeris::secrets::kvstore::migrations
