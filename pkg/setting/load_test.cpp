#include "pkg/setting/load.h"

#include <unistd.h>

#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/infra/log/config.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/setting/expanders.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::setting {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testkit::ScopedEnv;

class Loading : public testing::Test {
 protected:
  Loading() { home.Write("conf/defaults.ini", MUST(os::ReadFile("conf/defaults.ini"))); }
  ~Loading() override { EXPECT_OK(log::Close()); }

  /// With the log switched off, so that the capture stays in place.
  Result<Cfg> Load(std::vector<std::string> arguments = {}, std::string config = {}) const {
    arguments.insert(arguments.begin(), "cfg:default.log.enabled=false");
    return NewCfgFromArgs({.Config = std::move(config), .HomePath = home.Path(), .Args = std::move(arguments)});
  }

  testkit::TempFolder home;
  testkit::ScopedProcessSettings process;
  testkit::LogCapture capture;
};

TEST_F(Loading, EachLayerBeatsThoseBelow) {
  std::vector<std::string> arguments = {"other=argument=ignored"};
  const auto port = [&] { return MUST(Load(arguments)).HTTPPort; };
  EXPECT_EQ(port(), "3000");
  arguments.push_back("cfg:default.server.http_port=1");
  EXPECT_EQ(port(), "1");
  home.Write("conf/custom.ini", "[server]\nhttp_port =");
  EXPECT_EQ(port(), "1");
  home.Write("conf/custom.ini", "[server]\nhttp_port = 2");
  const ScopedEnv empty("ZQ_SERVER_HTTP_PORT", "");
  EXPECT_EQ(port(), "2");
  const ScopedEnv set("ZQ_SERVER_HTTP_PORT", "3");
  EXPECT_EQ(port(), "3");
  arguments.insert(arguments.end(), {"cfg:server.http_port=4", "cfg:server.http_port=5"});
  EXPECT_EQ(MUST(Load(arguments)).AppURL, "http://localhost:5/");
}

// The built-in values let strangers sign up, make new users Editors and load unsigned plug-ins.
TEST_F(Loading, WhatIsBlankLeavesTheShippedValuesInForce) {
  home.Write("conf/custom.ini", "[users]\nallow_sign_up = ${UNSET}\nlogin_hint = ` `");
  const ScopedEnv variables[] = {
      {"UNSET", std::nullopt}, {"ZQ_USERS_AUTO_ASSIGN_ORG_ROLE", "\"\""}, {"ZQ_DEFAULT_APP_MODE", "\r"}};
  const Cfg cfg = MUST(Load({"cfg:default.users.auto_assign_org_role=Admin"}));
  EXPECT_FALSE(cfg.AllowUserSignUp);
  EXPECT_EQ(cfg.AutoAssignOrgRole, "Admin");
  EXPECT_EQ(Process().Env, Prod);
  EXPECT_EQ(cfg.LoginHint, " ");
}

TEST_F(Loading, ANamedFileReplacesTheCustomOne) {
  home.Write("conf/custom.ini", "instance_name = custom\nforce_migration = true");
  const Cfg cfg = MUST(Load({}, home.Write("other.ini", "instance_name = other")));
  EXPECT_EQ(cfg.InstanceName, "other");
  EXPECT_FALSE(cfg.ForceMigration);
}

TEST_F(Loading, NamesOfVariablesAndArguments) {
  home.Write("conf/custom.ini", "[feature-x.y]\na-b.c = file");
  const ScopedEnv dashes("ZQ_FEATURE_X_Y_A-B_C", "variable");
  const ScopedEnv unnamed("ZQ_DEFAULT_FORCE_MIGRATION", "true");
  const Cfg cfg = MUST(Load({"cfg:app_mode=development", "cfg:default.DEFAULT.instance_name=mine"}));
  EXPECT_EQ(cfg.Raw.Section("feature-x.y").Key("a-b.c").Value(), "variable");
  EXPECT_TRUE(cfg.ForceMigration);
  EXPECT_EQ(Process().Env, Dev);
  EXPECT_EQ(cfg.InstanceName, "mine");
}

