/*
 * Checks the service against real databases, with a manual clock and a provider that counts its
 * unwrappings and can be interrupted. Two services share the database but not their caches: one
 * under test, and another that plays a second server or prepares rows the first has not seen.
 * Tests tell keys apart by the ids in the payloads, and cache hits from misses by the unwrap count
 * or the exposed metrics.
 */
#include "pkg/services/secrets/manager/manager.h"

#include <latch>

#include "base/prom/exposition.h"
#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/secrets/testkit/peer.h"
#include "pkg/services/secrets/testkit/secrets.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::secrets::manager {
namespace {

using testing::HasSubstr;
using testkit::Secrets;

std::string KeyOf(const std::string& payload) {
  return MUST(Envelope::Parse(payload)).KeyID;
}

/// The real default provider, with a hook before each call and a background task.
struct WatchedProvider final : Provider, BackgroundProvider {
  explicit WatchedProvider(const Secrets& real) : Real(defaultprovider::New(real.Settings, *real.Encryption)) {}

  Result<std::string> Encrypt(const Context& ctx, std::string_view blob) override {
    // The hook is swapped out before it runs, so it fires once, and provider calls made from
    // inside it or during it do not start it again.
    std::exchange(BeforeNextCall, [] {})();
    return Real->Encrypt(ctx, blob);
  }

  Result<std::string> Decrypt(const Context& ctx, std::string_view blob) override {
    // A key that comes from the cache does not get here, so this number shows how often the cache
    // could not serve.
    Unwrapped++;
    std::exchange(BeforeNextCall, [] {})();
    return Real->Decrypt(ctx, blob);
  }

  Result<> Run(const Context& ctx) override {
    // Waits until the test breaks it, then fails as a provider would that lost its resource. A
    // cancelled context ends the wait with its own error.
    TRY(BreakDown.Wait(ctx));
    return errors::New("lease lost");
  }

  const std::unique_ptr<Provider> Real;
  std::function<void()> BeforeNextCall = [] {};
  int Unwrapped = 0;
  tasks::Signal BreakDown;
};

struct WatchedRegistry final : kmsproviders::Service {
  explicit WatchedRegistry(const Secrets& real) : Watched(std::make_shared<WatchedProvider>(real)) {}

  Result<Providers> Provide() const override { return Providers{{ProviderID(kmsproviders::Default), Watched}}; }

  const std::shared_ptr<WatchedProvider> Watched;
};

class SecretsServiceTest : public sqlstore::testkit::StoreTest {
 protected:
  // Takes the store, encryption and settings of the other instance but the watched providers, and
  // gets a cache of its own. The registry is a parameter so that a test can build further services
  // whose metrics don't meet those of the first.
  Result<std::unique_ptr<SecretsService>> Provide(prom::Registry& registry) {
    return ProvideSecretsService(
        {*other.Store, providers, *other.Encryption, other.Settings, features, usageStats, registry, clock});
  }

  std::string Encrypt(const Context& within = {}) { return MUST(service->Encrypt(within, "hunter2", RootScope)); }
  std::string Exposed() const { return prom::Expose(metrics.Gather()); }
  int64_t Keys(std::string_view condition = "") { return sqlstore::testkit::CountRows(store, "data_keys", condition); }

