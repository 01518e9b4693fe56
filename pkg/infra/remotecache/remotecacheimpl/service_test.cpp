/*
 * Runs the cache against a database, Redis and memcached and checks that callers see the same
 * behaviour from each. `Open` builds a cache from given options, and `ExpectSharedCache` holds the
 * checks common to the back ends, with a callback that reads the raw bytes. The other tests cover
 * what differs: lifetimes, collection of expired rows, outages, TLS and the wording of
 * configuration errors. Time in the database tests comes from manual clocks, so nothing there
 * waits for real.
 */
#include "pkg/infra/remotecache/remotecacheimpl/service.h"

#include "base/memcached/client.h"
#include "base/memcached/testkit/server.h"
#include "base/redis/client.h"
#include "base/redis/testkit/server.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "pkg/services/secrets/testkit/secrets.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::remotecache {
namespace {

using testing::HasSubstr;
using Options = setting::RemoteCacheOptions;

class RemoteCacheTest : public sqlstore::testkit::StoreTest {
 protected:
  // Leaves the options in `around.Cfg`, so a later `ProvideService` call with that configuration
  // opens the same kind of cache, prefix included.
  Result<std::unique_ptr<RemoteCache>> Open(Options options) {
    around.Cfg.RemoteCacheOptions = std::move(options);
    return ProvideService(around.Cfg, store, *secrets.Service, around.Clock);
  }

  int64_t Rows(std::string_view condition = "") { return sqlstore::testkit::CountRows(store, "cache_data", condition); }

  /// What every back end does, with and without encryption. `stored` reads the bytes under a key behind its back.
  void ExpectSharedCache(Options options, const std::function<std::string(std::string_view)>& stored) {
    // Opened before the prefix is set, so its "k" is a different entry from the "p-k" of the
    // caches below.
    const auto unprefixed = MUST(Open(options));
    options.Prefix = "p-";
    for (const bool encrypted : {false, true}) {
      options.Encryption = encrypted;
      const auto cache = MUST(Open(options));
      // Shares only the back end with `cache`. What one writes and the other reads must have gone
      // through the storage.
      const auto otherInstance = MUST(Open(options));
      // Holds in the second round only because the first one ends with a `Delete`.
      EXPECT_FAILS(cache->Get<int64_t>(ctx, "k"), ErrCacheItemNotFound);

      ASSERT_OK(cache->Set(ctx, "k", int64_t{7}, 1h));
      EXPECT_EQ(MUST(otherInstance->Get<int64_t>(ctx, "k")), 7);
      const user::SignedInUser edna{
          .UserID = 5, .OrgRole = roletype::RoleType("Editor"), .Login = "edna", .Teams = {3}};
      // Replaces a number under the same key with a record, so the type belongs to the entry and
      // not to the key.
      ASSERT_OK(cache->Set(ctx, "k", edna, 1h));
      const auto cached = MUST(otherInstance->Get<user::SignedInUser>(ctx, "k"));
      EXPECT_EQ(std::tie(cached.UserID, cached.OrgRole, cached.Login, cached.Teams),
                std::tie(edna.UserID, edna.OrgRole, edna.Login, edna.Teams));
      EXPECT_FAILS(cache->Get<int64_t>(ctx, "k"), "cache item is not of type int64");
      // The login can be read in the raw bytes exactly when encryption is off.
      EXPECT_EQ(stored("p-k").contains("edna"), !encrypted);
      EXPECT_FAILS(unprefixed->Get<user::SignedInUser>(ctx, "k"), ErrCacheItemNotFound);

      ASSERT_OK(otherInstance->Delete(ctx, "k"));
      EXPECT_FAILS(cache->Get<user::SignedInUser>(ctx, "k"), ErrCacheItemNotFound);
    }
  }

