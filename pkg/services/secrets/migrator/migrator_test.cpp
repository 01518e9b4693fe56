/*
 * Runs the migrator against a store filled with secrets and checks what it leaves in the rows, the
 * data keys and the log. `Put` lays a payload into a column as its `Place` describes, and
 * `Payloads` takes it out again. Payloads come in two kinds: an envelope that the secrets service
 * made with a data key, and a direct one, encrypted with the configured secret key. Re-encryption
 * must end in envelopes under the current data key, a roll-back in direct payloads, after which
 * unused data keys go. The fixture wraps the encryption service, so that a test can step in while
 * a row is rolled back.
 */
#include "pkg/services/secrets/migrator/migrator.h"

#include "base/crypto/encoding.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/secrets/testkit/secrets.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::secrets::migrator {
namespace {

using crypto::Base64;
using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;

// Expected also when only some of the keys stay, as in the last run of
// `TheKeysOfThePipelinesFileStay`.
constexpr std::string_view KeysStay = "Some errors happened, not cleaning up data keys table...";

/// A column, and how a payload lies in it.
struct Place {
  std::string_view Table;
  std::string_view Column;
  // Without one, the column holds the bytes of the payload as they are.
  std::optional<Base64> Encoding;
  // `Payloads` cuts these two off by exact comparison, so they must be spelled the way the
  // migrator writes JSON back: compact, with the members in the same order.
  std::string_view Before = "";
  std::string_view After = "";
};

constexpr Place Snapshot{"dashboard_snapshot", "dashboard_encrypted", std::nullopt};
constexpr Place AccessToken{"user_auth", "o_auth_access_token", Base64::Standard};
constexpr Place DataSource{"data_source", "secure_json_data", Base64::Standard, R"({"password":")", R"("})"};
// What surrounds the secret has to survive the rewriting: a receiver without configurations, a
// null `secureSettings`, an id above the largest signed 64-bit integer (9223372036854775807), and
// 1.50, which would come back as 1.5 if numbers were parsed and printed anew.
constexpr Place Alerting{
    "alert_configuration", "alertmanager_configuration", Base64::Standard,
    R"({"alertmanager_config":{"receivers":[{"name":"none"},{"zephrin_managed_receiver_configs":[{"secureSettings":null},)"
    R"({"secureSettings":{"url":")",
    R"("},"settings":{"id":12345678901234567890}}]}]},"unknown":1.50})"};
// The four entries of `user_auth` put separate rows, each with just one of the token columns set.
constexpr std::array Places{
    Snapshot,
    AccessToken,
    Place{"user_auth", "o_auth_refresh_token", Base64::Standard},
    Place{"user_auth", "o_auth_token_type", Base64::Standard},
    Place{"user_auth", "o_auth_id_token", Base64::Standard},
    Place{"secrets", "value", Base64::StandardUnpadded},
    DataSource,
    Place{"plugin_setting", "secure_json_data", Base64::Standard, R"({"token":")", R"("})"},
    Alerting,
};

/// The real encryption service, which lets a test act in the middle of a roll-back's row.
struct Interrupted final : encryption::Internal {
  explicit Interrupted(const Internal& real) : Real(real) {}

  Result<std::string> Encrypt(const Context& ctx, std::string_view payload, std::string_view secret) const override {
    // The hook is swapped for an empty one before it runs, so it acts on the first encryption
    // only, and a hook that came back here would not start itself again.
    std::exchange(Once, [](const Context&) {})(ctx);
    return Real.Encrypt(ctx, payload, secret);
  }

  Result<std::string> Decrypt(const Context& ctx, std::string_view payload, std::string_view secret) const override {
    return Real.Decrypt(ctx, payload, secret);
  }

  const Internal& Real;
  // Mutable because `Encrypt` is const. It holds a function that does nothing instead of being
  // empty, since calling an empty `std::function` throws.
  mutable std::function<void(const Context&)> Once = [](const Context&) {};
};

