/*
 * Checks `Server` against a slapd that the fixture starts for each test. `config` describes that
 * server, and a test changes the fields it is about; the helpers `Login` and `Users` make a new
 * `Server` per call, so a change counts from the next call on. Outcomes are compared as text, and
 * where the order of binding matters, the binds that slapd recorded are compared too. Tests of
 * TLS, locked accounts and hanging hosts start another server or a `DeadHost` and point `config`
 * to it.
 */
#include "pkg/services/ldap/ldap.h"

#include "base/ldapclient/testkit/slapd.h"
#include "base/net/errors.h"
#include "base/os/error.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/ldap/testkit/config.h"
#include "pkg/services/ldap/testkit/dead_host.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::ldap {
namespace {

using ldapclient::testkit::Slapd;
using models::ExternalUserInfo;
using roletype::RoleAdmin;
using roletype::RoleEditor;
using roletype::RoleViewer;
using testing::ElementsAre;
using testing::HasSubstr;
using testkit::DeadHost;

const std::string People = "ou=people,dc=example,dc=org";
const std::string Guests = "ou=guests,dc=example,dc=org";
const std::string GroupBase = "ou=groups,dc=example,dc=org";
const std::string Reader = "cn=reader,dc=example,dc=org";
// Built from `People` at start-up. Within one file such constants are initialised from top to
// bottom, so the bases must stay above the names made from them.
const std::string Ann = "uid=ann," + People;
const std::string Admins = "cn=Admins," + GroupBase;
const std::string Editors = "cn=editors," + GroupBase;

// What `ErrorText` gives for a success. An empty text would not do here, because `HasSubstr` finds
// it in every error.
constexpr const char* Success = "(no error)";
constexpr const char* Refused = "invalid username or password";
constexpr const char* Unknown = "can't find user in LDAP";

class ServerTest : public testing::Test {
 protected:
  Result<ExternalUserInfo> Login(const std::string& name = "ann", const std::string& password = "ann-secret") {
    return Server(cfg, config).Login(ctx, {.Username = name, .Password = password});
  }

  Result<std::vector<ExternalUserInfo>> Users(const std::vector<std::string>& logins) {
    return Server(cfg, config).Users(ctx, logins);
  }

