/*
 * Runs the wired secrets service on real databases and checks that stored secrets stay readable
 * through rotation, re-wrapping, re-encryption and roll-back. Further servers are started beside
 * the first on the same database, so that what they read can't come from its memory. The last test
 * also has an independent program open the stored payload after each kind of maintenance.
 */
#include "pkg/services/secrets/secrets.h"

#include <latch>

#include "base/crypto/encoding.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/services/secrets/envelope.h"
#include "pkg/services/secrets/kvstore/kvstore.h"
#include "pkg/services/secrets/store.h"
#include "pkg/services/secrets/testkit/peer.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::secrets {
namespace {

using lumeris::testkit::Console;

class WiredSecretsTest : public lumeris::testkit::ConsoleTest {
 protected:
  // With encryption on, an entry of the remote cache has to survive the maintenance as well.
  WiredSecretsTest() : ConsoleTest("[remote_cache]\nencryption = true") {}
};
ON_ALL_DATABASES(WiredSecretsTest);

TEST_P(WiredSecretsTest, ASecondServerReadsASecretAfterEveryKindOfMaintenance) {
  console.Start();
  const wiring::Graph& first = console.Services();
  ASSERT_OK(first.SecretsStore->Set(ctx, 1, "metrics", "datasource", "hunter2"));
  ASSERT_OK(first.RemoteCache->Set(ctx, "k", 7, 1h));
  ASSERT_OK(first.Secrets->RotateDataKeys(ctx));
  ASSERT_OK(first.Secrets->ReEncryptDataKeys(ctx));
  EXPECT_TRUE(MUST(first.SecretsMigrator->ReEncryptSecrets(ctx)));

  // Started only now, the second server holds no data key from before the maintenance.
  const Console beside({.Settings = "[remote_cache]\nencryption = true", .Beside = &console});
  const wiring::Graph& second = beside.Services();
  // Read before the roll-back, because none of the migrator's sources names the cache: its entry
  // is not rewritten when the data keys go.
  EXPECT_EQ(MUST(second.RemoteCache->Get<int>(ctx, "k")), 7);
  EXPECT_TRUE(MUST(first.SecretsMigrator->RollBackSecrets(ctx)));
  EXPECT_EQ(MUST(second.SecretsStore->Get(ctx, 1, "metrics", "datasource")), "hunter2");
}

TEST_P(WiredSecretsTest, SimultaneousFirstEncryptionsAfterARotationAllSucceed) {
  constexpr int Requests = 8;
  console.Start();
  const wiring::Graph& graph = console.Services();
  ASSERT_OK(graph.SecretsStore->Set(ctx, 1, "older", "datasource", "hunter2"));
  // Leaves no active data key, so the requests below compete to create the next one.
  ASSERT_OK(graph.Secrets->RotateDataKeys(ctx));

  std::latch ready(Requests);
  tasks::Group requests;
  for (int request = 0; request < Requests; request++) {
    requests.Start([&, request](const Context& running) {
      const auto save = [&](const Context& within) {
        // The loop number is both part of the row's address and the value, so an answer from a
        // wrong row shows.
        return graph.SecretsStore->Set(within, request, "metrics", "datasource", std::to_string(request));
      };
      // Holds each request until all eight have arrived. The group must run them at the same time,
      // or they would wait forever.
      ready.arrive_and_wait();
      // Requests 0, 2, 4 and 6 save within a transaction that the context carries, the others
      // without one, so both ways to a new key meet.
      return request % 2 == 0 ? graph.SQLStore->InTransaction(running, save) : save(running);
    });
  }
  ASSERT_OK(requests.Wait());

  // This server has to fetch the keys from the database. A payload whose data key was never
  // committed would fail here.
  const Console withEmptyCaches({.Beside = &console});
  for (int request = 0; request < Requests; request++) {
    EXPECT_EQ(MUST(withEmptyCaches.Services().SecretsStore->Get(ctx, request, "metrics", "datasource")),
              std::to_string(request));
  }
}

class StoredSecretTest : public testing::TestWithParam<std::string_view> {
 protected:
  static constexpr const char* Password = "correct horse battery";
  static constexpr const char* Settings = "[security]\nsecret_key = pepper\n";