class SecretsMigratorTest : public sqlstore::testkit::StoreTest {
 protected:
  // The service, settings and features come from `instance`, but `encryption` is the fixture's in
  // every migrator. A different secret key therefore reaches it only through the settings, as an
  // argument of each call.
  std::unique_ptr<Migrator> MigratorOf(testkit::Secrets& instance) {
    return ProvideSecretsMigrator(
        {encryption, *instance.Service, store, instance.Settings, instance.Features, around.Clock, data.Path()});
  }

  // Goes through the secrets service, which has the unwrapped encryption, so preparing data does
  // not use up the hook. A hook can pass the context it was given as `within`, to encrypt as part
  // of the running transaction.
  std::string Encrypt(std::string_view plain, const Context& within = {}) {
    return MUST(secrets.Service->Encrypt(within, plain, RootScope));
  }

  std::string Decrypt(std::string_view payload) { return MUST(secrets.Service->Decrypt(ctx, payload)); }

  void Put(const Place& place, std::string_view payload) {
    const sql::Value stored =
        place.Encoding
            ? sql::Value(text::Concat(place.Before, crypto::Base64Encode(payload, *place.Encoding), place.After))
            : sql::Value(ToBytes(payload));
    InsertRow(store, place.Table, {{std::string(place.Column), stored}});
  }

  /// In the order of the rows. Throws unless all around each is as it was put.
  std::vector<std::string> Payloads(const Place& place) {
    std::vector<std::string> payloads;
    // Rows that were put for another column of the same table have NULL here and would otherwise
    // be counted as payloads.
    const std::string query =
        text::Format("SELECT %s FROM %s WHERE %s IS NOT NULL ORDER BY id", place.Column, place.Table, place.Column);
    for (const std::vector<std::string>& row : MUST(store.NewSession(ctx).QuerySliceString(query))) {
      // Where the surrounding text has changed, trimming leaves it in place, and the decoding
      // below then fails on characters such as braces and quotes.
      const std::string_view inner = text::TrimSuffix(text::TrimPrefix(row.at(0), place.Before), place.After);
      payloads.push_back(place.Encoding ? MUST(crypto::Base64Decode(inner, *place.Encoding)) : std::string(inner));
    }
    return payloads;
  }

  const lumeris::testkit::TempFolder data;
  const lumeris::testkit::LogCapture capture;
  testkit::Secrets secrets{store, around.Cfg, around.Clock};
  const Interrupted encryption{*secrets.Encryption};
  // Comes last because members are built in the order of declaration, and `MigratorOf` uses
  // `data`, `secrets` and `encryption`.
  const std::unique_ptr<Migrator> migrator = MigratorOf(secrets);
};
ON_ALL_DATABASES(SecretsMigratorTest);