  const Context ctx;
  setting::Cfg cfg = lumeris::testkit::LoadCfg();
  Slapd slapd;
  // Reads the port of `slapd`, which must therefore be declared first: members are initialised in
  // the order of their declaration.
  ServerConfig config = testkit::EntryFor(slapd.Port);
};

// The groups of cases are a search account with a password, an account without one, and a single
// bind as the user. `binds` holds the names in the order in which slapd recorded them: {Reader,
// Ann} means that the search account came first, {Reader} that the user's password was never
// tried.
TEST_F(ServerTest, BindsInThreeWays) {
  const std::string single = "uid=%s," + People;
  // The name of the user "o,b+(*)". Comma and plus have a meaning in a distinguished name and are
  // escaped, while brackets and star stand as they are. In a search filter it is the other way
  // round.
  const std::string odd = R"(uid=o\2Cb\2B(*),)" + People;
  const struct {
    std::string bindDN;
    std::string bindPassword;
    std::string name;
    std::string password;
    const char* outcome;
    std::vector<std::string> binds;
  } cases[] = {
      {Reader, "reader-secret", "ann", "ann-secret", Success, {Reader, Ann}},
      {Reader, "reader-secret", "ann", "bob-secret", Refused, {Reader, Ann}},
      {Reader, "reader-secret", "ann", "", "empty password", {Reader}},
      {Reader, "reader-secret", "nobody", "ann-secret", Unknown, {Reader}},
      {Reader, "reader-secret", "an*", "ann-secret", Unknown, {Reader}},
      {Reader, "reader-secret", "x)(uid=ann", "ann-secret", Unknown, {Reader}},
      {Reader, "reader-secret", "o,b+(*)", "o,b+(*)-secret", Success, {Reader, odd}},
      {Reader, "wrong", "ann", "ann-secret", Refused, {Reader}},

      {"", "", "ann", "ann-secret", Success, {"", Ann}},
      {Reader, "", "ann", "ann-secret", Success, {Reader, Ann}},
      {Reader, "", "ann", "wrong", Refused, {Reader, Ann}},

      {single, "", "ann", "ann-secret", Success, {Ann}},
      {single, "", "ann", "wrong", Refused, {Ann}},
      {single, "", "ann", "", "empty password", {}},
      {single, "", "o,b+(*)", "o,b+(*)-secret", Success, {odd}},
      {"uid=%s,dc=example,dc=org",
       "",
       "ann,ou=guests",
       "guest-secret",
       Refused,
       {R"(uid=ann\2Cou\3Dguests,dc=example,dc=org)"}},
      // Without a "=" the name goes out as it was typed. Other failures than a wrong password keep their code.
      {"%s", "", Ann, "ann-secret", Unknown, {Ann}},
      {"%s@example.org", "", "ann", "ann-secret", "LDAP Result Code 34 ", {}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(text::Format("%q as %q with %q", test.bindDN, test.name, test.password));
    config.BindDN = test.bindDN;
    config.BindPassword = test.bindPassword;
    EXPECT_THAT(lumeris::testkit::ErrorText(Login(test.name, test.password)), HasSubstr(test.outcome));
    // Must also empty the record, since each case expects its own binds alone.
    EXPECT_EQ(slapd.TakeBinds(), test.binds);
  }
}

TEST_F(ServerTest, OnlyTheLogTellsWhyTheDirectoryRefusesAnAccount) {
  // The overlay answers a bind as uid=ann below ou=locked with code 49, invalid credentials, and a
  // text of its own. The caller must get the plain error, and the log the text.
  const Slapd strict({.Settings = R"(moduleload retcode
overlay retcode
retcode-parent ou=locked
retcode-item uid=ann 49 op=bind "text=AcceptSecurityContext error, data 775")"});
  config.Port = strict.Port;
  const struct {
    std::string bindDN;
    std::string bindPassword;
    const char* message;
  } cases[] = {
      {"uid=%s,ou=locked", "", "Cannot bind user uid=ann,ou=locked with LDAP"},
      {"uid=ann,ou=locked", "reader-secret", "Cannot authenticate admin user in LDAP. Verify bind configuration"},
  };
  for (const auto& test : cases) {
    config.BindDN = test.bindDN;
    config.BindPassword = test.bindPassword;
    // Made anew for each case, so that the one refusal expected below is this case's.
    const lumeris::testkit::LogCapture capture;
    EXPECT_FAILS(Login(), ErrInvalidUsernameOrPassword);
    const auto refusals = capture.Find(test.message);
    ASSERT_EQ(refusals.size(), 1);
    EXPECT_THAT(refusals[0].at("error"), HasSubstr("data 775"));
  }
}

// Two entries have the login "ann", one among the people and one among the guests, with different
// passwords and names. Whichever base is listed first supplies the user.
TEST_F(ServerTest, BuildsTheUserFromTheFirstEntry) {
  config.SearchFilter = "(|(uid=%s)(mail=%s))";
  config.SearchBaseDNs = {People, Guests};
  // Found by the mail address in another case. The record carries the directory's spelling "ann",
  // not what was typed.
  const ExternalUserInfo ann = MUST(Login("ANN@example.org"));
  EXPECT_THAT((std::vector{ann.AuthModule, ann.AuthId, ann.Login, ann.Email, ann.Name}),
              ElementsAre("ldap", Ann, "ann", "ann@example.org", "Ann Marie Lee"));
  // The right password of the second entry. It is refused, because `Login` tries the first entry
  // alone.
  EXPECT_FAILS(Login("ann", "guest-secret"), ErrInvalidUsernameOrPassword);

  config.SearchBaseDNs = {Guests, People};
  EXPECT_EQ(MUST(Login("ann", "guest-secret")).Name, "Guest");

  // "DN" is recognised in any case and gives the entry's name as the login. "Mail" is compared
  // exactly with the "mail" that the server returns, so the address stays empty.
  config.Attr.Username = "DN";
  config.Attr.Email = "Mail";
  const ExternalUserInfo bob = MUST(Login("bob", "bob-secret"));
  EXPECT_EQ(bob.Login, "uid=bob," + People);
  EXPECT_EQ(bob.Email, "");

  // Ann is found under the first base, but the missing second one fails the whole login with code
  // 32, no such object.
  config.SearchBaseDNs = {People, "ou=missing,dc=example,dc=org"};
  EXPECT_FAILS(Login(), HasSubstr("LDAP Result Code 32 "));
}

TEST_F(ServerTest, FindsManyUsersInBatches) {
  config.SearchBaseDNs = {People, Guests};
  // One login more than fits in a filter. Index 499 is the last of the first batch and index 500
  // the only one of the second, so a slip at the border would lose "eve" or "ann".
  std::vector<std::string> logins(501, "nobody");
  logins[0] = "bob";
  logins[499] = "eve";
  logins[500] = "ann";
  const lumeris::testkit::LogCapture capture;
  // The guest who is also called "ann" is found last and dropped as a duplicate.
  EXPECT_EQ(text::Join(MUST(Users(logins)), ",", [](const ExternalUserInfo& user) { return user.Name; }),
            "Bob Ray,Eve,Ann Marie Lee");
  const auto searches = capture.Find("LDAP SearchRequest");
  // Two batches times two bases.
  ASSERT_EQ(searches.size(), 4);
  // The last request asks for one login. Its list of attributes shows that the empty user
  // attribute was left out.
  EXPECT_EQ(searches[3].at("searchRequest"),
            "base=" + Guests + " filter=(|(uid=ann)) attributes=uid,sn,mail,givenName,memberOf");
}

// Without a filter the groups come from the user's entry, with one from a search. In the case with
// "sn" no group base is given, so the search falls back on the users' bases: "(cn=%s)" finds bob's
// own entry, and its surname "Ray" becomes the group. In the case with "description" a group is
// found that lacks this attribute, which gives one empty name.
TEST_F(ServerTest, FindsGroupsInTheEntryOrBySearching) {
  const std::string operators = "cn=operators," + GroupBase;
  const struct {
    std::string login;
    std::string memberOf;
    std::string filter;
    std::string userAttribute;
    std::vector<std::string> bases;
    std::vector<std::string> groups;
  } cases[] = {
      {"ann", "memberOf", "", "", {}, {Admins, Editors}},
      {"eve", "memberOf", "", "", {}, {}},
      {"bob", "memberOf", "(memberUid=%s)", "", {GroupBase}, {operators}},
      {"bob", "", "(memberUid=%s)", "", {GroupBase, "dc=example,dc=org"}, {operators, operators}},
      {"ann", "cn", "(member=%s)", "dn", {GroupBase}, {"Admins", "editors"}},
      {"bob", "sn", "(cn=%s)", "cn", {}, {"Ray"}},
      {"bob", "description", "(memberUid=%s)", "", {GroupBase}, {""}},
      {"o,b+(*)", "", "(memberUid=%s)", "", {GroupBase}, {}},
  };
  for (const auto& test : cases) {
    // Every case sets all four fields, so nothing is left over from the one before.
    config.Attr.MemberOf = test.memberOf;
    config.GroupSearchFilter = test.filter;
    config.GroupSearchFilterUserAttribute = test.userAttribute;
    config.GroupSearchBaseDNs = test.bases;
    EXPECT_EQ(MUST(Users({test.login})).at(0).Groups, test.groups) << test.login << " " << test.filter;
  }
  config.GroupSearchBaseDNs = {"ou=missing,dc=example,dc=org"};
  EXPECT_FAILS(Login(), HasSubstr("LDAP Result Code 32 "));
}

// Ann belongs to Admins and editors. `absent` is a flag that no mapping has set, which the test
// keeps apart from `false`.
TEST_F(ServerTest, MapsGroupsToRoles) {
  const std::optional<bool> absent;
  const roletype::RoleType none;
  // In "a lowered flag alone" the mapping matches but gives neither a role nor a true flag, so the
  // user is disabled. In "no match" the group is given as "cn=Admins", which is not the full name
  // of the group.
  const struct {
    const char* what;
    std::vector<GroupToOrgRole> mappings;
    std::map<int64_t, roletype::RoleType> roles;
    std::optional<bool> isAdmin;
    bool isDisabled = false;
  } cases[] = {
      {"no mappings", {}, {}, absent},
      {"the first of an organisation",
       {{"*", 1, absent, RoleViewer}, {Admins, 1, true, RoleAdmin}},
       {{1, RoleViewer}},
       absent},
      {"any case, and the flag stays",
       {{"cn=other", 1, absent, RoleViewer},
        {text::AsciiUpper(Admins), 1, true, RoleAdmin},
        {Editors, 2, false, RoleEditor}},
       {{1, RoleAdmin}, {2, RoleEditor}},
       true},
      {"a flag settles no organisation",
       {{Admins, 1, false, none}, {Editors, 1, true, RoleEditor}},
       {{1, RoleEditor}},
       true},
      {"the flag alone", {{Admins, 1, true, none}}, {}, true},
      {"a lowered flag alone", {{Admins, 1, false, none}}, {}, false, true},
      {"no match", {{"cn=Admins", 1, true, RoleAdmin}}, {}, absent, true},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    config.Groups = test.mappings;
    const ExternalUserInfo ann = MUST(Users({"ann"})).at(0);
    EXPECT_EQ(ann.OrgRoles, test.roles);
    EXPECT_EQ(ann.IsZephrinAdmin, test.isAdmin);
    EXPECT_EQ(ann.IsDisabled, test.isDisabled);
    // The same user whom `Users` returns with the mark is turned away by `Login`, with the text of
    // a wrong password.
    EXPECT_EQ(lumeris::testkit::ErrorText(Login()), test.isDisabled ? Refused : Success);
  }

  cfg.LDAPSkipOrgRoleSync = true;
  config.Groups = {{Admins, 1, true, RoleAdmin}};
  const ExternalUserInfo ann = MUST(Login());
  EXPECT_TRUE(ann.OrgRoles.empty() && !ann.IsZephrinAdmin.has_value());
  // Eve has no groups, so the mapping above would shut her out if it were applied.
  EXPECT_OK(Login("eve", "eve-secret"));
}

TEST_F(ServerTest, VerifiesTheServerOverTLS) {
  // This one refuses to work without TLS.
  const Slapd secure({.Settings = "security tls=1"});
  const std::string root = secure.Folder / "root.pem";
  // The root of another authority, which did not sign the certificate of `secure`.
  const std::string foreignRoot = slapd.Folder / "root.pem";
  // A file that can be read but holds no certificate, unlike "/nowhere", which fails at the
  // reading.
  const std::string noCertificate = secure.Folder / "slapd.conf";
  const struct {
    std::string host;
    std::string roots;
    bool skipVerify;
    std::string outcome;
  } cases[] = {
      {"localhost", root, false, Success},
      {"[127.0.0.1]", foreignRoot + " " + root, false, Success},
      {"localhost", foreignRoot, false, "certificate"},
      {"localhost", "", false, "certificate"},
      {"localhost", foreignRoot, true, Success},
      {"localhost", root + " " + noCertificate, false, "Failed to append CA certificate " + noCertificate},
      {"localhost", "/nowhere", false, "no such file"},
  };
  config.UseSSL = true;
  // The cases must end alike in both ways. Only the port differs: an upgrade starts on the plain
  // port, the other way needs the one that speaks TLS at once.
  for (const bool startTLS : {false, true}) {
    config.StartTLS = startTLS;
    config.Port = startTLS ? secure.Port : secure.TLSPort;
    for (const auto& test : cases) {
      config.Host = test.host;
      config.RootCACert = test.roots;
      config.SkipVerifySSL = test.skipVerify;
      EXPECT_THAT(lumeris::testkit::ErrorText(Login()), HasSubstr(test.outcome)) << startTLS << " " << test.roots;
    }
  }

  config.RootCACert = root;
  // `StartTLS` is still set from the last round, but has no effect without `UseSSL`. The server
  // then answers in plain text with code 13, confidentiality required.
  config.UseSSL = false;
  EXPECT_FAILS(Login(), HasSubstr("LDAP Result Code 13 "));
}

TEST_F(ServerTest, VerifiesTheNameOfTheHost) {
  // Signed by the authority whose root `config` names below, so the name of the host is the one
  // thing that does not fit.
  const net::testkit::Credentials other = slapd.Authority.Issue({.Names = {"other.example.org"}});
  const Slapd impostor({.Settings = text::Format("TLSCertificateFile %s\nTLSCertificateKeyFile %s",
                                                 slapd.Folder.Write("other.pem", other.Certificate),
                                                 slapd.Folder.Write("other.key", other.Key))});
  config.UseSSL = true;
  config.RootCACert = slapd.Folder / "root.pem";
  for (const bool startTLS : {false, true}) {
    config.StartTLS = startTLS;
    config.Port = startTLS ? impostor.Port : impostor.TLSPort;
    EXPECT_FAILS(Login(), HasSubstr("mismatch"));
  }
}

TEST_F(ServerTest, ShowsItsCertificate) {
  const Slapd demanding({.Settings = "TLSVerifyClient demand"});
  const net::testkit::Credentials own = demanding.Authority.Issue();
  config.UseSSL = true;
  config.RootCACert = demanding.Folder / "root.pem";
  config.ClientCert = demanding.Folder.Write("client.pem", own.Certificate);
  for (const bool startTLS : {false, true}) {
    config.StartTLS = startTLS;
    config.Port = startTLS ? demanding.Port : demanding.TLSPort;
    // Cleared again in the second round, because the first one ends with the key in place. A
    // certificate without its key is not shown, and the server demands one.
    config.ClientKey = "";
    const Result<ExternalUserInfo> without = Login();
    EXPECT_FALSE(without.Ok() || without.Is(ErrInvalidUsernameOrPassword));
    config.ClientKey = demanding.Folder.Write("client.key", own.Key);
    EXPECT_OK(Login());
  }
  // A missing key file is an error in itself and does not lead to a connection without a
  // certificate.
  config.ClientKey = "/nowhere";
  EXPECT_FAILS(Login(), os::ErrNotExist);
}

TEST_F(ServerTest, TriesTheHostsInOrder) {
  config.Host = "127.0.0.2 127.0.0.1";
  EXPECT_OK(Login());
  config.Host = "127.0.0.2 127.0.0.3";
  // When all hosts fail, the error names the last one.
  EXPECT_FAILS(Login(), HasSubstr(text::Format("dial tcp 127.0.0.3:%d", config.Port)));
  for (const char* host : {"[::1]", "::1"}) {
    config.Host = host;
    EXPECT_FAILS(Login(), HasSubstr(text::Format("dial tcp [::1]:%d", config.Port)));
  }
}

TEST_F(ServerTest, OnlyAnAnswerKeepsItFromTheNextHost) {
  // Takes connections and drops them, at slapd's port, since an entry has one port for all its
  // hosts.
  const DeadHost balancer(DeadHost::Manner::HangsUp, text::Format("127.0.0.2:%d", slapd.Port));
  const std::string single = "uid=%s," + People;
  // Where the first host is dead, the binds show that the second one did the whole login. Where
  // the living host is listed twice, a single bind on record shows that a refusal was not tried
  // again.
  const struct {
    std::string hosts;
    std::string bindDN;
    std::string bindPassword;
    std::string password;
    std::string outcome;
    std::vector<std::string> binds;
  } cases[] = {
      {"127.0.0.2 127.0.0.1", Reader, "reader-secret", "ann-secret", Success, {Reader, Ann}},
      {"127.0.0.2 127.0.0.1", "", "", "ann-secret", Success, {"", Ann}},
      {"127.0.0.2 127.0.0.1", single, "", "ann-secret", Success, {Ann}},
      {"127.0.0.2 127.0.0.1", single, "", "wrong", Refused, {Ann}},
      {"127.0.0.1 127.0.0.1", single, "", "wrong", Refused, {Ann}},
      {"127.0.0.1 127.0.0.1", Reader, "wrong", "ann-secret", Refused, {Reader}},
      {"127.0.0.1 127.0.0.1", "no DN", "", "ann-secret", "LDAP Result Code 34 ", {}},
      {"127.0.0.1 127.0.0.2", single, "", "", "empty password", {}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(text::Format("%s as %q with %q", test.hosts, test.bindDN, test.password));
    config.Host = test.hosts;
    config.BindDN = test.bindDN;
    config.BindPassword = test.bindPassword;
    const Result<ExternalUserInfo> user = Login("ann", test.password);
    EXPECT_THAT(lumeris::testkit::ErrorText(user), HasSubstr(test.outcome));
    // Holds for the last case too: an empty password fails at the first host, and going on to the
    // dead one would have made the error `Unreachable`.
    EXPECT_FALSE(IsUnreachable(user.Status()));
    EXPECT_EQ(slapd.TakeBinds(), test.binds);
  }
}

TEST_F(ServerTest, GivesUpAHostThatHangsWhileConnecting) {
  const DeadHost stuck(DeadHost::Manner::Hangs);
  config.Port = stuck.Port();
  config.Timeout = 1;
  // The host accepts and then stays silent, so the three rounds get stuck in the first bind, in
  // the TLS handshake and in the upgrade. The one second of `Timeout` must cover them all.
  for (const auto& [useSSL, startTLS] : {std::pair(false, false), {true, false}, {true, true}}) {
    config.UseSSL = useSSL;
    config.StartTLS = startTLS;
    const Result<ExternalUserInfo> user = Login();
    EXPECT_TRUE(IsUnreachable(user.Status()) && net::IsTimeout(user.Err())) << lumeris::testkit::ErrorText(user);
  }
}

TEST_F(ServerTest, ChecksAUsersPasswordWithoutHasteButNotForEver) {
  const DeadHost stuck(DeadHost::Manner::Hangs);
  config.Port = stuck.Port();
  config.Timeout = 1;
  // Longer than the second for connecting, so the error tells which limit ended the wait.
  // `ErrNoAnswer` is that of the request: a single bind runs under the caller's context, not under
  // the time for connecting.
  config.RequestTimeout = 1100ms;
  config.BindDN = "uid=%s," + People;
  config.BindPassword = "";
  const Result<ExternalUserInfo> user = Login();
  EXPECT_FAILS(user, ldapclient::ErrNoAnswer);
  // A bind without an answer breaks the connection, so the host counts as unreachable and not as
  // one that refused.
  EXPECT_TRUE(IsUnreachable(user.Status()));
}

}  // namespace
}  // namespace lumeris::ldap
