// The commands below "cli admin", as they are typed, on all databases.

#include <csignal>

#include "base/os/executable.h"
#include "base/os/file.h"
#include "base/regex/regex.h"
#include "base/testkit/expect.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/cmd/tessaly-cli/commands/datamigrations/encrypt_datasource_passwords.h"
#include "pkg/models/user.h"
#include "pkg/server/testkit/installation.h"
#include "pkg/services/datasources/models.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/model.h"
#include "pkg/util/encoding.h"
#include "pkg/util/encryption.h"

namespace lumeris::cli {
namespace {

using Words = std::vector<std::string>;

class AdminCommandsTest : public sqlstore::testkit::StoreTest {
 protected:
  AdminCommandsTest() { MUST(store.Reset()); }

  testkit::Command CommandFor(const Words& arguments, std::string_view log = "cfg:log.enabled=false") const {
    const std::string data = home.Path();
    Words words{
        testkit::BuiltProgram("tessaly"),
        "cli",
        "--homepath",
        MUST(os::WorkingDirectory()),
        "--config",
        home.Write("database.ini", sqlstore::testkit::DatabaseSettings(*database)),
        "--configOverrides",
        text::Format("cfg:paths.data=%s cfg:paths.logs=%s/log cfg:paths.plugins=%s/plugins %s", data, data, data, log),
        "admin"};
    words.insert(words.end(), arguments.begin(), arguments.end());
    return {.Arguments = words, .Environment = {{"TMPDIR", home.Path()}}};
  }

  void ExpectOutcome(const Words& arguments, int status, const std::string& output, std::string input = {}) const {
    testkit::Command command = CommandFor(arguments);
    command.Input = std::move(input);
    const testkit::Outcome outcome = testkit::Run(command);
    EXPECT_EQ(outcome.Output, output);
    EXPECT_EQ(outcome.Status, status) << output;
  }

  void Exec(std::string_view sql) const { MUST(database->Open()->Exec(ctx, sql)); }

  int64_t NewSource(const std::string& type, const std::string& password, const std::string& basicAuthPassword,
                    std::map<std::string, Bytes> secure = {}) const {
    datasources::DataSource source{.OrgId = 1,
                                   .Name = type + password,
                                   .Type = type,
                                   .Password = password,
                                   .BasicAuthPassword = basicAuthPassword,
                                   .SecureJsonData = std::move(secure),
                                   .Uid = type + password,
                                   .Created = around.Clock.Now(),
                                   .Updated = around.Clock.Now()};
    MUST(store.WithDbSession(ctx, [&](db::DBSession& session) { return session.Insert(source).Status(); }));
    return source.Id;
  }

  /// The data source's plain-text passwords and its secure settings, decrypted.
  std::string StoredSecrets(int64_t id) const {
    const auto source = MUST(store.FromSession(
        ctx, [&](db::DBSession& session) { return session.Get<datasources::DataSource>("id = ?", id); }));
    std::string secrets = text::Concat(source->Password, "/", source->BasicAuthPassword);
    for (const auto& [key, value] : source->SecureJsonData) {
      const std::string payload(value.begin(), value.end());
      secrets += text::Concat(" ", key, "=", payload == "x" ? payload : MUST(util::Decrypt(payload, secretKey)));
    }
    return secrets;
  }