// Gives each column one row of either kind, so that both must be read whichever way the migration
// goes.
TEST_P(SecretsMigratorTest, EveryColumnMovesToTheCurrentKeyAndBackToTheSecretKey) {
  const std::string secret = "K\xF6ln2022";  // Latin-1, as a variable can bring it into a provisioning file.
  const std::string enveloped = Encrypt(secret);
  const std::string direct = MUST(secrets.Encryption->Encrypt(ctx, secret, around.Cfg.SecretKey));
  for (const Place& place : Places) {
    Put(place, enveloped);
    Put(place, direct);
  }
  // From here on the key of `enveloped` is no longer the current one, and re-encryption has
  // something to change even in rows that hold envelopes already.
  ASSERT_OK(secrets.Service->RotateDataKeys(ctx));

  EXPECT_TRUE(MUST(migrator->ReEncryptSecrets(ctx)));
  // A throwaway payload shows which key the service encrypts with now.
  const std::string currentKey = MUST(Envelope::Parse(Encrypt(""))).KeyID;
  for (const Place& place : Places) {
    for (const std::string& payload : Payloads(place)) {
      EXPECT_EQ(MUST(Envelope::Parse(payload)).KeyID, currentKey) << place.Column;
    }
  }
  EXPECT_EQ(capture.Find("Column value from secrets has been re-encrypted successfully").size(), 1U);

  // Sets the time of the roll-back apart from that of the inserts and the re-encryption, so that
  // the check of `updated` below can only be met by rows the roll-back wrote.
  around.Clock.Advance(1h);
  // Rolling back has to read envelopes even where the feature flag has turned envelope encryption
  // off.
  testkit::Secrets legacy(store, around.Cfg, around.Clock, {featuremgmt::FlagDisableEnvelopeEncryption});
  EXPECT_TRUE(MUST(MigratorOf(legacy)->RollBackSecrets(ctx)));
  EXPECT_EQ(CountRows(store, "data_keys"), 0);
  for (const Place& place : Places) {
    // Without this count, the loop below would pass on a column that had lost its rows.
    ASSERT_EQ(Payloads(place).size(), 2U);
    for (const std::string& payload : Payloads(place)) {
      EXPECT_EQ(MUST(secrets.Encryption->Decrypt(ctx, payload, around.Cfg.SecretKey)), secret) << place.Column;
    }
  }
  for (const std::string_view table : {"dashboard_snapshot", "secrets", "data_source", "plugin_setting"}) {
    EXPECT_EQ(MUST(store.NewSession(ctx).Table(table).Where("updated = ?", around.Clock.Now()).Count()), 2) << table;
  }
  EXPECT_EQ(capture.Find("Secure json data secrets from data_source have been rolled back successfully").size(), 1U);
}

// A cancelled context must end a run with a message of its own; no row may be reported as a
// failure because of it.
TEST_P(SecretsMigratorTest, WhoIsStoppedSaysSoAndBlamesNoSecret) {
  for (int row = 0; row < 3; ++row) {
    Put(Snapshot, Encrypt("hunter22"));
  }
  const CancelScope stopped = ctx.WithCancel();
  // Cancels while the first of the three rows is being encrypted, so the run ends with work left
  // to do.
  encryption.Once = [&](const Context&) { stopped.Cancel(); };
  EXPECT_FALSE(MUST(migrator->RollBackSecrets(stopped)));
  EXPECT_EQ(capture.Find("Roll-back was stopped before its end. Repeat it").size(), 1U);
  // Here the context is cancelled before the run begins.
  EXPECT_FALSE(MUST(migrator->ReEncryptSecrets(stopped)));
  EXPECT_EQ(capture.Find("Re-encryption was stopped before its end. Repeat it").size(), 1U);
  EXPECT_EQ(capture.CountLinesWith("Could not") + capture.CountLinesWith("with errors"), 0);

  // The hook is spent, so a second run with a live context finishes what the first one left and
  // removes the keys.
  EXPECT_TRUE(MUST(migrator->RollBackSecrets(ctx)));
  EXPECT_EQ(CountRows(store, "data_keys"), 0);
}

TEST_P(SecretsMigratorTest, RowsWithoutASecretAreLeftAlone) {
  // The four ways in which a map of secrets can be empty: NULL, no text, an object without
  // members, and JSON's null.
  for (const sql::Value& nothing : {sql::Value(), sql::Value(""), sql::Value("{}"), sql::Value("null")}) {
    InsertRow(store, "data_source", {{"secure_json_data", nothing}});
  }
  Put(Snapshot, "");
  InsertRow(store, "alert_configuration", {{"alertmanager_configuration", "{}"}});
  // Moves the clock past the inserts, so that a needless rewrite would show as a row updated now.
  around.Clock.Advance(1h);
  EXPECT_TRUE(MUST(migrator->ReEncryptSecrets(ctx)));
  EXPECT_TRUE(MUST(migrator->RollBackSecrets(ctx)));
  EXPECT_EQ(MUST(store.NewSession(ctx).Table("data_source").Where("updated = ?", around.Clock.Now()).Count()), 0);
}