  secrets::testkit::Secrets secrets{store, around.Cfg, around.Clock};
};
ON_ALL_DATABASES(RemoteCacheTest);

/// The database holds only the data keys here.
class CacheServerTest : public RemoteCacheTest {};
// One database is enough, since the cached entries themselves live in the servers.
INSTANTIATE_TEST_SUITE_P(Embedded, CacheServerTest, testing::Values("sqlite3"));

TEST_P(RemoteCacheTest, LivesInTheDatabase) {
  ExpectSharedCache({.Name = "database"}, [&](std::string_view key) {
    return MUST(store.NewSession(ctx).Query("SELECT data FROM cache_data WHERE cache_key = ?", key)).at(0).at("data");
  });
}

TEST_P(RemoteCacheTest, AnEntryLastsItsLifetimeFromItsLastWrite) {
  const auto cache = MUST(Open({.Name = "database"}));
  // Pairs the lifetime passed to `Set` with the one that must result: zero gives a day, and
  // anything under a second gives a second.
  for (const auto& [given, lasts] :
       std::initializer_list<std::pair<Duration, Duration>>{{1min, 1min}, {0s, 24h}, {1ms, 1s}, {-1s, 1s}}) {
    ASSERT_OK(cache->Set(ctx, "k", 0, 1h));
    around.Clock.Advance(30min);
    // Comes 30 minutes into the first write's hour. With 1min the entry must go before that hour
    // is over, with 0s it must outlast it, so only the second write can count.
    ASSERT_OK(cache->Set(ctx, "k", 1, given));
    around.Clock.Advance(lasts - 1s);
    EXPECT_EQ(MUST(cache->Get<int>(ctx, "k")), 1);
    // Reaches the lifetime exactly, at which point the entry is already gone.
    around.Clock.Advance(1s);
    EXPECT_FAILS(cache->Get<int>(ctx, "k"), ErrCacheItemNotFound);
    // `Run` is never called here, so the failed read must have removed the row.
    EXPECT_EQ(Rows(), 0);
  }
  // Added to the current time, this lifetime would overflow; the entry must still be readable.
  ASSERT_OK(cache->Set(ctx, "k", 2, Duration::max()));
  EXPECT_EQ(MUST(cache->Get<int>(ctx, "k")), 2);
}

TEST_P(RemoteCacheTest, SimultaneousWritesOfANewKeyAllSucceed) {
  const auto cache = MUST(Open({.Name = "database"}));
  tasks::Group writers;
  for (int writer = 0; writer < 8; writer++) {
    writers.Start([&, writer](const Context& running) { return cache->Set(running, "k", writer, 1h); });
  }
  EXPECT_OK(writers.Wait());
  // Eight writers race to create one row: none may fail because another was first, and no
  // duplicate may remain.
  EXPECT_EQ(Rows(), 1);
}

TEST_P(RemoteCacheTest, ExpiredRowsAreCollectedWhateverTheirPrefix) {
  const auto cache = MUST(Open({.Name = "database", .Prefix = "p-"}));
  ASSERT_OK(cache->Set(ctx, "lasting", 1, 11min));
  // An `expires` of 0 marks a row that is never collected.
  sqlstore::testkit::InsertRow(store, "cache_data", {{"cache_key", "for ever"}, {"expires", 0}});
  // Falls due 600 seconds, or 10 minutes, after its creation, a minute before "lasting" does. It
  // lacks the prefix "p-" that the collector is opened with.
  sqlstore::testkit::InsertRow(store, "cache_data",
                               {{"cache_key", "due"}, {"expires", 600}, {"created_at", around.Clock.Now().Unix()}});
  // Used by the collector alone, so waiting for one timer means waiting for the collector.
  lumeris::testkit::ManualClock clock;
  const auto collector = MUST(ProvideService(around.Cfg, store, *secrets.Service, clock));
  tasks::Group background;
  background.Start([&](const Context& running) { return collector->Run(running); });

  // The collector must be asleep before the clock moves, or it could miss the advance. Once it has
  // set its next timer, the pass is over and the rows can be counted.
  clock.AwaitTimers(1);
  clock.Advance(10min);
  clock.AwaitTimers(1);
  background.Cancel();
  EXPECT_FAILS(background.Wait(), ErrCanceled);
  EXPECT_EQ(Rows(), 2);
  EXPECT_EQ(Rows("cache_key = 'due'"), 0);
}

TEST_P(CacheServerTest, LivesInRedisAndTellsAnOutageFromAMiss) {
  redis::testkit::Server server({.Password = "a=b"});
  // Gives `db` twice, and the later value, 4, is the one the direct client reads from. The
  // password shows that only the first "=" of a part separates key from value.
  const Options options{.Name = "redis", .ConnStr = "db=1,password=a=b,pool_size=2,db=4,addr=" + server.Address()};
  redis::Client direct({.Address = server.Address(), .Password = "a=b", .Database = 4});
  ExpectSharedCache(options, [&](std::string_view key) { return MUST(direct.Get(ctx, key)).value(); });

  const auto cache = MUST(Open(options));
  ASSERT_OK(cache->Set(ctx, "k", 1, 0s));
  // Zero became a day, 86400 seconds; the tolerance leaves room for time that passes on the
  // server.
  EXPECT_NEAR(static_cast<double>(MUST(direct.Do(ctx, {"TTL", "k"})).Integer), 86400, 600);
  // An empty value is present but can't be decoded, which must not look like a miss.
  ASSERT_OK(direct.Set(ctx, "k", "", 1h));
  EXPECT_FAILS(cache->Get<int>(ctx, "k"), "malformed cache item");
  server.Stop();
  EXPECT_FAILS(cache->Get<int>(ctx, "k"), HasSubstr("connection refused"));
  server.Start();
  // The restarted server has lost its data, and the same cache object reaches it again without
  // being reopened.
  EXPECT_FAILS(cache->Get<int>(ctx, "k"), ErrCacheItemNotFound);
}

TEST_P(CacheServerTest, RedisOverTLSIsVerifiedUnlessThatIsWaived) {
  const redis::testkit::Server server({.TLS = net::testkit::Authority().Issue()});
  // Where `ssl` is given twice, the earlier value holds, unlike `db` above: a later "false"
  // doesn't turn TLS off, and a later "insecure" doesn't waive the check. "certificate" is
  // expected where the server's certificate is verified.
  for (const auto& [ssl, outcome] : std::initializer_list<std::pair<std::string, std::string>>{
           {"ssl=insecure", "(no error)"},
           {"ssl=insecure,ssl=false", "(no error)"},
           {"ssl=true,ssl=false", "certificate"},
           {"ssl=true,ssl=insecure", "certificate"},
       }) {
    const auto cache = MUST(Open({.Name = "redis", .ConnStr = ssl + ",addr=" + server.Address()}));
    EXPECT_THAT(lumeris::testkit::ErrorText(cache->Set(ctx, "k", 1, 1h)), HasSubstr(outcome)) << ssl;
  }
}

TEST_P(CacheServerTest, LivesInMemcached) {
  const memcached::testkit::Server server;
  const Options options{.Name = "memcached", .ConnStr = server.Address()};
  memcached::Client direct({.Address = server.Address()}, around.Clock);
  ExpectSharedCache(options, [&](std::string_view key) { return MUST(direct.Get(ctx, key)); });

  const auto cache = MUST(Open(options));
  ASSERT_OK(cache->Set(ctx, "k", 1, 0s));
  EXPECT_LT(std::abs(server.SecondsLeft("k") - 86400), 600);
  // Deleting an absent key passes on memcached's own error, not `ErrCacheItemNotFound`.
  EXPECT_FAILS(cache->Delete(ctx, "missing"), memcached::ErrCacheMiss);
}

TEST_P(CacheServerTest, MalformedSettingsAreNamedButNoPieceOfAPassword) {
  EXPECT_FAILS(Open({.Name = "Redis", .ConnStr = "addr=h:1"}), ErrInvalidRemoteCacheName);
  const auto format = [](std::string_view part) {
    return text::Format("incorrect redis connection string format detected for '%v', format is key=value,key=value",
                        part);
  };
  // A part without "=" is quoted only if it can't belong to a password. "oops" after an address is
  // shown, but "two" in "password=hunter,two" may be the rest of a password with a comma in it, so
  // it is masked. Of "ann:hunter2@h:1" only what follows the "@" appears.
  for (const auto& [connStr, failure] : std::initializer_list<std::pair<std::string, std::string>>{
           {"", format("")},
           {"addr=h:1,oops", format("oops")},
           {"password:hunter2", format("password*********")},
           {"password=hunter,two", format("password*********")},
           {"redis://:hunter2@h:1", format("password*********")},
           {"addr=redis://:hunter2@h:1", "addr in redis connection string must be a host and a port, not a URL"},
           {"ann:hunter2@h:1", format("h:1")},
           {"ann:hunter,two@h:1", format("password*********")},
           {"ann:hunter=two@h:1", "unrecognized option 'password*********' in redis connection string"},
           {"password=hunter,t=wo", "unrecognized option 'password*********' in redis connection string"},
           {"Addr=h:1,password=hunter@two", "unrecognized option 'Addr' in redis connection string"},
           {"db=x", R"(value for db in redis connection string must be a number: parsing "x": invalid syntax)"},
           {"pool_size=",
            R"(value for pool_size in redis connection string must be a number: parsing "": invalid syntax)"},
           {"ssl=yes", "ssl must be set to 'true', 'false', or 'insecure' when present"},
       }) {
    // No server is running, so these errors must come from reading the string, before any
    // connection.
    EXPECT_FAILS(Open({.Name = "redis", .ConnStr = connStr}), failure);
  }
}

}  // namespace
}  // namespace lumeris::remotecache