TEST_F(Loading, LogsItsSourcesWithoutSecrets) {
  process->Build = {.Version = "1.2.3", .Commit = "abc", .Branch = "main"};
  home.Write("public/build/app.js", "");
  home.Write("conf/custom.ini", "[paths]\ndata = /var/lib/x\nplugins = ./p/../q\n[databse]\npassword = hunter2");
  const ScopedEnv password("ZQ_DATABASE_PASSWORD", "hunter2");
  const ScopedEnv unknown("ZQ_DATABASE_UNKNOWN", "1");
  ASSERT_OK(Load({"cfg:database.url=mysql://me:hunter2@db/x", "cfg:database.unknown=1"}));

  const std::string log = text::ReplaceAll(text::Join(capture.Lines(), "\n"), home.Path(), "HOME");
  EXPECT_THAT(
      text::Split(text::ReplaceAll(log, "logger=settings level=info msg=", ""), "\n"),
      ElementsAre(testing::StartsWith(
                      R"("Starting Ardentix lumeris Tessaly" version=1.2.3 commit=abc branch=main compiled=19)"),
                  R"("Config loaded from" file=HOME/conf/defaults.ini)",
                  R"("Config loaded from" file=HOME/conf/custom.ini)",
                  R"("Config overridden from command line" arg="default.log.enabled=false")",
                  R"("Config overridden from command line" arg="database.url=mysql://me:xxxxx@db/x")",
                  R"("Config overridden from Environment variable" var="ZQ_DATABASE_PASSWORD=*********")",
                  R"(logger=settings level=warn msg="There is no such setting" setting="[databse] password")",
                  R"(logger=settings level=warn msg="There is no such setting" setting=cfg:database.unknown)",
                  R"("Path Home" path=HOME)", R"("Path Data" path=/var/lib/x)", R"("Path Logs" path=HOME/data/log)",
                  R"("Path Plugins" path=HOME/q)", R"("Path Provisioning" path=HOME/conf/provisioning)",
                  R"("App mode production")"));
}

TEST_F(Loading, TellsSettingsWithoutEffectFromThoseThatTheDefaultsDontList) {
  const std::string config = home.Write("console.ini", R"(
    ap_mode = development
    mine = example
    [server]
    domain = %(mine)s.%(tld)s
    tld = org
    [database]
    hots = db
    prot =
    [databse]
    type = postgres
    host = db
    [paths]
    tld = com
    [plugin.some-app]
    key = value
    [feature_toggles]
    publicDashboards = true
    [metrics.environment_info]
    region = north
    [reporting]
    enabled = false
    enable = false
    [auth.saml]
    name = SAML
    [auth.github]
    login_attribute_path = login
    login_atribute_path = login
    [auth.gihub]
    client_id = console
    name = GitHub
    [auth.proxy]
    allow_sign_up = true
  )");
  const Cfg cfg = MUST(Load({"cfg:paths.dat=x", "cfg:paths.data=x", "cfg:databse.type=postgres", "cfg:databse.typ=x",
                             "cfg:default.databse.type=x", "cfg:default.server.domain=x"},
                            config));
  EXPECT_THAT(cfg.Sources.Unknown,
              ElementsAre("[DEFAULT] ap_mode", "[database] hots", "[databse] type", "[databse] host", "[paths] tld",
                          "[reporting] enable", "[auth.github] login_atribute_path", "[auth.gihub] client_id",
                          "[auth.gihub] name", "[auth.proxy] allow_sign_up", "cfg:databse.typ",
                          "cfg:default.databse.type", "cfg:paths.dat"));
}

TEST_F(Loading, KnowsTheSettingsThatThePagesTellOf) {
  std::string settings = MUST(os::ReadFile("docs/evening/conf/custom.ini"));
  for (const std::string& page : os::Glob("docs", "*.md")) {
    bool isOfSettings = false;
    for (const std::string& line : text::Split(MUST(os::ReadFile(page)), "\n")) {
      // A block of settings begins with the name of a section, which systemd would write with a capital letter.
      isOfSettings = line.starts_with("    ") && (isOfSettings || (line[4] == '[' && text::IsAsciiLower(line[5])));
      settings += isOfSettings ? line + "\n" : "";
    }
  }
  // The files with secrets are not here.
  const Cfg cfg = MUST(Load({}, home.Write("pages.ini", text::ReplaceAll(settings, "$__file", ""))));
  EXPECT_EQ(cfg.Smtp.FromAddress, "console@example.org");
  EXPECT_THAT(cfg.Sources.Unknown, IsEmpty());
}

TEST_F(Loading, StartsTheLogAndTellsTheProcess) {
  ASSERT_OK(Load({"cfg:log.enabled=true", "cfg:log.mode=file", "cfg:server.root_url=https://h/sub",
                  "cfg:security.cookie_secure=on"}));
  EXPECT_THAT(MUST(os::ReadFile(home / "data/log/tessaly.log")), HasSubstr("Starting Ardentix"));
  EXPECT_EQ(ToAbsUrl("login"), "https://h/sub/login");
  EXPECT_EQ(Process().AppSubUrl, "/sub");
  EXPECT_EQ(Process().Env, Prod);
  EXPECT_TRUE(Process().CookieSecure);
}

