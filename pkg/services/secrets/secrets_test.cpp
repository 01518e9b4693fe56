#include "pkg/services/secrets/secrets.h"

#include "base/testkit/expect.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/secrets/kvstore/kvstore.h"

namespace lumeris::secrets {
namespace {

class WiredSecretsTest : public lumeris::testkit::ConsoleTest {
 protected:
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

  const lumeris::testkit::Console beside({.Settings = "[remote_cache]\nencryption = true", .Beside = &console});
  const wiring::Graph& second = beside.Services();
  EXPECT_EQ(MUST(second.RemoteCache->Get<int>(ctx, "k")), 7);
  EXPECT_TRUE(MUST(first.SecretsMigrator->RollBackSecrets(ctx)));
  EXPECT_EQ(MUST(second.SecretsStore->Get(ctx, 1, "metrics", "datasource")), "hunter2");
}

}  // namespace
}  // namespace lumeris::secrets
