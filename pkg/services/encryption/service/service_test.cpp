/*
 * Tests the service with the real provider against a separate program, reached through AskPeer, so
 * that an error made alike in both directions can't hide. The rest covers damaged payloads, maps
 * of settings and the choice of algorithm. Each test gets its own settings, service and log
 * capture from the fixture.
 */
#include "pkg/services/encryption/service/service.h"

#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/usagestats/testkit/recorder.h"
#include "pkg/services/encryption/provider/provider.h"
#include "pkg/services/secrets/testkit/peer.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::encryption::service {
namespace {

using secrets::testkit::AskPeer;

// Members are built in the order of their declaration. `service` must stay below `settings` and
// `usageStats`, which Provide uses.
class EncryptionTest : public testing::Test {
 protected:
  Result<std::unique_ptr<Service>> Provide() {
    return ProvideEncryptionService(provider::Provider(), usageStats, settings);
  }

  const Context ctx;
  // The length is given because the text holds a zero byte, at which a plain C string would end
  // after "se". It shows that secrets are taken as raw bytes.
  const std::string secret{"se\0cret", 7};
  // 25 bytes, so more than one AES block of 16 and no multiple of it, ending in bytes that aren't
  // text.
  const std::string plaintext{"longer than one block, \0\xff", 25};
  const setting::Cfg cfg = testkit::LoadCfg();
  setting::OSSImpl settings{cfg};
  usagestats::testkit::Recorder usageStats;
  const std::unique_ptr<Service> service = MUST(Provide());
  const testkit::LogCapture capture;
};

TEST_F(EncryptionTest, AnIndependentProgramOpensOurPayloads) {
  const std::string payload = MUST(service->Encrypt(ctx, plaintext, secret));
  EXPECT_EQ(AskPeer("open", {secret, payload}), plaintext);
  // The same text and secret must give a different payload each time, or equal secrets could be
  // recognized in storage.
  EXPECT_NE(MUST(service->Encrypt(ctx, plaintext, secret)), payload);
  EXPECT_EQ(MUST(service->Decrypt(ctx, MUST(service->Encrypt(ctx, "", "")), "")), "");
}

TEST_F(EncryptionTest, OpensEveryFormThatAnIndependentProgramMakes) {
  const std::string cfb = AskPeer("seal", {"aes-cfb", secret, plaintext});
  const std::string gcm = AskPeer("seal", {"aes-gcm", secret, plaintext});
  // Drops the marker "*YWVzLWNmYg*", which is 12 characters long, to get a payload that names no
  // algorithm.
  const std::string bare = cfb.substr(12);
  for (const std::string& payload : {cfb, gcm, bare, "**" + bare}) {
    EXPECT_EQ(MUST(service->Decrypt(ctx, payload, secret)), plaintext);
  }
  // Of the four payloads only the one with "**" warns. The bare one is opened as "aes-cfb" without
  // a warning.
  EXPECT_EQ(capture.Find("Encryption algorithm derivation found an empty string").size(), 1U);
  // CFB verifies nothing, so a wrong secret succeeds with other bytes. GCM checks a tag and so
  // reports an error.
  EXPECT_NE(MUST(service->Decrypt(ctx, cfb, "wrong")), plaintext);
  EXPECT_FAILS(service->Decrypt(ctx, gcm, "wrong"), "cipher: message authentication failed");
}

TEST_F(EncryptionTest, ADamagedPayloadIsAnErrorThatIsLoggedOnce) {
  // Grows with each payload, so the comparison below fails both for a failure that isn't logged
  // and for one logged twice.
  size_t failures = 0;
  for (const auto& [payload, failure] : std::initializer_list<std::pair<std::string, std::string>>{
           {"", "unable to derive encryption algorithm"},
           {"*1234567", "unable to compute salt"},
           {std::string(23, 'x'), "payload too short"},
           {"*YWVzLWdjbQ*" + std::string(19, 'x'), "payload too short"},
           {"*YWVzLWdjbQ*" + std::string(35, 'x'), "cipher: message authentication failed"},
           {"*YWVzLXh5eg*" + std::string(40, 'x'), "no decipher available for algorithm 'aes-xyz'"},
           {"*!!!!*", "illegal base64 data at input byte 0"},
       }) {
    EXPECT_FAILS(service->Decrypt(ctx, payload, secret), failure);
    EXPECT_EQ(capture.Find("Decryption failed").size(), ++failures);
  }
}

TEST_F(EncryptionTest, SettingsAreEncryptedOneByOne) {
  const PlainJsonData plain{{"password", "hunter2"}, {"empty", ""}};
  SecureJsonData secure = MUST(service->EncryptJsonData(ctx, plain, secret));
  EXPECT_EQ(MUST(service->DecryptJsonData(ctx, secure, secret)), plain);

  // One value that can't be decrypted fails the whole map, while GetDecryptedValue below still
  // reads the others. Only "damaged" and "missing" give the fallback; "empty" gives its own empty
  // value.
  secure["damaged"] = ToBytes("x");
  EXPECT_FAILS(service->DecryptJsonData(ctx, secure, secret), "unable to compute salt");
  for (const auto& [key, value] :
       PlainJsonData{{"password", "hunter2"}, {"empty", ""}, {"damaged", "fallback"}, {"missing", "fallback"}}) {
    EXPECT_EQ(service->GetDecryptedValue(ctx, secure, key, "fallback", secret), value);
  }
}

TEST_F(EncryptionTest, OnlyAnAlgorithmThatWritesCanBeConfigured) {
  EXPECT_EQ(usageStats.GetUsageReport(ctx).Metrics, (usagestats::Figures{{"stats.encryption.aes-cfb.count", 1}}));
  EXPECT_OK(service->Validate(settings.Section("security.encryption")));

  // The quotes must not become part of the name, or Provide would find no such cipher.
  cfg.Raw.Section("security.encryption").Key("algorithm").SetValue("\"aes-cfb\"");
  EXPECT_OK(Provide());
  // `settings` sees the change at once. The service made earlier needs no reload for its Encrypt
  // to fail too.
  cfg.Raw.Section("security.encryption").Key("algorithm").SetValue("aes-gcm");
  EXPECT_FAILS(Provide(), "no cipher registered for encryption algorithm configured");
  EXPECT_FAILS(service->Validate(settings.Section("security.encryption")),
               "no cipher registered for encryption algorithm configured");
  EXPECT_FAILS(service->Encrypt(ctx, plaintext, secret), "no cipher available for algorithm 'aes-gcm'");
}

}  // namespace
}  // namespace lumeris::encryption::service