  const wiring::Graph& Services() const { return console->Services(); }

  /// A new server takes over the database, and nothing else.
  void Restart(const std::string& moreSettings = "") {
    // The new console is built while the old one still exists, for the assignment destroys the old
    // one only afterwards.
    console = std::make_unique<Console>(Console::Options{.Settings = Settings + moreSettings, .Beside = console.get()});
    console->Start();
  }

  // Reads the row past the service. A secret must have been stored before, or at(0) throws.
  std::string Payload() const {
    const std::vector<kvstore::Item> rows = MUST(Services().SQLStore->NewSession(ctx).Find<kvstore::Item>());
    return MUST(crypto::Base64Decode(rows.at(0).Value, crypto::Base64::StandardUnpadded));
  }

  // Works only while the payload names a data key, so not after the roll-back.
  DataKey KeyOfPayload() const {
    const std::string id = MUST(Envelope::Parse(Payload())).KeyID;
    return MUST(Services().SQLStore->NewSession(ctx).Get<DataKey>("name = ?", id)).value();
  }

  std::string OpenedByPeer() const {
    // Without the envelope's mark, the payload was encrypted with the secret key itself, and the
    // peer needs no data key.
    if (!Envelope::Marks(Payload())) {
      return testkit::AskPeer("open", {"pepper", Payload()});
    }
    const DataKey key = KeyOfPayload();
    return testkit::AskPeer("open", {"pepper", Payload(), key.Id, AsText(key.EncryptedData)});
  }

  std::optional<std::string> Served() const { return MUST(Services().SecretsStore->Get(ctx, 1, "metrics", "t")); }

  void ExpectSafeAfter(std::string_view step) {
    SCOPED_TRACE(step);
    console->Clock.Advance(6s);  // Past the cache of answers.
    EXPECT_EQ(Served(), Password);
    EXPECT_EQ(OpenedByPeer(), Password);
    lumeris::testkit::ExpectKeptSecret({Password}, *console, log);
    // The first answer may rest on keys that the running server has cached; the one after the
    // restart can't.
    Restart();
    EXPECT_EQ(Served(), Password);
  }

  const Context ctx;
  std::unique_ptr<Console> console =
      std::make_unique<Console>(Console::Options{.Driver = GetParam(), .Settings = Settings});
  const lumeris::testkit::LogCapture log;
};
ON_ALL_DATABASES(StoredSecretTest);

TEST_P(StoredSecretTest, IsNowhereInClearAndOpensWithTheSecretKeyAloneWhateverIsDoneToIt) {
  ASSERT_OK(Services().SecretsStore->Set(ctx, 1, "metrics", "t", Password));
  ExpectSafeAfter("storing");
  const DataKey first = KeyOfPayload();

  ASSERT_OK(Services().Secrets->RotateDataKeys(ctx));
  // The payload still names the retired key, which has only lost its active flag.
  EXPECT_FALSE(KeyOfPayload().Active);
  ExpectSafeAfter("rotation");

  ASSERT_OK(Services().Secrets->ReEncryptDataKeys(ctx));
  EXPECT_NE(KeyOfPayload().EncryptedData, first.EncryptedData);
  ExpectSafeAfter("re-wrapping");

  EXPECT_TRUE(MUST(Services().SecretsMigrator->ReEncryptSecrets(ctx)));
  // Here the payload itself has changed: it names a newer key, since the rotation retired the
  // first.
  EXPECT_NE(KeyOfPayload().Id, first.Id);
  ExpectSafeAfter("re-encryption");

  EXPECT_TRUE(MUST(Services().SecretsMigrator->RollBackSecrets(ctx)));
  EXPECT_TRUE(MUST(Services().SQLStore->NewSession(ctx).Find<DataKey>()).empty());
  ExpectSafeAfter("roll-back");

  // Works only because the roll-back left a payload that needs no data key.
  Restart("[feature_toggles]\nenable = disableEnvelopeEncryption");
  EXPECT_EQ(Served(), Password);
}

}  // namespace
}  // namespace lumeris::secrets
