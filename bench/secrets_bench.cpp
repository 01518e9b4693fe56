// What a stored secret costs, beside the key derivation of OpenSSL and beside one decryption; and a read of the remote
// cache beside the blocking client of hiredis. The two sides of each ratio take turns, and the best round of each
// counts.

#include <hiredis/hiredis.h>
#include <openssl/evp.h>

#include <array>
#include <cmath>
#include <cstdio>

#include "base/net/address.h"
#include "base/redis/testkit/server.h"
#include "base/tasks/group.h"
#include "base/text/numbers.h"
#include "pkg/infra/log/output.h"
#include "pkg/infra/remotecache/remotecacheimpl/service.h"
#include "pkg/services/secrets/kvstore/cache.h"
#include "pkg/services/secrets/kvstore/sql.h"
#include "pkg/services/secrets/testkit/secrets.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/util/encryption.h"

namespace lumeris {
namespace {

// Times pairs of operations and prints the ratio of their best rounds next to the wanted limit,
// which is not enforced. A Bench object sets up a temporary database with encrypted rows; its
// three public methods then compare encryption and decryption with a key derivation, reads of
// stored secrets with one decryption, and the remote cache with hiredis. All of them share the
// store, the secrets service and the ready-made decryption side.
constexpr int Rounds = 5;
constexpr int StoredSecrets = 100;

// One half of a ratio. Times are averaged over Calls, which must be positive, so a side of 20 slow
// calls can stand against one of 1,000 quick ones.
struct Side {
  const char* Name;
  int Calls;  ///< In a round.
  std::function<void()> Call;
};

double MicrosecondsPerCall(const Side& side) {
  const tasks::Clock& clock = tasks::Clock::System();
  const Instant start = clock.Monotonic();
  for (int call = 0; call < side.Calls; call++) {
    side.Call();
  }
  return std::chrono::duration<double, std::micro>(clock.Since(start)).count() / side.Calls;
}

// The ratio is above divided by below. With the faster variant below it is a speedup: 8,000 us on
// one thread and 2,000 us on four print 4.000.
void Compare(const Side& above, const Side& below, const char* wanted) {
  double bestAbove = INFINITY;
  double bestBelow = INFINITY;
  for (int round = 0; round < Rounds; round++) {
    bestAbove = std::min(bestAbove, MicrosecondsPerCall(above));
    bestBelow = std::min(bestBelow, MicrosecondsPerCall(below));
  }
  std::printf("%-28s %9.1f us / %-24s %9.1f us = %6.3f (%s)\n", above.Name, bestAbove, below.Name, bestBelow,
              bestAbove / bestBelow, wanted);
}

void DeriveWithOpenSSL() {
  const std::array<unsigned char, 8> salt{};
  std::array<unsigned char, 32> key{};
  // The iteration count is the one from util, so the reference follows when it changes. The
  // password's length is given by hand and has to match the literal.
  PKCS5_PBKDF2_HMAC("0123456789abcdef", 16, salt.data(), salt.size(), util::KeyIterations, EVP_sha256(), key.size(),
                    key.data());
}

class Bench {
 public:
  Bench() {
    const auto table = OpenTable();
    // The rows are named "0" to "99". DecryptAllRows reads them all and Store asks for "99", so
    // StoredSecrets can't go below 100 without changing that key.
    for (int row = 0; row < StoredSecrets; row++) {
      MUST(table->Set(ctx, 1, std::to_string(row), "datasource", plain));
    }
  }

  void Cipher() {
    const Side openssl{"PKCS5_PBKDF2_HMAC", 20, DeriveWithOpenSSL};
    Compare({"Encrypt", 20, [&] { MUST(service.Encrypt(ctx, plain, secrets::RootScope)); }}, openssl, "at most 0.6");
    Compare(decrypt, openssl, "at most 0.6");
  }

  void Store() {
    Compare({"100 rows on one thread", 1, [&] { DecryptAllRows(1); }}, {"on four", 1, [&] { DecryptAllRows(4); }},
            "at least 3");
    const auto table = OpenTable();
    // The cache wraps a store object of its own, so it shares none with the uncached side.
    const auto cached = secrets::kvstore::WithCache(OpenTable(), tasks::Clock::System(), 5s, 5min);
    Compare({"Get from the table", 1000, [&] { MUST(table->Get(ctx, 1, "99", "datasource")); }}, decrypt,
            "at most 0.1");
    Compare({"Get from the cache", 1000, [&] { MUST(cached->Get(ctx, 1, "99", "datasource")); }}, decrypt,
            "at most 0.1");
  }

