/*
 * Runs MultiLDAP against a real slapd and against hosts that fail in different ways. The fixture
 * derives the server entries from one working entry by changing a single setting in each, and a
 * table then combines them in different orders. Each row goes through Login, User, Users and
 * Admits, because the four treat the same failure differently.
 */
#include "pkg/services/multildap/multildap.h"

#include "base/ldapclient/testkit/slapd.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/services/ldap/testkit/config.h"
#include "pkg/services/ldap/testkit/dead_host.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::multildap {
namespace {

using ldap::ServerConfig;
using ldap::testkit::DeadHost;
using ldap::testkit::EntryFor;
using models::ExternalUserInfo;
using testing::HasSubstr;

class MultiLDAPTest : public testing::Test {
 protected:
  MultiLDAPTest() {
    // The entry sees just the guests' subtree, where ann is another person, named Guest, and bob
    // is unknown.
    guests.SearchBaseDNs = {"ou=guests,dc=example,dc=org"};
    // A search below a base that doesn't exist gives result code 32, a real failure and not an
    // unreachable server.
    failing.SearchBaseDNs = {"ou=missing,dc=example,dc=org"};
    lockedOut.BindPassword = "wrong";
    // Short, since each request to the hanging host waits for this long.
    stuck.RequestTimeout = 20ms;
    // Bob isn't in the one mapped group: his login is refused and Admits leaves him out, yet User
    // and Users still find him.
    closed.Groups = {{"cn=nobody", 1, std::nullopt, roletype::RoleViewer}};
  }

  MultiLDAP Over(std::vector<ServerConfig> servers) const {
    return {cfg, std::make_shared<const ldap::Config>(std::move(servers))};
  }

  const Context ctx;
  const setting::Cfg cfg = testkit::LoadCfg();
  const ldapclient::testkit::Slapd slapd;
  // Members are initialized in the order of their declaration, so slapd must stand above this
  // entry, and this entry above its copies.
  const ServerConfig people = EntryFor(slapd.Port);
  const DeadHost stuckHost{DeadHost::Manner::Hangs};
  const DeadHost balancerHost{DeadHost::Manner::HangsUp};
  // Nobody listens on this port, which makes the connection refused at once.
  const ServerConfig down = EntryFor(testkit::FreePort());
  const ServerConfig balancer = EntryFor(balancerHost.Port());
  ServerConfig stuck = EntryFor(stuckHost.Port());
  ServerConfig guests = people;
  ServerConfig failing = people;
  ServerConfig lockedOut = people;
  ServerConfig closed = people;
};

TEST_F(MultiLDAPTest, AsksTheServersInOrder) {
  const char* const refused = "invalid username or password";
  const char* const unreachable = "connection refused";
  const char* const silent = "the server did not answer in time";
  const char* const failed = "LDAP Result Code 32 ";
  const char* const none = "no LDAP servers are configured";
  // For bob with {people, down}, Login and User stop at the first server and never meet the dead
  // one, while Users and Admits reach it and fail. With {lockedOut, people} the refused bind looks
  // to Login like a refused user, so it goes on; the others fail.
  const struct {
    std::vector<ServerConfig> servers;
    std::string name;
    // The names of the users, or a piece of the error.
    const char* login;
    const char* user;
    const char* users;
    const char* admits;
  } cases[] = {
      {{guests, people}, "ann", "[Ann Marie Lee]", "[Guest]", "[Guest,Ann Marie Lee]", "[Guest,Ann Marie Lee]"},
      {{down, guests, people}, "bob", "[Bob Ray]", "[Bob Ray]", "[Bob Ray]", unreachable},
      {{guests, people}, "nobody", refused, "did not find a user", "[]", "[]"},
      {{people, down}, "bob", "[Bob Ray]", "[Bob Ray]", unreachable, unreachable},
      {{guests, down}, "bob", unreachable, unreachable, unreachable, unreachable},
      {{down, guests}, "bob", unreachable, unreachable, unreachable, unreachable},
      {{stuck, balancer, people}, "bob", "[Bob Ray]", "[Bob Ray]", "[Bob Ray]", silent},
      {{stuck, guests}, "bob", silent, silent, silent, silent},
      {{failing, people}, "bob", failed, failed, failed, failed},
      {{lockedOut, people}, "bob", "[Bob Ray]", refused, refused, refused},
      {{closed, guests}, "bob", refused, "[Bob Ray]", "[Bob Ray]", "[]"},
      {{closed, people}, "bob", "[Bob Ray]", "[Bob Ray]", "[Bob Ray,Bob Ray]", "[Bob Ray]"},
      {{}, "bob", none, none, none, none},
  };
  const auto named = [](const std::vector<ExternalUserInfo>& users) {
    return "[" + text::Join(users, ",", [](const ExternalUserInfo& user) { return user.Name; }) + "]";
  };
  for (const auto& test : cases) {
    // Names the row by its index when an expectation fails.
    SCOPED_TRACE(&test - cases);
    const MultiLDAP servers = Over(test.servers);
    const auto login = servers.Login(ctx, {.Username = test.name, .Password = test.name + "-secret"});
    // The brackets make the substring strict: "[Guest]" doesn't match "[Guest,Ann Marie Lee]".
    EXPECT_THAT(login.Ok() ? named({*login}) : testkit::ErrorText(login), HasSubstr(test.login));
    const auto user = servers.User(ctx, test.name);
    EXPECT_THAT(user.Ok() ? named({user->User}) : testkit::ErrorText(user), HasSubstr(test.user));
    const auto users = servers.Users(ctx, {&test.name, 1});
    EXPECT_THAT(users.Ok() ? named(*users) : testkit::ErrorText(users), HasSubstr(test.users));
    const auto admitted = servers.Admits(ctx, test.name);
    EXPECT_THAT(admitted.Ok() ? named(*admitted) : testkit::ErrorText(admitted), HasSubstr(test.admits));
  }
}

// The entry with the wrong bind password still counts as available, since a ping ends before the
// bind.
TEST_F(MultiLDAPTest, PingsEveryServerWithoutBinding) {
  EXPECT_THAT(MUST(Over({down, lockedOut}).Ping(ctx)),
              testing::ElementsAre(testing::FieldsAre("127.0.0.1", down.Port, false, testing::Ne(std::nullopt)),
                                   testing::FieldsAre("127.0.0.1", slapd.Port, true, std::nullopt)));
  EXPECT_FAILS(Over({}).Ping(ctx), ErrNoServersConfigured);
}

}  // namespace
}  // namespace lumeris::multildap