  lumeris::testkit::ManualClock clock;
  /// Another instance on the same database.
  Secrets other{store, around.Cfg, clock};
  const WatchedRegistry providers{other};
  WatchedProvider& provider = *providers.Watched;
  lumeris::testkit::Toggles features;
  usagestats::testkit::Recorder usageStats;
  prom::Registry metrics;
  // Declared last because Provide uses the members above, to which the service keeps references.
  const std::unique_ptr<SecretsService> service = MUST(Provide(metrics));
};
ON_ALL_DATABASES(SecretsServiceTest);

TEST_P(SecretsServiceTest, AnIndependentProgramNeedsOnlyTheSecretKeyAndTheRow) {
  const std::string payload = MUST(other.Service->Encrypt(ctx, "hunter2", RootScope));
  const DataKey row = MUST(other.Store->GetAllDataKeys(ctx)).at(0);
  // The peer opens the payload from the secret key and the row alone. A change made alike to
  // writing and reading would pass a round trip but fail here.
  EXPECT_EQ(testkit::AskPeer("open", {around.Cfg.SecretKey, payload, row.Id, AsText(row.EncryptedData)}), "hunter2");
  EXPECT_EQ(row.Label, clock.Now().Local().Format(layouts::DateOnly) + "/root@secretKey.v1");
  EXPECT_EQ(row.Scope, "root");

  // A key with NUL in it, in a row of the time when the provider had no key name.
  const std::string key(
      "0123\0\0"
      "6789abcdef",
      16);
  // The key above is built with an explicit length of 16, since its NULs would end it early. Its
  // literal is split so that the digit 6 isn't taken into the octal escape before it.
  ASSERT_OK(other.Store->CreateDataKey(
      ctx, {.Active = true,
            .Id = "foreign",
            .Provider = ProviderID("secretKey"),
            .EncryptedData = ToBytes(testkit::AskPeer("seal", {"aes-cfb", around.Cfg.SecretKey, key}))}));
  // "Zm9yZWlnbg" is "foreign" in base64 without padding: the row's id between two # marks, and
  // then the peer's ciphertext.
  EXPECT_EQ(MUST(service->Decrypt(ctx, "#Zm9yZWlnbg#" + testkit::AskPeer("seal", {"aes-cfb", key, "theirs"}))),
            "theirs");
}

TEST_P(SecretsServiceTest, AKeyServesOneScopeUntilTheDayEndsOrARotation) {
  std::vector<std::string> payloads{Encrypt()};
  // The other instance has its own cache, so it finds the same key through the database.
  EXPECT_EQ(KeyOf(MUST(other.Service->Encrypt(ctx, "x", RootScope))), KeyOf(payloads[0]));
  payloads.push_back(MUST(service->Encrypt(ctx, "hunter2", [] { return "org:1"; })));
  // More than 24 hours, because labels use the local date and a day on which the clocks go back
  // has 25.
  clock.Advance(25h);
  payloads.push_back(Encrypt());
  ASSERT_OK(service->RotateDataKeys(ctx));
  // Reading a retired key brings it into the cache under today's label.
  ASSERT_OK(service->Decrypt(ctx, payloads.back()));
  payloads.push_back(Encrypt());
  // One key each for the first day's root scope, for org:1, for the next day, and for the time
  // after the rotation. The rotation retired the first three.
  EXPECT_EQ(Keys(), 4);
  EXPECT_EQ(Keys("active"), 1);

  ASSERT_OK(service->ReEncryptDataKeys(ctx));
  // Taken after the re-encryption, which unwraps keys itself and flushes the cache. Four payloads
  // under four keys then need four unwrappings.
  const int unwrapped = provider.Unwrapped;
  for (const std::string& payload : payloads) {
    EXPECT_EQ(MUST(service->Decrypt(ctx, payload)), "hunter2");
  }
  EXPECT_EQ(provider.Unwrapped - unwrapped, 4);
}

TEST_P(SecretsServiceTest, SimultaneousFirstEncryptionsAllSucceed) {
  for (const bool inTransactions : {false, true}) {
    // Leaves no current key, so the eight requests compete to make one.
    ASSERT_OK(other.Service->RotateDataKeys(ctx));
    const auto roundTrip = [&](const Context& within) -> Result<> {
      const std::string payload = TRY(other.Service->Encrypt(within, "hunter2", RootScope));
      EXPECT_EQ(TRY(other.Service->Decrypt(within, payload)), "hunter2");
      return {};
    };
    tasks::Group requests;
    for (int request = 0; request < 8; request++) {
      requests.Start([&, request](const Context& running) {
        // In the second round the even requests run in transactions and the odd ones outside, so
        // both ways of getting a key meet.
        return inTransactions && request % 2 == 0 ? store.InTransaction(running, roundTrip) : roundTrip(running);
      });
    }
    EXPECT_OK(requests.Wait());
    // A transaction may make a key of its own, so a single key is required just in the round
    // without transactions.
    EXPECT_TRUE(inTransactions || Keys() == 1);
  }
}

TEST_P(SecretsServiceTest, ATransactionsKeyIsItsOwnUntilTheCommit) {
  // The transaction reaches the service in two ways: carried by the context, or given as a session
  // beside a context that knows nothing of it.
  for (const bool given : {false, true}) {
    std::string lost;
    EXPECT_FAILS(store.InTransaction(ctx,
                                     [&](const Context& within) -> Result<> {
                                       const auto encrypt = [&] {
                                         return given ? MUST(service->EncryptWithDBSession(
                                                            ctx, "hunter2", RootScope, db::CarriedTransaction(within)))
                                                      : Encrypt(within);
                                       };
                                       lost = encrypt();
                                       // The second encryption must find the key that the first
                                       // one made, although it isn't committed yet.
                                       EXPECT_EQ(KeyOf(encrypt()), KeyOf(lost));
                                       EXPECT_EQ(MUST(service->Decrypt(within, lost)), "hunter2");
                                       return errors::New("rolled back");
                                     }),
                 "rolled back");
    // The rollback took the row away. Had the key reached the shared cache before a commit, this
    // decryption would succeed with a key that no other server can find.
    EXPECT_FAILS(service->Decrypt(ctx, lost), ErrDataKeyAbsent);
  }

  std::string kept;
  ASSERT_OK(store.InTransaction(ctx, [&](const Context& within) -> Result<> {
    const SecureJsonData secure = TRY(service->EncryptJsonDataWithDBSession(ctx, {{"password", "hunter2"}}, RootScope,
                                                                            db::CarriedTransaction(within)));
    EXPECT_EQ(service->GetDecryptedValue(within, secure, "password", "fallback"), "hunter2");
    kept = AsText(secure.at("password"));
    return {};
  }));
  EXPECT_EQ(KeyOf(Encrypt()), KeyOf(kept));
  // Neither the transaction nor the encryption after its commit had to unwrap the key. The other
  // instance did not make it, so the next line has to go through the database.
  EXPECT_EQ(provider.Unwrapped, 0);
  EXPECT_EQ(MUST(other.Service->Decrypt(ctx, kept)), "hunter2");
}

TEST_P(SecretsServiceTest, ATransactionDoesNotWaitForAnotherWhoMakesAKey) {
  std::latch making(1);
  std::latch committed(1);
  // Stops the outside request while it is wrapping its new key. The hook is gone by the time the
  // transaction makes its own call, so that one runs through.
  provider.BeforeNextCall = [&] {
    making.count_down();
    committed.wait();
  };
  tasks::Group outside;
  outside.Start([&](const Context& running) { return service->Encrypt(running, "x", RootScope).Status(); });
  making.wait();
  // Runs while the other request is still held up. The timeout turns a deadlock into a failed
  // test.
  EXPECT_OK(store.InTransaction(
      ctx.WithTimeout(1min), [&](const Context& within) { return service->Encrypt(within, "x", RootScope).Status(); }));
  // Released after the transaction has ended, which shows that it did not wait for the other
  // request.
  committed.count_down();
  EXPECT_OK(outside.Wait());
}

TEST_P(SecretsServiceTest, AKeyThatWasReadBeforeARotationDoesNotComeBackAsCurrent) {
  const std::string old = MUST(other.Service->Encrypt(ctx, "hunter2", RootScope));
  // Rotates between the reading of the row and the end of its unwrapping: the service holds a row
  // that says active, while the flush is already over. Making the payload with the other instance
  // ensures that this service has to read the key.
  provider.BeforeNextCall = [&] { MUST(service->RotateDataKeys(ctx)); };
  EXPECT_EQ(MUST(service->Decrypt(ctx, old)), "hunter2");
  EXPECT_NE(KeyOf(Encrypt()), KeyOf(old));
}

TEST_P(SecretsServiceTest, ADamagedPayloadIsAnErrorAndEverythingIsCounted) {
  EXPECT_THAT(Exposed(),
              HasSubstr(R"(ardentix_lumeris_tessaly_encryption_cache_reads_total{hit="true",method="byName"} 0)"));
  const std::string payload = Encrypt();
  ASSERT_OK(other.Store->CreateDataKey(
      ctx, {.Active = true, .Id = "id", .Provider = ProviderID("gone.v1"), .EncryptedData = ToBytes("x")}));
  const lumeris::testkit::LogCapture capture;
  // In order: nothing at all, no closing mark, an id that isn't base64, an empty id, a key whose
  // provider is gone, and a payload cut by eight bytes, one more than "hunter2" has.
  for (const auto& [damaged, failure] : std::initializer_list<std::pair<std::string, std::string>>{
           {"", "unable to decrypt empty payload"},
           {"#aWQ", "could not find valid key id in encrypted payload"},
           {"#!!!!#x", "illegal base64 data at input byte 0"},
           {"##x", "data key not found"},
           {"#aWQ#x", "could not find encryption provider 'gone.v1'"},
           {payload.substr(0, payload.size() - 8), "payload too short"},
       }) {
    EXPECT_FAILS(service->Decrypt(ctx, damaged), failure);
  }
  EXPECT_EQ(capture.Find("Failed to decrypt secret").size(), 6U);
  // The encryption missed by label and made its key. Of the six failures, the cut payload alone
  // names that cached key, which gives the one hit by id before the cipher refuses it.
  for (const std::string line :
       {R"(ardentix_lumeris_tessaly_encryption_ops_total{operation="decrypt",success="false"} 6)",
        R"(ops_total{operation="decrypt",success="true"} 0)", R"(ops_total{operation="encrypt",success="true"} 1)",
        R"(reads_total{hit="false",method="byLabel"} 1)", R"(reads_total{hit="true",method="byId"} 1)"}) {
    EXPECT_THAT(Exposed(), HasSubstr(line));
  }
}

TEST_P(SecretsServiceTest, TellsWhetherThereIsASecret) {
  const std::string key = "0123456789abcdef";
  ASSERT_OK(other.Store->CreateDataKey(
      ctx, {.Active = true,
            .Id = "foreign",
            .Provider = ProviderID("secretKey"),
            .EncryptedData = ToBytes(testkit::AskPeer("seal", {"aes-cfb", around.Cfg.SecretKey, key}))}));
  for (const std::string& plain : {std::string(), std::string("x")}) {
    // The same text in three forms: enveloped by this service, encrypted directly with the secret
    // key, and sealed by the peer with AES-GCM.
    for (const std::string& payload : {MUST(service->Encrypt(ctx, plain, RootScope)),
                                       MUST(other.Encryption->Encrypt(ctx, plain, around.Cfg.SecretKey)),
                                       "#Zm9yZWlnbg#" + testkit::AskPeer("seal", {"aes-gcm", key, plain})}) {
      EXPECT_EQ(MUST(service->IsEmpty(ctx, payload)), plain.empty());
      EXPECT_EQ(LooksEmpty(payload), plain.empty());
    }
  }
  // Replaces the key id with "lost". The two calls make separate payloads, but under one key, so
  // the second # stands at the same place in both.
  const std::string lost = "#bG9zdA" + Encrypt().substr(Encrypt().find('#', 1));
  EXPECT_FAILS(service->IsEmpty(ctx, lost), ErrDataKeyAbsent);
  // LooksEmpty gets nothing but the payload, so a missing key doesn't trouble it.
  EXPECT_FALSE(LooksEmpty(lost));
}

TEST_P(SecretsServiceTest, WithoutEnvelopesOnlyMaintenanceLoadsTheProviders) {
  const std::string enveloped = Encrypt();
  Secrets legacy(store, around.Cfg, clock, {featuremgmt::FlagDisableEnvelopeEncryption});
  const std::string direct = MUST(legacy.Service->Encrypt(ctx, "hunter2", RootScope));
  EXPECT_EQ(MUST(legacy.Encryption->Decrypt(ctx, direct, around.Cfg.SecretKey)), "hunter2");
  EXPECT_EQ(MUST(service->Decrypt(ctx, direct)), "hunter2");
  // Fails because nothing has loaded the providers of the legacy instance yet.
  EXPECT_FAILS(legacy.Service->Decrypt(ctx, enveloped),
               "failed to decrypt a secret encrypted with envelope encryption: envelope encryption is disabled");
  EXPECT_EQ(legacy.UsageStats.GetUsageReport(ctx).Metrics.at("stats.encryption.envelope_encryption_enabled.count"), 0);

  // Loads the providers in spite of the flag, after which the payload refused above can be read.
  ASSERT_OK(legacy.Service->ReEncryptDataKeys(ctx));
  EXPECT_EQ(MUST(legacy.Service->Decrypt(ctx, enveloped)), "hunter2");
}

TEST_P(SecretsServiceTest, TheCurrentProviderMustExistWhileEnvelopesAreOn) {
  EXPECT_EQ(usageStats.GetUsageReport(ctx).Metrics,
            (usagestats::Figures{{"stats.encryption.envelope_encryption_enabled.count", 1},
                                 {"stats.encryption.current_provider.secretKey.count", 1},
                                 {"stats.encryption.providers.secretKey.count", 1}}));
  const auto provide = [&](std::string_view id) {
    // The settings of the other instance read this configuration, so the new value applies to the
    // service built next.
    around.Cfg.Raw.Section("security").Key("encryption_provider").SetValue(id);
    prom::Registry registry;
    return Provide(registry).Status();
  };
  EXPECT_OK(provide("secretKey"));
  EXPECT_OK(provide("\"secretKey\""));
  EXPECT_FAILS(provide("vault"), "missing configuration for current encryption provider vault");
  features = {featuremgmt::FlagDisableEnvelopeEncryption};
  const lumeris::testkit::LogCapture capture;
  // The same id that was an error before is now a warning, since encryption without envelopes
  // doesn't use the provider.
  EXPECT_OK(provide("vault"));
  EXPECT_EQ(capture.Find("Changing encryption provider requires enabling envelope encryption feature").size(), 1U);
  EXPECT_FAILS(ProviderID("vault").Kind(),
               "malformatted provider identifier vault: expected format <provider>.<keyName>");
}

TEST_P(SecretsServiceTest, CachedKeysExpireAndAreSweptUntilAProviderFails) {
  const std::string payload = Encrypt();
  clock.Advance(15min);
  ASSERT_OK(service->Decrypt(ctx, payload));
  // At exactly 15 minutes, the default lifetime, the entry still serves; one second later it has
  // to be unwrapped again.
  EXPECT_EQ(provider.Unwrapped, 0);
  clock.Advance(1s);
  ASSERT_OK(service->Decrypt(ctx, payload));
  EXPECT_EQ(provider.Unwrapped, 1);

  clock.Advance(15min);
  // Not a usable interval, so Run falls back to one minute, which is what the clock advances by
  // below.
  around.Cfg.Raw.Section("security.encryption").Key("data_keys_cache_cleanup_interval").SetValue("0s");
  tasks::Group background;
  background.Start([&](const Context& running) { return service->Run(running); });
  // The ticker must be waiting before the clock moves, or the advance could go unnoticed. The
  // second wait shows that the sweep is over and the ticker waits anew.
  clock.AwaitTimers(1);
  clock.Advance(1min);
  clock.AwaitTimers(1);
  provider.BreakDown.Set();
  EXPECT_FAILS(background.Wait(), "lease lost");
  ASSERT_OK(service->Decrypt(ctx, payload));
  // An expired entry is a hit; only a swept one is a miss.
  EXPECT_THAT(Exposed(), HasSubstr(R"(reads_total{hit="false",method="byId"} 1)"));
}

}  // namespace
}  // namespace lumeris::secrets::manager
