/*
 * Tests ConfigFile on a real file in a temporary folder. Read writes a text and then asks for the
 * configuration, so its result shows whether the file was read or a held configuration was
 * returned. The cases cover the shipped file, the defaults, the error messages and the effect of
 * reloads.
 */
#include "pkg/services/ldap/settings.h"

#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::ldap {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

const std::string Least = "[[servers]]\nsearch_filter = 'f'\nsearch_base_dns = ['b']\n";

class ConfigFileTest : public testing::Test {
 protected:
  Result<std::shared_ptr<const Config>> Read(std::string_view text) {
    folder.Write("ldap.toml", text);
    return file.GetConfig(ctx);
  }

  const Context ctx;
  // The order of these members matters: `cfg` is built from the folder's path, and `file` keeps a
  // reference to `cfg`.
  const testkit::TempFolder folder;
  setting::Cfg cfg = testkit::LoadCfg("[auth.ldap]\nenabled = true\nconfig_file = " + folder / "ldap.toml");
  ConfigFile file{cfg};
};

TEST_F(ConfigFileTest, ReadsEveryKeyOfTheShippedFile) {
  // The quotes and the backslash must come through expansion and parsing unchanged.
  const testkit::ScopedEnv password("LDAP_BIND_PASSWORD", R"(a"b'c\d)");
  std::string shipped = MUST(os::ReadFile("conf/ldap.toml"));
  // The file must load as shipped, before the test alters it.
  EXPECT_OK(Read(shipped));
  // Turns commented keys into live ones: "\n# client_" becomes "\nclient_", which uncovers both
  // client_cert and client_key. The leading newline confines the replacement to the starts of
  // lines.
  for (const char* optional : {"root_ca_cert", "client_", "group_search_", "zephrin_admin"}) {
    shipped = text::ReplaceAll(shipped, text::Concat("\n# ", optional), text::Concat("\n", optional));
  }
  // True differs from the defaults of the record, so the flags below prove that their keys were
  // read.
  const ServerConfig server = MUST(Read(text::ReplaceAll(shipped, "= false", "= true")))->Servers.at(0);

  EXPECT_THAT(
      (std::vector{server.Host, server.RootCACert, server.ClientCert, server.ClientKey, server.BindDN,
                   server.BindPassword, server.SearchFilter, server.SearchBaseDNs.at(0), server.GroupSearchFilter,
                   server.GroupSearchFilterUserAttribute, server.GroupSearchBaseDNs.at(0)}),
      ElementsAre("127.0.0.1", "/etc/tessaly/directory-ca.pem", "/etc/tessaly/ldap-client.pem",
                  "/etc/tessaly/ldap-client.key", "cn=reader,dc=example,dc=org", R"(a"b'c\d)", "(uid=%s)",
                  "ou=people,dc=example,dc=org", "(&(objectClass=posixGroup)(memberUid=%s))", "uid",
                  "ou=groups,dc=example,dc=org"));
  EXPECT_TRUE(server.Port == 389 && server.UseSSL && server.StartTLS && server.SkipVerifySSL);
  EXPECT_THAT(server.Attr, testing::FieldsAre("uid", "givenName", "sn", "mail", "memberOf"));
  EXPECT_THAT(server.Groups,
              ElementsAre(testing::FieldsAre(StartsWith("cn=admins,"), 1, true, roletype::RoleAdmin),
                          testing::FieldsAre(StartsWith("cn=editors,"), 1, std::nullopt, roletype::RoleEditor),
                          testing::FieldsAre("*", 1, std::nullopt, roletype::RoleViewer)));
}

TEST_F(ConfigFileTest, FillsInDefaultsAndReferences) {
  // Three servers with timeouts of 0, 3 and 90. The first also has an unset variable, which
  // becomes an empty host, and a password file whose surrounding blanks are trimmed.
  const auto config = MUST(Read(Least + "timeout = 0\nhost = '${NOBODY_SETS_THIS}'\nbind_password = '$__file{" +
                                folder.Write("password", " secret\n") +
                                "}'\ngroup_mappings = [{zephrin_admin = false}, {org_id = 7, org_role = 'editor'}]\n" +
                                Least + "timeout = 3\n" + Least + "timeout = 90"));
  const ServerConfig& first = config->Servers.at(0);
  EXPECT_EQ(first.Timeout, 10);
  EXPECT_EQ(first.Host, "");
  EXPECT_EQ(first.BindPassword, "secret");
  // Org 0 became 1, the written 7 stayed, and the role is kept as "editor" in lower case.
  EXPECT_THAT(first.Groups, ElementsAre(testing::FieldsAre("", 1, false, roletype::RoleType()),
                                        testing::FieldsAre("", 7, std::nullopt, roletype::RoleType("editor"))));
  EXPECT_EQ(config->Servers.at(1).Timeout, 3);
  EXPECT_EQ(config->Servers.at(1).RequestTimeout, 30s);
  EXPECT_EQ(config->Servers.at(2).RequestTimeout, 90s);
}

TEST_F(ConfigFileTest, RefusesWhatIsWrong) {
  // Must come first, while no file has been written yet.
  EXPECT_FAILS(file.GetConfig(ctx), os::ErrNotExist);
  const struct {
    std::string text;
    const char* error;
  } cases[] = {
      {"", "LDAP enabled but no LDAP servers defined in config file"},
      {"[[servers]", "Failed to load LDAP config file: toml: line 1"},
      {Least + "port = '389'", "Failed to load LDAP config file: toml: line 4"},
      {Least + "# $__file{/nowhere}", "Failed to expand variables: got error while expanding expander file"},
      {Least + "[[servers]]\nsearch_base_dns = ['b']",
       R"(Failed to validate SearchFilter section: LDAP config file is missing option: "search_filter")"},
      {"[[servers]]\nsearch_filter = 'f'\nsearch_base_dns = []",
       R"(Failed to validate SearchBaseDNs section: LDAP config file is missing option: "search_base_dns")"},
      {Least + "group_mappings = [{group_dn = '*'}]",
       "LDAP group mapping: organization role or Lumeris admin status is required"},
  };
  for (const auto& [text, error] : cases) {
    EXPECT_FAILS(Read(text), StartsWith(error)) << text;
  }
}

TEST_F(ConfigFileTest, HoldsOnlyWhatAReloadHasRead) {
  // Gives the port that GetConfig reports, which is the one just written only as long as nothing
  // is held.
  const auto portAfterWriting = [&](int port) {
    return MUST(Read(Least + "port = " + std::to_string(port)))->Servers.at(0).Port;
  };
  EXPECT_EQ(portAfterWriting(1), 1);
  EXPECT_EQ(portAfterWriting(2), 2);
  ASSERT_OK(file.ReloadConfig(ctx));
  // The file says 3, but the reload has held 2.
  EXPECT_EQ(portAfterWriting(3), 2);

  // Succeeds although the text can't be parsed, because the held configuration is returned without
  // a look at the file.
  ASSERT_OK(Read("broken"));
  EXPECT_FAILS(file.ReloadConfig(ctx), StartsWith("Failed to load LDAP config file"));
  // The failed reload has dropped the held configuration, so the file counts again.
  EXPECT_EQ(portAfterWriting(4), 4);

  // `file` refers to this `cfg`, so the switch works at once, and the broken file is no longer
  // read.
  cfg.LDAPEnabled = false;
  EXPECT_EQ(MUST(Read("broken")), nullptr);
  EXPECT_OK(file.ReloadConfig(ctx));
}

}  // namespace
}  // namespace lumeris::ldap