TEST_P(SecretsMigratorTest, WhatFailsStaysAsItIsAndKeepsTheKeysButStopsNothingElse) {
  // Has the shape of an envelope, but its key is not in the database, so decrypting it fails in
  // both directions.
  const std::string orphan = "#Z29uZQ#of a key that is gone";
  for (const Place& place : {AccessToken, DataSource, Alerting}) {
    Put(place, orphan);
    Put(place, Encrypt("hunter2"));
  }
  // Is not base64, so this row fails at decoding, a step before decryption.
  InsertRow(store, "secrets", {{"value", "!!"}});
  // Makes a whole source unreadable, which must not keep the others from being worked on.
  ASSERT_OK(store.NewSession(ctx).Exec("DROP TABLE plugin_setting"));

  EXPECT_FALSE(MUST(migrator->ReEncryptSecrets(ctx)));
  EXPECT_FALSE(MUST(migrator->RollBackSecrets(ctx)));
  EXPECT_EQ(CountRows(store, "data_keys"), 1);
  for (const Place& place : {AccessToken, DataSource, Alerting}) {
    // The first row is untouched, while the second, though next to a failure, has been rolled back
    // to a direct payload.
    EXPECT_THAT(Payloads(place), testing::ElementsAre(orphan, testing::StartsWith("*")));
  }

  // An object in place of the list of receivers could hide secrets from the walk, so it has to be
  // refused as a failure to load, not passed over as empty.
  InsertRow(store, "alert_configuration",
            {{"alertmanager_configuration", R"({"alertmanager_config":{"receivers":{}}})"}});
  EXPECT_FALSE(MUST(migrator->RollBackSecrets(ctx)));
  // The messages of both directions differ in where they put the id and the key. The delimiter `x`
  // is needed where the text itself contains a parenthesis followed by a quote, which would end a
  // plain raw string.
  for (const std::string line : {
           R"(msg="Could not decrypt secret while re-encrypting it" table=user_auth id=1 error="data key not found")",
           R"(msg="Could not decode base64-encoded secret while rolling it back" table=secrets id=1)",
           R"(msg="Could not decrypt secrets while re-encrypting them" table=data_source id=1)",
           R"(msg="Could not find any secret to re-encrypt" table=plugin_setting)",
           R"(msg="Could not decrypt alert_configuration secret" id=1 key=url error=)",
           R"x(msg="Could not decrypt secret (alert_configuration with id: 1, key)" key=url error=)x",
           R"x(msg="Could not load configuration (alert_configuration with id: 3) while rolling it back" error=)x",
           R"(level=warn msg="Column o_auth_access_token from user_auth has been rolled back with errors")",
       }) {
    EXPECT_THAT(capture.Lines(), testing::Contains(testing::HasSubstr(line)));
  }
}

TEST_P(SecretsMigratorTest, NothingIsLostUnderAnotherSecretKey) {
  const std::string secret(100, 'x');  // What a wrong key makes of a short one can be a text by chance.
  const std::string direct = MUST(secrets.Encryption->Encrypt(ctx, secret, around.Cfg.SecretKey));
  const std::string enveloped = Encrypt(secret);
  for (const Place& place : Places) {
    Put(place, direct);
    Put(place, enveloped);
  }
  setting::Cfg mistaken = around.Cfg;
  mistaken.Raw.Section("security").Key("secret_key").SetValue("another");
  testkit::Secrets restarted(store, mistaken, around.Clock);
  // Under the wrong key neither kind can be read: the direct payload needs the secret key itself,
  // and the envelope needs a data key that is protected by it.
  EXPECT_FALSE(MUST(MigratorOf(restarted)->ReEncryptSecrets(ctx)));
  EXPECT_FALSE(MUST(MigratorOf(restarted)->RollBackSecrets(ctx)));
  for (const Place& place : Places) {
    EXPECT_THAT(Payloads(place), testing::ElementsAre(direct, enveloped)) << place.Column;
  }
  // The data key must still be there as well, or the untouched envelope would be worthless.
  EXPECT_EQ(Decrypt(enveloped), secret);
}