TEST_F(Loading, ModesAreSeparatedByCommasOrSingleBlanks) {
  home.Write("public/build/app.js", "");
  home.Write("conf/custom.ini", "[log]\nenabled = true\nlevel = error");
  EXPECT_OK(Load({"cfg:log.mode=file, console"}));
  EXPECT_OK(Load({"cfg:log.mode=file console"}));
  EXPECT_FAILS(Load({"cfg:log.mode=file  console"}), HasSubstr("failed to get config section log. :"));
}

TEST_F(Loading, FindsTheHomePathHereOrAbove) {
  const std::string start = MUST(os::WorkingDirectory());
  home.Write("bin/conf", "");  // A file: nobody can look into it, as into a folder of root's.
  for (const std::string& folder : {home.Path(), home / "bin"}) {
    ASSERT_EQ(chdir(folder.c_str()), 0);
    const Result<Cfg> cfg = NewCfgFromArgs({.Args = {"cfg:log.enabled=false"}});
    ASSERT_EQ(chdir(start.c_str()), 0);
    EXPECT_EQ(cfg->HomePath, MUST(os::RealPath(home.Path())));
  }
}

TEST_F(Loading, ExpandsEveryLayer) {
  const ScopedEnv reference("ZQ_SECURITY_SECRET_KEY", "$__file{" + home.Write("key", " abc\n") + "}");
  const Cfg cfg = MUST(Load());
  EXPECT_EQ(cfg.SecretKey, "abc");
  EXPECT_EQ(cfg.Raw.Section("security").Key("secret_key").Value(), "abc");
  EXPECT_FAILS(Load({"cfg:smtp.password=$__file{/nowhere}"}),
               testing::StartsWith("got error while expanding smtp.password with expander 'file': open /nowhere"));
}

TEST(Expanders, ReplaceReferencesOnce) {
  const testkit::TempFolder folder;
  const ScopedEnv variables[] = {{"A", "${B}"},
                                 {"B", "b"},
                                 {"UNSET", std::nullopt},
                                 {"HOSTNAME", ""},
                                 {"F", "$__file{" + folder.Write("f", "${B}\n") + "}"}};
  const std::pair<std::string, std::string> cases[] = {
      {"$__env{B}/${B}", "b/b"}, {"${A}${B}", "${B}b"},
      {"<${UNSET}>", "<>"},      {"${HOSTNAME}", MUST(os::Hostname())},
      {"${F}", "${B}"},          {"$__vault{x} $B ${} ${B", "$__vault{x} $B ${} ${B"}};
  for (const auto& [text, expanded] : cases) {
    EXPECT_EQ(MUST(ExpandVar(text)), expanded);
  }
  EXPECT_FAILS(ExpandVar("$__file{/nowhere}"), os::ErrNotExist);
  EXPECT_FAILS(ExpandVar("$__file{/nowhere}"), testing::StartsWith("got error while expanding expander file: "));
}

class LoadingDeathTest : public Loading {
 protected:
  LoadingDeathTest() {
    // The child must share the temporary folder, and no other thread holds anything that it needs.
    GTEST_FLAG_SET(death_test_style, "fast");
    log::SetOutputs({});
  }

  void LoadWithOutputOnStderr() const {
    dup2(STDERR_FILENO, STDOUT_FILENO);
    Load().Ignore();
  }

  const testing::ExitedWithCode failure{1};
};

TEST_F(LoadingDeathTest, UnusableValuesEndTheProcessVisibly) {
  EXPECT_EXIT(Load({"cfg:database.password=hunter=2"}).Ignore(), failure,
              "msg=\"Invalid command line argument.\" argument=cfg:database.password\n$");
  EXPECT_EXIT(Load({}, "/nowhere.ini").Ignore(), failure, "failed to parse .*/nowhere.ini.*no such file");
  EXPECT_EXIT(Load({"cfg:server.root_url=http://h:port"}).Ignore(), failure,
              "Invalid root_url.\" url=http://h:port/ error=");
  EXPECT_EXIT(Load({"cfg:server.root_url=http://u:secret@[::1"}).Ignore(), failure,
              "url=\"?http://u:xxxxx@\\[::1/\"? error=\"invalid URL\"\n$");
  EXPECT_EXIT(Load({"cfg:rendering.callback_url=http://h/%zz"}).Ignore(), failure, "Invalid callback_url.");
}

TEST_F(LoadingDeathTest, UnusableDefaultsEndTheProcessVisibly) {
  home.Write("conf/defaults.ini", "[open");
  EXPECT_EXIT(LoadWithOutputOnStderr(), failure, "Failed to parse defaults.ini, line 1: unclosed section");
  ASSERT_OK(os::Remove(home / "conf/defaults.ini"));
  EXPECT_EXIT(LoadWithOutputOnStderr(), failure, "Ardentix lumeris Tessaly server Init Failed: Could not find config");
}

}  // namespace
}  // namespace lumeris::setting