  const testkit::TempFolder home;
  const std::string secretKey = around.Cfg.SecretKey;
};
ON_ALL_DATABASES(AdminCommandsTest);

TEST_P(AdminCommandsTest, ResetPassword) {
  const std::string done = "\nAdmin password changed successfully ✔\n\n";
  const struct {
    Words arguments;
    std::string input;
    int status;
    std::string output;
    std::string password;
  } cases[] = {
      {{"12345"}, "", 0, done, "12345"},
      {{"1234"}, "", 1, "Error: ✗ new password is too short\n", "12345"},
      {{"cfg:secret"}, "", 0, done, "cfg:secret"},
      {{"--password-from-stdin", "ignored"}, " two words \r\nmore", 0, "New Password: " + done, " two words "},
      {{"--password-from-stdin"}, "", 1, "New Password: Error: ✗ can't read password from stdin\n", " two words "},
  };
  for (const auto& [arguments, input, status, output, password] : cases) {
    Words words{"reset-admin-password"};
    words.insert(words.end(), arguments.begin(), arguments.end());
    ExpectOutcome(words, status, output, input);
    const user::User admin = MUST(store.GetUserById(ctx, {1}));
    EXPECT_EQ(admin.Password, util::EncodePassword(password, admin.Salt)) << password;
  }
  MUST(store.DisableUser(ctx, {.UserId = 1, .IsDisabled = true}));
  ExpectOutcome({"reset-admin-password", "12345"}, 0,
                "\nAdmin password changed successfully ✔\nThe account is disabled, and stays so\n\n");
  EXPECT_TRUE(MUST(store.GetUserById(ctx, {1})).IsDisabled);
}

TEST_P(AdminCommandsTest, EncryptDataSourcePasswords) {
  const int64_t both = NewSource("mysql", "one", "two", {{"other", {'x'}}, {"password", {'x'}}});
  const int64_t one = NewSource("prometheus", "", "three");
  const int64_t untouched = NewSource("postgres", "four", "five");
  const std::string warning =
      "\nWarning: Datasource provisioning files need to be manually changed to prevent overwriting of the data during "
      "provisioning.\n\n";
  const Words command{"data-migration", "encrypt-datasource-passwords"};
  ExpectOutcome(command, 0,
                "\n✔ Encrypted password field for 1 datasources \n"
                "✔ Encrypted basic_auth_password field for 2 datasources \n" +
                    warning);
  EXPECT_EQ(StoredSecrets(both), "/ basicAuthPassword=two other=x password=one");
  EXPECT_EQ(StoredSecrets(one), "/ basicAuthPassword=three");
  EXPECT_EQ(StoredSecrets(untouched), "four/five");
  ExpectOutcome(command, 0, "\n✔ All datasources secrets are already encrypted\n" + warning);
}

TEST_P(AdminCommandsTest, PasswordsAreEncryptedBesideWhatSomebodySavesMeanwhile) {
  const int64_t id = NewSource("mysql", "old", "");
  const auto save = [&](const Context& inside) {
    return db::CarriedTransaction(inside)
        ->Exec(R"(UPDATE data_source SET password = 'new', secure_json_data = '{"other":"eA=="}' WHERE id = ?)", id)
        .Status();
  };
  testing::internal::CaptureStdout();
  EXPECT_OK(Race(save, [&] { return datamigrations::EncryptDatasourcePasswords(store, secretKey); }));
  testing::internal::GetCapturedStdout();
  EXPECT_EQ(StoredSecrets(id), "/ other=x password=new");
}

TEST_P(AdminCommandsTest, MigrateSecretsAndSayWhenSomeStayBehind) {
  const std::string legacy = MUST(util::Encrypt("good", secretKey));
  NewSource("mysql", "", "", {{"password", {legacy.begin(), legacy.end()}}});
  for (const char* command : {"re-encrypt", "re-encrypt-data-keys", "rollback"}) {
    ExpectOutcome({"secrets-migration", command}, 0, "\n\n");
  }
  NewSource("influxdb", "", "", {{"password", {'x'}}});
  ExpectOutcome({"secrets-migration", "re-encrypt"}, 1, "Error: ✗ some secrets were not re-encrypted, see the log\n");
  ExpectOutcome({"secrets-migration", "rollback"}, 1, "Error: ✗ some secrets were not rolled back, see the log\n");
}

TEST_P(AdminCommandsTest, ReportUsersInConflict) {
  const Words list{"user-manager", "conflicts", "list"};
  const Words generate{"user-manager", "conflicts", "generate-file"};
  ExpectOutcome(list, 0, "No Conflicting users found.\n\n");
  ExpectOutcome(generate, 0, "No Conflicting users found.\n\n");

  if (database->IsMySQL()) {  // With our collation, its index refuses such users.
    Exec(
        "ALTER TABLE user MODIFY login VARCHAR(190) COLLATE utf8mb4_bin NOT NULL, "
        "MODIFY email VARCHAR(190) COLLATE utf8mb4_bin NOT NULL");
  }
  const auto add = [&](const char* login, const char* email, bool isServiceAccount = false) {
    return MUST(store.CreateUser(ctx, {.Email = email, .Login = login, .IsServiceAccount = isServiceAccount})).ID;
  };
  for (int i = 2; i < 9; ++i) {
    add(std::to_string(i).c_str(), std::to_string(i).c_str());
  }
  EXPECT_EQ(add("ann", "ann@x"), 9);
  add("Ann", "other@x");
  add("bob", "bob@x");
  add("robot", "BOB@x", true);
  add("cy", "cy@x");
  add("cy2", "CY@x");
  add("CY", "cy3@x");
  add("ΕΛΕΝΗ", "eleni@x");
  add("Ελενη", "eleni2@x");
  Exec(
      "INSERT INTO user_auth (user_id, auth_module, auth_id, created) VALUES (9, 'ldap', '1', '2020-01-01'), "
      "(9, 'oauth', '2', '2020-01-01')");

  const std::string blocks =
      "conflict: ann\n+ id: 9, email: ann@x, login: ann\n- id: 10, email: other@x, login: Ann\n"
      "conflict: bob@x\n+ id: 11, email: bob@x, login: bob\n"
      "conflict: cy\n+ id: 13, email: cy@x, login: cy\n- id: 15, email: cy3@x, login: CY\n"
      "conflict: ελενη\n+ id: 16, email: eleni@x, login: ΕΛΕΝΗ\n- id: 17, email: eleni2@x, login: Ελενη\n";
  const std::string discarded =
      "\nNote: We discarded some conflicts that have multiple conflicting types involved.\n\n"
      "users discarded with more than one conflict:\nids: 13,14\n\n"
      "Solve conflicts and run the command again to see other conflicts.\n";
  ExpectOutcome(list, 0, "\n\nShowing Conflicts\n\n" + blocks + "\n" + discarded);

  const testkit::Outcome generated = testkit::Run(CommandFor(generate));
  EXPECT_EQ(generated.Status, 0);
  const std::vector<std::string> files = os::Glob(home.Path(), "conflicting_user_*.diff");
  ASSERT_EQ(files.size(), 1U) << generated.Output;
  const std::string file = home / path::Base(files[0]);
  EXPECT_EQ(generated.Output, "\n\ngenerated file\n" + file +
                                  "\n\nonce the file is edited and resolved conflicts, you can either validate or "
                                  "ingest the file\n\n" +
                                  discarded);
  EXPECT_EQ(MUST(os::ReadFile(file)), blocks);
  EXPECT_EQ(MUST(os::Stat(file)).Permissions, 0600);
}

class PluginProcessTest : public AdminCommandsTest {};
INSTANTIATE_TEST_SUITE_P(, PluginProcessTest, testing::Values("sqlite3"), sql::testkit::NameOfDriver);

TEST_P(PluginProcessTest, ASignalLeavesNoneBehind) {
  home.Write("plugins/a/plugin.json", R"({"id": "a", "type": "app", "backend": true, "executable": "run"})");
  const std::string script = "#!/bin/sh\necho \"I am $$.\" >&2\nexec sleep 1000\n";
  MUST(os::ChangePermissions(home.Write(text::Concat("plugins/a/run_linux_", os::Architecture), script), 0755));
  testkit::Process command(
      CommandFor({"secrets-migration", "re-encrypt-data-keys"}, "cfg:plugins.allow_loading_unsigned_plugins=a"));
  const std::string output = command.AwaitOutput("I am ");
  const auto plugin = regex::Regex::MustCompile(R"(I am (\d+)\.)").Find(output);
  command.Signal(SIGINT);
  EXPECT_EQ(command.Wait().Status, 1);
  ASSERT_TRUE(plugin);
  EXPECT_EQ(kill(std::stoi(std::string((*plugin)[1])), 0), -1);
}

}  // namespace
}  // namespace lumeris::cli
