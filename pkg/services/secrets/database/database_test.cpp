/*
 * Tests the data key store on each configured database, with providers that wrap a key by adding a
 * readable prefix. Create inserts active keys, and the test clock controls their times. The tests
 * follow a key from creation to deletion, separate a failed query from a missing key, and rewrap a
 * mix of good and failing keys.
 */
#include "pkg/services/secrets/database/database.h"

#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::secrets::database {
namespace {

/// Wraps a key by putting its own mark in front.
class MarkingProvider final : public Provider {
 public:
  explicit MarkingProvider(std::string mark) : mark(std::move(mark)) {}

  // The hook runs before the result is made, so a test can change the table between the store's
  // read and its write. The blob "refused" stands for a key the provider won't wrap.
  Result<std::string> Encrypt(const Context&, std::string_view blob) override {
    BeforeWrapping();
    return blob == "refused" ? Result<std::string>(errors::New("refused")) : mark + std::string(blob);
  }

  // A blob without this provider's mark counts as wrapped by another and fails.
  Result<std::string> Decrypt(const Context&, std::string_view blob) override {
    return blob.starts_with(mark) ? Result<std::string>(std::string(blob.substr(mark.size()))) : errors::New("foreign");
  }

  std::function<void()> BeforeWrapping = [] {};

 private:
  const std::string mark;
};

class DataKeyStoreTest : public sqlstore::testkit::StoreTest {
 protected:
  // The default data holds a zero byte, so its length of 5 is given explicitly; a plain literal
  // would end after "old". It also shows that binary data survives storage.
  void Create(std::string id, std::string_view provider = "secretKey", std::string_view data = {"old\0\xff", 5}) {
    MUST(keys->CreateDataKey(ctx, {.Active = true,
                                   .Id = std::move(id),
                                   .Label = "label",
                                   .Scope = "root",
                                   .Provider = ProviderID(provider),
                                   .EncryptedData = ToBytes(data)}));
  }

  const std::unique_ptr<Store> keys = ProvideSecretsStore(store, around.Clock);
};
ON_ALL_DATABASES(DataKeyStoreTest);

TEST_P(DataKeyStoreTest, ARetiredKeyIsFoundByItsIdOnly) {
  const Time made = around.Clock.Now();
  Create("a");
  // Active is not set here, so the store must refuse the key before inserting it.
  EXPECT_FAILS(keys->CreateDataKey(ctx, {.Id = "b"}), "cannot insert deactivated data keys");
  EXPECT_EQ(MUST(keys->GetCurrentDataKey(ctx, "label")).Id, "a");

  // Moves time on, so that the check on Updated would notice if disabling changed it.
  around.Clock.Advance(1h);
  ASSERT_OK(keys->DisableDataKeys(ctx));
  EXPECT_FAILS(keys->GetCurrentDataKey(ctx, "label"), ErrDataKeyAbsent);
  const DataKey retired = MUST(keys->GetDataKey(ctx, "a"));
  EXPECT_FALSE(retired.Active);
  EXPECT_EQ(retired.Updated, made);
  EXPECT_EQ(AsText(retired.EncryptedData), std::string_view("old\0\xff", 5));

  EXPECT_FAILS(keys->DeleteDataKey(ctx, ""), "data key id is missing");
  // Succeeds without removing anything, as the count of one on the next line confirms.
  EXPECT_OK(keys->DeleteDataKey(ctx, "unknown"));
  EXPECT_EQ(MUST(keys->GetAllDataKeys(ctx)).size(), 1U);
  EXPECT_OK(keys->DeleteDataKey(ctx, "a"));
  EXPECT_FAILS(keys->GetDataKey(ctx, "a"), ErrDataKeyAbsent);
}

TEST_P(DataKeyStoreTest, AFailedQueryIsNoMissingKey) {
  // Without the table the query itself fails, which must give the prefixed message and not
  // ErrDataKeyAbsent.
  ASSERT_OK(store.NewSession(ctx).Exec("DROP TABLE data_keys"));
  EXPECT_FAILS(keys->GetCurrentDataKey(ctx, "label"), testing::StartsWith("failed getting current data key: "));
  EXPECT_FAILS(keys->GetDataKey(ctx, "a"), testing::StartsWith("failed getting data key: "));
}

TEST_P(DataKeyStoreTest, RewrappingSkipsWhatFailsAndRevivesNoKey) {
  // The first three keys fail at successive steps: "gone.v1" has no provider, "damaged" lacks the
  // mark "old", and "oldrefused" unwraps to "refused", which can't be wrapped. The last one uses
  // the id without a version and must still find its provider.
  Create("unknown provider", "gone.v1");
  Create("not unwrapped", "secretKey.v1", "damaged");
  Create("not wrapped", "secretKey.v1", "oldrefused");
  Create("good");
  const ProviderID current("vault.v2");
  const auto vault = std::make_shared<MarkingProvider>("new");
  const Providers providers{{ProviderID("secretKey.v1"), std::make_shared<MarkingProvider>("old")}, {current, vault}};
  EXPECT_FAILS(keys->ReEncryptDataKeys(ctx, providers, ProviderID("x.v1")),
               "could not find encryption provider 'x.v1'");

  const lumeris::testkit::LogCapture capture;
  around.Clock.Advance(48h);
  // Disables the keys after the store has read them as active. If the update also wrote that
  // column, the good key would become active again, which the check on good.Active below would
  // catch.
  vault->BeforeWrapping = [&] { MUST(keys->DisableDataKeys(ctx)); };
  EXPECT_FAILS(keys->ReEncryptDataKeys(ctx, providers, current), "3 of 4 data keys were not re-encrypted, see the log");

  const DataKey good = MUST(keys->GetDataKey(ctx, "good"));
  // The mark "old" is removed and "new" put in front of the same two bytes, so the length stays 5.
  EXPECT_EQ(AsText(good.EncryptedData), std::string_view("new\0\xff", 5));
  EXPECT_EQ(good.Provider, current);
  EXPECT_EQ(good.Label, around.Clock.Now().Local().Format(layouts::DateOnly) + "/root@vault.v2");
  // Created keeps its first value while Updated moves with the clock, hence the 48 hours between
  // them.
  EXPECT_EQ(good.Updated - good.Created, 48h);
  EXPECT_FALSE(good.Active);
  for (const auto& [id, warning] : std::map<std::string, std::string>{
           {"unknown provider", "Could not find provider to re-encrypt data encryption key"},
           {"not unwrapped", "Error while decrypting data encryption key to re-encrypt it"},
           {"not wrapped", "Error while re-encrypting data encryption key"},
       }) {
    // Each failing key has its own warning, and its unchanged label shows that the row was not
    // rewritten.
    EXPECT_EQ(capture.Find(warning).at(0).at("id"), id);
    EXPECT_EQ(MUST(keys->GetDataKey(ctx, id)).Label, "label");
  }
}

}  // namespace
}  // namespace lumeris::secrets::database