TEST_P(SecretsMigratorTest, AWriteDuringTheRollBackIsNeitherOverwrittenNorLeftWithoutItsKey) {
  // Encrypted before the rotation, so that it needs a different data key from the three rows
  // below.
  const std::string late = Encrypt("written late");
  ASSERT_OK(secrets.Service->RotateDataKeys(ctx));
  for (int row = 0; row < 3; row++) {
    Put(Snapshot, Encrypt("read by the run"));
  }
  // One request encrypted before the run began, the other does so during it.
  encryption.Once = [&](const Context& within) {
    // Runs while row 1 is being encrypted, after the run has read rows 2 and 3. Both get envelopes
    // again, one with the older key and one made just now.
    for (const auto& [id, payload] : {std::pair{2, late}, {3, Encrypt("written anew", within)}}) {
      MUST(db::CarriedTransaction(within)->Exec("UPDATE dashboard_snapshot SET dashboard_encrypted = ? WHERE id = ?",
                                                sql::Value(ToBytes(payload)), id));
    }
  };
  EXPECT_FALSE(MUST(migrator->RollBackSecrets(ctx)));
  EXPECT_EQ(capture.Find(KeysStay).size(), 1U);
  EXPECT_EQ(CountRows(store, "data_keys"), 2);
  // A new instance has to take the keys from the database, whatever `secrets` may still hold in
  // memory.
  testkit::Secrets restarted(store, around.Cfg, around.Clock);
  EXPECT_EQ(MUST(restarted.Service->Decrypt(ctx, Payloads(Snapshot).at(1))), "written late");
  EXPECT_EQ(MUST(restarted.Service->Decrypt(ctx, Payloads(Snapshot).at(2))), "written anew");

  EXPECT_TRUE(MUST(migrator->RollBackSecrets(ctx)));
  EXPECT_EQ(CountRows(store, "data_keys"), 0);
  // Encrypting after the clean-up must not lean on a deleted key: a different instance has to be
  // able to read the result.
  EXPECT_EQ(MUST(restarted.Service->Decrypt(ctx, Encrypt("after the run"))), "after the run");
}

TEST_P(SecretsMigratorTest, TheKeysOfThePipelinesFileStay) {
  const std::string inFile = Encrypt("hunter2");
  ASSERT_OK(secrets.Service->RotateDataKeys(ctx));
  Put(DataSource, Encrypt("in the database"));

  // Cut short on purpose. As long as the file cannot be parsed, nobody can tell which keys it
  // needs, so both stay.
  data.Write("pipeline/write-configs.json", R"({"writeConfigs":[)");
  EXPECT_FALSE(MUST(migrator->RollBackSecrets(ctx)));
  EXPECT_EQ(CountRows(store, "data_keys"), 2);

  const std::string file = data.Write(
      "pipeline/write-configs.json", text::Format(R"({"writeConfigs":[{"secureSettings":{"basicAuthPassword":"%s"}}]})",
                                                  crypto::Base64Encode(inFile)));
  EXPECT_FALSE(MUST(migrator->RollBackSecrets(ctx)));
  // Now the file can be read and names one key. The other, from the row that the first run rolled
  // back, is needed by nothing and goes.
  EXPECT_EQ(CountRows(store, "data_keys"), 1);
  EXPECT_EQ(Decrypt(inFile), "hunter2");
  EXPECT_EQ(capture.Find(KeysStay).size(), 2U);
  EXPECT_THAT(capture.Lines(), testing::Contains(testing::HasSubstr("keys stay\" file=" + file)));
}

}  // namespace
}  // namespace lumeris::secrets::migrator
