/*
 * Checks the secrets store on the databases under test: the table, the plug-in that can take its
 * place, the cache around either, and the flag that makes the plug-in a condition of starting.
 * `served` is the store as the server uses it, made by `Restart` from the current settings and
 * toggles, while `table` works on the database directly and so plays another instance or leaves
 * rows behind. The tests set what the plug-in holds, what it refuses and how it starts. Cached
 * entries age when a test advances the clock, so expiry needs no waiting.
 */
#include <future>

#include "base/crypto/encoding.h"
#include "base/prom/exposition.h"
#include "base/tasks/clock.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/secrets/kvstore/cache.h"
#include "pkg/services/secrets/kvstore/plugin.h"
#include "pkg/services/secrets/kvstore/testkit/fixture.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::secrets::kvstore {
namespace {

using testing::HasSubstr;
using testing::UnorderedElementsAre;
using OnStart = testkit::MemoryPlugin::OnStart;

class SecretsKVStoreTest : public testkit::SecretsStoreTest {
 protected:
  // Looks under the type "t" and ends in `MUST`, so a failing store does not pass for an absent
  // secret. An absent secret gives nullopt, a stored empty one gives "".
  std::optional<std::string> Get(SecretsKVStore& from, std::string_view space, int64_t orgId = 1) {
    return MUST(from.Get(ctx, orgId, space, "t"));
  }