  void RemoteCache() {
    // Declared first and so destroyed last, after the cache and the hiredis connection that use
    // it.
    const redis::testkit::Server server;
    around.Cfg.RemoteCacheOptions = {.Name = "redis", .ConnStr = "pool_size=1,addr=" + server.Address()};
    const auto cache = MUST(remotecache::ProvideService(around.Cfg, *store, service, tasks::Clock::System()));
    const user::SignedInUser edna{.UserID = 5,
                                  .OrgID = 1,
                                  .OrgName = "Main Org.",
                                  .OrgRole = roletype::RoleType("Editor"),
                                  .Login = "edna",
                                  .Name = "Edna Example",
                                  .Email = "edna@example.org",
                                  .OrgCount = 1,
                                  .LastSeenAt = around.Clock.Now(),
                                  .Teams = {1, 2, 3}};
    MUST(cache->Set(ctx, "signed-in-user-5-1", edna, 1h));

    const auto port = static_cast<int>(MUST(text::ParseInt(MUST(net::SplitHostPort(server.Address())).Port)));
    const std::unique_ptr<redisContext, decltype(&redisFree)> blocking(redisConnect("127.0.0.1", port), redisFree);
    const auto get = [&] {
      auto* reply = static_cast<redisReply*>(redisCommand(blocking.get(), "GET %s", "signed-in-user-5-1"));
      // hiredis gives null when the connection fails. The type check also relies on the cache
      // keeping its value as a plain Redis string under the very key given to Set.
      if (reply == nullptr || reply->type != REDIS_REPLY_STRING) {
        errors::Fail("hiredis got no value");
      }
      freeReplyObject(reply);
    };
    const CancelScope request = ctx.WithCancel();
    // Here the reference is above, so the limit is a lower bound: at 0.7 the cache takes about
    // 1.43 times as long as hiredis, though it also has to return a SignedInUser.
    Compare({"GET of hiredis", 2000, get},
            {"remote cache Get", 2000, [&] { MUST(cache->Get<user::SignedInUser>(request, "signed-in-user-5-1")); }},
            "at least 0.7");
  }

 private:
  std::unique_ptr<secrets::kvstore::SecretsKVStore> OpenTable() {
    return secrets::kvstore::NewSQLSecretsKVStore(*store, service, around.Clock, log::New("secrets.kvstore"));
  }

  void DecryptAllRows(int threads) {
    // A new store object for each call, shared by its threads, so nothing held in an earlier one
    // can speed up the reads.
    const auto table = OpenTable();
    tasks::Group readers;
    for (int first = 0; first < threads; first++) {
      // The loop variable is captured by value, as it changes while readers run; the rest can be
      // references, because Wait comes before they go out of scope. Of four threads, the second
      // reads rows 1, 5, 9 and so on to 97.
      readers.Start([&, first](const Context& running) -> Result<> {
        for (int row = first; row < StoredSecrets; row += threads) {
          TRY(table->Get(running, 1, std::to_string(row), "datasource"));
        }
        return {};
      });
    }
    MUST(readers.Wait());
  }

  // Members are made in this order and destroyed in reverse: the database lies in the folder, the
  // store needs the configuration, the secrets need the store, and the payload needs the service.
  const Context ctx;
  const lumeris::testkit::TempFolder folder;
  sqlstore::testkit::Surroundings around{text::Format("[database]\npath = %s\n", folder / "store.db")};
  const std::unique_ptr<sqlstore::SQLStore> store = MUST(sqlstore::ProvideService(around.ForStore()));
  secrets::testkit::Secrets wired{*store, around.Cfg, around.Clock};
  secrets::Service& service = *wired.Service;
  const std::string plain = std::string(100, 'x');
  const std::string payload = MUST(service.Encrypt(ctx, plain, secrets::RootScope));
  // Captures this, so it is valid only as long as the Bench object. It decrypts the same payload
  // each time.
  const Side decrypt{"Decrypt", 20, [this] { MUST(service.Decrypt(ctx, payload)); }};
};

}  // namespace
}  // namespace lumeris

int main() {
  // Comes before the Bench object, whose constructor already opens the store and writes secrets.
  lumeris::log::SetOutputs({});
  lumeris::Bench bench;
  bench.Cipher();
  bench.Store();
  bench.RemoteCache();
}