  int64_t Rows() { return sqlstore::testkit::CountRows(store, "secrets"); }
};
ON_ALL_DATABASES(SecretsKVStoreTest);

TEST_P(SecretsKVStoreTest, TheTableAndThePluginKeepSecretsByAddress) {
  // The plug-in goes first because its pass leaves the table without rows, which the last check
  // confirms. The pass on the table therefore starts empty.
  for (const bool usePlugin : {true, false}) {
    Configure("use_plugin", usePlugin);
    ASSERT_OK(Restart());
    // Reads through `uncached` show what was stored. Through `served` they could be answered from
    // what `Set` had just put into the cache.
    SecretsKVStore& uncached = *MUST(GetUnwrappedStoreFromCache(*served));
    for (const int64_t orgId : {-1, 0, 1}) {
      ASSERT_OK(served->Set(ctx, orgId, "a", "t", "first"));
    }
    ASSERT_OK(served->Set(ctx, 0, "a", "t", ""));
    ASSERT_OK(served->Set(ctx, 1, "a", "other type", "x"));
    EXPECT_EQ(Get(uncached, "a", 0), "");
    EXPECT_EQ(Get(uncached, "a", 1), "first");
    EXPECT_EQ(Get(uncached, "", 1), std::nullopt);
    EXPECT_THAT(MUST(served->Keys(ctx, 0, "a", "t")), UnorderedElementsAre(Key{0, "a", "t"}));
    // The organisations -1, 0 and 1 each hold "a" with the type "t", which makes three. The entry
    // with "other type" must not be counted.
    EXPECT_EQ(MUST(served->Keys(ctx, AllOrganizations, "a", "t")).size(), 3U);

    ASSERT_OK(served->Del(ctx, -1, "a", "t"));
    ASSERT_OK(served->Del(ctx, -1, "a", "t"));
    ASSERT_OK(served->Rename(ctx, 1, "a", "t", "b"));
    // Renaming what is absent must leave the target alone: "b" still has the value "first" in the
    // list below.
    ASSERT_OK(served->Rename(ctx, 1, "missing", "t", "b"));
    EXPECT_EQ(Get(*served, "a", -1), std::nullopt);
    EXPECT_EQ(Get(*served, "a"), std::nullopt);
    std::vector<std::string> all;
    for (const Item& item : MUST(served->GetAll(ctx))) {
      all.push_back(text::Format("%d/%s/%s=%s", item.OrgId, item.Namespace, item.Type, item.Value));
    }
    EXPECT_THAT(all, UnorderedElementsAre("0/a/t=", "1/b/t=first", "1/a/other type=x"));
    EXPECT_EQ(Rows(), usePlugin ? 0 : 3);
  }
}

TEST_P(SecretsKVStoreTest, ARowIsUnpaddedBase64OfAnEnvelopeAndIsDecryptedOnce) {
  ASSERT_OK(table->Set(ctx, 1, "a", "t", "hunter22"));
  const std::string stored = MUST(store.NewSession(ctx).Find<Item>()).at(0).Value;
  // Padded Base64 has a length divisible by 4, so a remainder shows that the padding was left off.
  EXPECT_NE(stored.size() % 4, 0U);
  EXPECT_TRUE(Envelope::Marks(MUST(crypto::Base64Decode(stored, crypto::Base64::StandardUnpadded))));

  EXPECT_EQ(Get(*table, "a"), "hunter22");
  EXPECT_EQ(Get(*table, "a"), "hunter22");
  around.Clock.Advance(1500ms);
  ASSERT_OK(table->Set(ctx, 1, "a", "t", "changed"));
  EXPECT_EQ(Get(*table, "a"), "changed");
  // The three reads above, two of "hunter22" and one of "changed", cost one decryption together.
  // The counter is read before `GetAll`, so that call has no part in it.
  EXPECT_THAT(prom::Expose(secrets.Metrics.Gather()), HasSubstr("{operation=\"decrypt\",success=\"true\"} 1\n"));
  const Item row = MUST(table->GetAll(ctx)).at(0);
  // The clock went on by 1.5 s, but the row's times differ by 1 s, as they are kept in whole
  // seconds.
  EXPECT_EQ(row.Updated - row.Created, 1s);
}

TEST_P(SecretsKVStoreTest, WritesWithinOneSecondLeaveNoOldValueInUse) {
  ASSERT_OK(table->Set(ctx, 1, "a", "t", "old"));
  EXPECT_EQ(Get(*table, "a"), "old");
  // The clock stands still, so both writes carry the same update time. If the first store
  // recognised its decrypted value by that time alone, it would still answer "old".
  ASSERT_OK(OpenTable()->Set(ctx, 1, "a", "t", "by another instance"));
  EXPECT_EQ(Get(*table, "a"), "by another instance");

  EXPECT_FAILS(store.InTransaction(ctx,
                                   [&](const Context& within) -> Result<> {
                                     // This write passes through the same store that is read after
                                     // the rollback, so a value remembered here would show up
                                     // there.
                                     TRY(table->Set(within, 1, "a", "t", "never committed"));
                                     return errors::New("rolled back");
                                   }),
               "rolled back");
  EXPECT_EQ(Get(*table, "a"), "by another instance");
}

TEST_P(SecretsKVStoreTest, ARenameReplacesWhatWasLeftOverButNotItself) {
  const auto cached = WithCache(OpenTable(), around.Clock, 5s, 5min);
  ASSERT_OK(cached->Set(ctx, 1, "b", "t", "left over"));
  ASSERT_OK(table->Set(ctx, 2, "b", "t", "of another organisation"));
  ASSERT_OK(table->Set(ctx, 1, "a", "t", "moved"));

  ASSERT_OK(cached->Rename(ctx, 1, "a", "t", "b"));
  EXPECT_EQ(Get(*cached, "b"), "moved");
  // Where the database compares names without regard to case, the row "b" itself lies at the new
  // address "B". Clearing that address first must not delete the row that is being renamed.
  ASSERT_OK(cached->Rename(ctx, 1, "b", "t", "B"));
  EXPECT_EQ(Get(*table, "B"), "moved");
  // What remains is the moved secret and that of organisation 2. The row "left over" was replaced.
  EXPECT_EQ(Rows(), 2);
}

TEST_P(SecretsKVStoreTest, TheSecondRowOfSimultaneousFirstWritesNeverComesToLight) {
  // Gives one address two rows, as two servers do that both find it empty and insert. The store
  // would update the existing row on a second `Set`, so the first row is written under "other" and
  // then moved by plain SQL.
  const auto writeTwice = [&](std::string_view space) {
    MUST(table->Set(ctx, 1, "other", "t", "first"));
    MUST(table->Set(ctx, 1, space, "t", "second"));
    MUST(store.NewSession(ctx).Exec("UPDATE secrets SET namespace = ? WHERE namespace = 'other'", space));
  };
  for (const std::string_view space : {"set", "deleted", "renamed"}) {
    writeTwice(space);
    EXPECT_EQ(Get(*table, space), "first");
  }
  ASSERT_OK(table->Set(ctx, 1, "set", "t", "changed"));
  ASSERT_OK(table->Del(ctx, 1, "deleted", "t"));
  ASSERT_OK(table->Rename(ctx, 1, "renamed", "t", "new name"));
  EXPECT_EQ(Get(*table, "set"), "changed");
  EXPECT_EQ(Get(*table, "new name"), "first");
  // Three addresses with two rows each make six. `Set` and `Rename` must leave one row each and
  // `Del` none, or the second value would surface later.
  EXPECT_EQ(Rows(), 2);
}

TEST_P(SecretsKVStoreTest, TheCacheKeepsNothingOfATransactionThatIsRolledBack) {
  const auto cached = WithCache(OpenTable(), around.Clock, 5s, 5min);
  ASSERT_OK(cached->Set(ctx, 1, "a", "t", "of a"));
  ASSERT_OK(cached->Set(ctx, 1, "b", "t", "of b"));
  EXPECT_FAILS(store.InTransaction(ctx,
                                   [&](const Context& within) -> Result<> {
                                     // Both entries are in the cache by now, and both addresses
                                     // change within the transaction. After the rollback neither
                                     // the moved nor the new value may be found there.
                                     TRY(cached->Rename(within, 1, "a", "t", "b"));
                                     TRY(cached->Set(within, 1, "a", "t", "never committed"));
                                     EXPECT_EQ(TRY(cached->Get(within, 1, "a", "t")), "never committed");
                                     return errors::New("rolled back");
                                   }),
               "rolled back");
  EXPECT_EQ(Get(*cached, "a"), "of a");
  EXPECT_EQ(Get(*cached, "b"), "of b");
}

TEST_P(SecretsKVStoreTest, ATransactionBuildsOnWhatIsStoredAndItsCommitIsSeenAtOnce) {
  const auto cached = WithCache(OpenTable(), around.Clock, 5s, 5min);
  ASSERT_OK(cached->Set(ctx, 1, "a", "t", "cached"));
  ASSERT_OK(table->Set(ctx, 1, "a", "t", "by another instance"));
  ASSERT_OK(store.InTransaction(ctx, [&](const Context& within) -> Result<> {
    // The cache still holds "cached" for this address. Amending that instead of the stored value
    // would undo the other instance's write.
    const std::string stored = TRY(cached->Get(within, 1, "a", "t")).value();
    TRY(cached->Set(within, 1, "a", "t", stored + ", amended"));
    // This read runs outside the transaction, between its write and its commit, and rightly gets
    // the committed value. It must not stay in the cache, for the clock does not move before the
    // last check.
    EXPECT_EQ(Get(*cached, "a"), "by another instance");
    return {};
  }));
  EXPECT_EQ(Get(*cached, "a"), "by another instance, amended");
}

TEST_P(SecretsKVStoreTest, ADamagedRowIsAnErrorOrIsMarked) {
  // "!!" is not Base64, so this row fails before decryption. The row "b" is truly empty, and
  // `GetAll` has to tell the two apart by `Undecryptable`.
  sqlstore::testkit::InsertRow(store, "secrets", {{"org_id", 1}, {"namespace", "a"}, {"type", "t"}, {"value", "!!"}});
  ASSERT_OK(table->Set(ctx, 1, "b", "t", ""));
  EXPECT_FAILS(table->Get(ctx, 1, "a", "t"), HasSubstr("illegal base64"));
  for (const Item& item : MUST(table->GetAll(ctx))) {
    EXPECT_EQ(item.Value, "");
    EXPECT_EQ(item.Undecryptable, item.Namespace == "a");
  }
}

TEST_P(SecretsKVStoreTest, AClientThatHasLeftIsNoError) {
  const lumeris::testkit::LogCapture log;
  const CancelScope connection = ctx.WithCancel();
  connection.Cancel();
  EXPECT_FAILS(OpenTable()->Get(connection, 1, "a", "t"), ErrCanceled);
  EXPECT_THAT(log.Lines(), testing::Not(testing::Contains(HasSubstr("level=error"))));
}

TEST_P(SecretsKVStoreTest, TheCacheKeepsFindingsForFiveSecondsAndNoFailures) {
  ASSERT_OK(Restart());
  EXPECT_EQ(Get(*served, "1ab"), std::nullopt);
  // Organisation, namespace and type written one after the other give "11abt" for all three
  // addresses: 1+1ab+t, 11+ab+t and 1+1a+bt. A cache key without clear borders would mix them up.
  // The first address was also just missed, which must not be remembered.
  plugin.Held = {{{1, "1ab", "t"}, "one"}, {{11, "ab", "t"}, "eleven"}, {{1, "1a", "bt"}, "shifted"}};
  EXPECT_EQ(Get(*served, "1ab"), "one");
  EXPECT_EQ(Get(*served, "ab", 11), "eleven");
  EXPECT_EQ(MUST(served->Get(ctx, 1, "1a", "bt")), "shifted");

  // From here on the plug-in refuses every call, so whatever is still read comes from the cache.
  // At 4 s that is "one", which the refused `Set` has not replaced; at 6 s the entry has expired
  // and the refusal comes through.
  plugin.Objection = [](std::string_view) { return "sealed"; };
  EXPECT_FAILS(served->Set(ctx, 1, "1ab", "t", "refused"), "sealed");
  around.Clock.Advance(4s);
  EXPECT_EQ(Get(*served, "1ab"), "one");
  around.Clock.Advance(2s);
  EXPECT_FAILS(served->Get(ctx, 1, "1ab", "t"), "sealed");
  EXPECT_FAILS(GetUnwrappedStoreFromCache(*table), "SecretsKVStore is not a CachedKVStore");
}

TEST_P(SecretsKVStoreTest, ThePluginsOwnWordsAreToldFromAFailedCall) {
  ASSERT_OK(Restart());
  for (const bool friendly : {true, false}) {
    // Text in a successful answer is the plug-in's own message and becomes the user-friendly
    // error. An error is a call that failed, and keeps its text without that type.
    plugin.Objection = [&](std::string_view) {
      return friendly ? Result<std::string>("sealed") : errors::New("sealed");
    };
    for (const Result<>& outcome : {served->Get(ctx, 1, "a", "t").Status(), served->Set(ctx, 1, "a", "t", "v"),
                                    served->Del(ctx, 1, "a", "t"), served->Keys(ctx, 1, "a", "t").Status(),
                                    served->Rename(ctx, 1, "a", "t", "b"), served->GetAll(ctx).Status()}) {
      ASSERT_FAILS(outcome, "sealed");
      EXPECT_EQ(outcome.Err().As<datasources::ErrDatasourceSecretsPluginUserFriendly>() != nullptr, friendly);
    }
  }
}

TEST_P(SecretsKVStoreTest, ASilentPluginFreesTheOneWriteLockOfSQLiteInTime) {
  ASSERT_OK(Restart());
  // Collects the distinct deadlines under which the plug-in is called during a `Set` and a
  // `Rename`. Equal deadlines count once, as this is a set.
  const auto deadlinesOf = [&](const Context& within) -> Result<std::set<Instant>> {
    plugin.Deadlines.clear();
    TRY(served->Set(within, 1, "a", "t", "v"));
    TRY(served->Rename(within, 1, "a", "t", "b"));
    return plugin.Deadlines;
  };
  const std::set<Instant> unlimited{Never};
  const std::set<Instant> deadlines = MUST(store.FromSharedTransaction(ctx, deadlinesOf));
  if (store.GetDialect().DriverName() == migrator::SQLite) {
    // One element means that the calls in a transaction share one deadline, so their waits do not
    // add up. The bound is computed after the calls, hence `Le`.
    EXPECT_THAT(deadlines, testing::ElementsAre(testing::Le(tasks::DeadlineAfter(4s))));
  } else {
    EXPECT_EQ(deadlines, unlimited);
  }
  EXPECT_EQ(MUST(deadlinesOf(ctx)), unlimited);
}

TEST_P(SecretsKVStoreTest, WhatWaitsInTheTableIsNewerUnlessItIsEmpty) {
  ASSERT_OK(Restart());
  SecretsKVStore& inPlugin = *MUST(GetUnwrappedStoreFromCache(*served));
  for (const char* space : {"changed", "emptied", "damaged"}) {
    ASSERT_OK(inPlugin.Set(ctx, 1, space, "t", "plug-in"));
  }
  ASSERT_OK(table->Set(ctx, 1, "changed", "t", "table"));
  ASSERT_OK(table->Set(ctx, 1, "table only", "t", "table"));
  ASSERT_OK(table->Set(ctx, 1, "emptied", "t", "{}"));
  sqlstore::testkit::InsertRow(store, "secrets",
                               {{"org_id", 1}, {"namespace", "damaged"}, {"type", "t"}, {"value", "!!"}});
  EXPECT_EQ(Get(inPlugin, "changed"), "table");
  EXPECT_EQ(Get(inPlugin, "table only"), "table");
  EXPECT_EQ(Get(inPlugin, "emptied"), "plug-in");
  EXPECT_EQ(Get(inPlugin, "damaged"), "plug-in");

  // A failure never passes for a secret that isn't there.
  plugin.Objection = [](std::string_view) { return "sealed"; };
  // The table's value decides without the plug-in. The empty entry does not, so there the refusal
  // must be reported instead of "{}".
  EXPECT_EQ(Get(inPlugin, "changed"), "table");
  EXPECT_FAILS(inPlugin.Get(ctx, 1, "emptied", "t"), "sealed");
}

TEST_P(SecretsKVStoreTest, AServerThatHasReliedOnThePluginDoesNotStartWithoutIt) {
  // Starts the server with a plug-in that fails to start, then lets later starts succeed again.
  const auto startsWithout = [&] {
    plugin.Starting = OnStart::Fail;
    Result<> started = Restart();
    plugin.Starting = OnStart::Run;
    return started;
  };
  features = {featuremgmt::FlagDisableSecretsCompatibility};
  ASSERT_OK(Restart());
  // A miss is no reliance on the plug-in, so the start without it, next, must still succeed.
  EXPECT_EQ(Get(*served, "a"), std::nullopt);
  ASSERT_OK(startsWithout());
  ASSERT_OK(served->Set(ctx, 1, "a", "t", "v"));
  EXPECT_EQ(Rows(), 1);
  // The plug-in could start again by now, but the failed attempt holds until the next `Restart`,
  // and the store stays with the table.
  EXPECT_EQ(MUST(remote->StartAndReturnPlugin(ctx)), nullptr);

  ASSERT_OK(table->Del(ctx, 1, "a", "t"));
  plugin.Held = {{{1, "a", "t"}, "v"}};
  ASSERT_OK(Restart());
  // Reading a secret that only the plug-in has makes it required, and the flag is kept in the
  // database for the next start.
  EXPECT_EQ(Get(*served, "a"), "v");
  EXPECT_EQ(MUST(values->Get(ctx, -1, "secretsmanagerplugin", "quit_on_secrets_plugin_startup_failure")), "true");
  EXPECT_FAILS(startsWithout(), "no such executable");
  plugin.Starting = OnStart::GiveNoClient;
  EXPECT_FAILS(Restart(), "secrets management plugin is required but did not start");

  features = {};
  plugin.Starting = OnStart::Run;
  ASSERT_OK(Restart());
  ASSERT_OK(served->Set(ctx, 1, "a", "t", "v"));
  EXPECT_OK(startsWithout());

  // Without its table the flag can't be read. That has to stop the start, not count as "not
  // required".
  ASSERT_OK(store.NewSession(ctx).Exec("DROP TABLE kv_store"));
  EXPECT_FAILS(
      startsWithout(),
      testing::StartsWith("error retrieving key quit_on_secrets_plugin_startup_failure from kvstore. error: "));
}

TEST_P(SecretsKVStoreTest, ATransactionDoesNotWaitForWhoeverUpdatesTheFatalFlag) {
  features = {featuremgmt::FlagDisableSecretsCompatibility};
  ASSERT_OK(Restart());
  plugin.Held = {{{1, "a", "t"}, "v"}};
  const lumeris::testkit::LogCapture log;
  // Declared outside the transaction because the destructor of a future from `std::async` waits
  // for its task. Inside, an early exit could wait for a reader that itself waits for the
  // transaction.
  std::future<Result<>> panel;
  ASSERT_OK(store.InTransaction(ctx, [&](const Context& within) {
    panel = std::async(std::launch::async, [&] { return served->Get(ctx, 1, "a", "t").Status(); });
    // Goes on once the reader is about to write the flag. On a database with one write lock it now
    // waits for this transaction, so the `Set` below, which concerns the same flag, must not wait
    // for the reader.
    EXPECT_SOON(log.Find("Updating plugin startup error fatal flag"), testing::Not(testing::IsEmpty()));
    return served->Set(within, 1, "b", "t", "v");
  }));
  EXPECT_OK(panel.get());
  EXPECT_TRUE(MUST(remote->IsPluginStartupErrorFatal(ctx)));
}

TEST_P(SecretsKVStoreTest, ARollbackLeavesTheFatalFlagToTheNextTransaction) {
  features = {featuremgmt::FlagDisableSecretsCompatibility};
  ASSERT_OK(Restart());
  // The first pass rolls the flag back along with the secret. If `remote` remembered it as set,
  // the second pass would not write it, and a committed secret would lie in a plug-in that isn't
  // required.
  for (const bool commits : {false, true}) {
    const Result<> saved = store.InTransaction(ctx, [&](const Context& within) -> Result<> {
      TRY(served->Set(within, 1, "a", "t", "v"));
      return commits ? Result<>() : errors::New("name exists");
    });
    EXPECT_EQ(saved.Ok(), commits);
    EXPECT_EQ(MUST(remote->IsPluginStartupErrorFatal(ctx)), commits);
  }
}

TEST_P(SecretsKVStoreTest, APluginIsUsedOnlyWhenConfiguredAndInstalled) {
  plugin.Installed = false;
  ASSERT_OK(Restart());
  EXPECT_FAILS(remote->EvaluateRemoteSecretsPlugin(ctx), ErrPluginNotInstalled);
  EXPECT_FAILS(remote->StartAndReturnPlugin(ctx), ErrPluginNotInstalled);
  plugin.Installed = true;
  Configure("use_plugin", false);
  ASSERT_OK(Restart());
  EXPECT_FAILS(remote->EvaluateRemoteSecretsPlugin(ctx), ErrPluginDisabledByConfig);
  // Neither a missing nor a switched-off plug-in may be started, not even to find out that it
  // can't be used.
  EXPECT_EQ(plugin.Starts, 0);
}

}  // namespace
}  // namespace lumeris::secrets::kvstore
