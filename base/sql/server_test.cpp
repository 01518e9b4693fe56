/*
 * Runs the postgres and mysql drivers against servers that the tests start, freeze, stop or fill
 * up, and checks which errors reach the callers of a pool. A test gives the server its options,
 * adapts the data source by replacing or appending text, and opens a pool with the result.
 * `Connect` reduces this to one ping from a fresh pool, and `ConnectWith` first registers the TLS
 * settings that the data source then names.
 */
#include "base/sql/testkit/server.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/inotify.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include "base/net/errors.h"
#include "base/net/listener.h"
#include "base/net/testkit/certificates.h"
#include "base/os/descriptor.h"
#include "base/os/file.h"
#include "base/sql/db.h"
#include "base/sql/mysql/tls.h"
#include "base/sql/testkit/databases.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::sql {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

class LostServerTest : public ::testing::TestWithParam<std::string_view> {};
INSTANTIATE_TEST_SUITE_P(, LostServerTest, ::testing::Values("postgres", "mysql"), testkit::NameOfDriver);

TEST_P(LostServerTest, ThePoolNoticesAndRecovers) {
  const Context ctx;
  testkit::Server server(GetParam());
  server.Start();
  const auto db = MUST(Open(GetParam(), server.DataSource()));
  ASSERT_OK(db->Ping(ctx));

  // A frozen server gives no answer, so only the deadline ends these pings. The first gives up on
  // the pool's open connection, which leaves the second to make a new one.
  server.Freeze();
  EXPECT_FAILS(db->Ping(ctx.WithTimeout(100ms)), ErrDeadlineExceeded) << "on the open connection";
  EXPECT_FAILS(db->Ping(ctx.WithTimeout(100ms)), ErrDeadlineExceeded) << "while connecting";
  server.Thaw();

  // The transaction keeps a connection to itself, so the ping has to open a second one, which then
  // lies idle. The restart kills both. The pool can replace the idle one unnoticed, but not the
  // one whose transaction died with the server, so `Commit` has to fail.
  const auto tx = MUST(db->Begin(ctx));
  ASSERT_OK(db->Ping(ctx));
  server.Stop();
  server.Start();
  EXPECT_OK(db->Ping(ctx)) << "the idle connection is dead, which its next user must not feel";
  EXPECT_FALSE(tx->Commit().Ok());

  server.Stop();
  EXPECT_FALSE(db->Ping(ctx).Ok());
  EXPECT_EQ(db->Stats().OpenConnections, 0);
}

/// Whether the database could not be talked to, rather than refused something.
bool IsNetworkFailure(const Result<>& outcome) {
  // Callers that expect false would otherwise take a success for a refusal.
  EXPECT_FALSE(outcome.Ok());
  return outcome.Err().As<net::OpError>() != nullptr;
}

TEST_P(LostServerTest, TellsNetworkFailuresFromRefusals) {
  const Context ctx;
  testkit::Server server(GetParam());
  const auto open = [&](std::string_view from, std::string_view to) {
    return MUST(Open(GetParam(), text::Replace(server.DataSource(), from, to, 1)));
  };
  const auto db = open("", "");
  EXPECT_TRUE(IsNetworkFailure(db->Ping(ctx))) << "refused";
  EXPECT_TRUE(IsNetworkFailure(open("127.0.0.1", "missing.invalid")->Ping(ctx))) << "not found";

  server.Start();
  EXPECT_FALSE(IsNetworkFailure(open(testkit::Administrator(GetParam()), "stranger")->Ping(ctx))) << "unknown user";
  EXPECT_FALSE(IsNetworkFailure(db->Exec(ctx, "SELECT missing").Status()));

  const auto listener = MUST(net::Listen(ctx, net::Network::TCP, "127.0.0.1:0"));
  tasks::Group tasks;
  // Only the status is kept, so the accepted connection is closed as soon as it is made, before
  // the client has an answer.
  tasks.Start([&](const Context& running) { return listener->Accept(running).Status(); });
  const std::string hangsUp = std::to_string(listener->Addr().Port);
  EXPECT_TRUE(IsNetworkFailure(open(text::Cut(server.Host(), ":").After, hangsUp)->Ping(ctx))) << "lost";
}

/// Takes connections of a server until it has none to spare.
void ExpectThatCallersShare(std::string_view driver, const std::string& dataSource) {
  const Context ctx;
  const auto db = MUST(Open(driver, dataSource));
  Rows first = MUST(db->Query(ctx, "SELECT 1"));
  std::vector<Rows> others;
  std::jthread caller([&] {
    // Each result stays open and so takes another connection. When the server has none left, the
    // query waits in the pool, which raises the count. With 10 connections, `first` has one and
    // `others` get nine; the tenth waits for that of `first`, and then the loop ends.
    while (db->Stats().WaitCount == 0) {
      others.push_back(MUST(db->Query(ctx, "SELECT 1")));
    }
  });
  // Were `first` closed before anyone waits, the caller would take its connection like any other,
  // then wait with nobody left to give one back, and `join` would hang.
  EXPECT_SOON(db->Stats().WaitCount, ::testing::Gt(0));
  MUST(first.Close());
  caller.join();
  EXPECT_THAT(others, ::testing::SizeIs(::testing::Ge(10)));
  // `others` still hold their connections, so the server is still full. This new pool has none of
  // its own to wait for, and passes the error on.
  EXPECT_FAILS(MUST(Open(driver, dataSource))->Ping(ctx), ErrServerFull) << "a pool without connections";
}

TEST_P(LostServerTest, WhoFindsItFullWaitsForAConnectionOfThePool) {
  testkit::Server server(GetParam());
  server.Start({"--max-connections=10"});
  ExpectThatCallersShare(GetParam(), server.DataSource());
}

/// The connections of this program to a local port, each with the seconds of silence after which the system probes it.
/// 0 stands for no probes.
std::vector<int> ProbesTo(std::string_view port) {
  std::vector<int> probes;
  for (const std::string& descriptor : MUST(os::ReadNames("/proc/self/fd"))) {
    const int socket = std::stoi(descriptor);
    sockaddr_in peer{};
    socklen_t size = sizeof(peer);
    // `getpeername` fails for files, for listening sockets and for a descriptor that has been
    // closed since the folder was read, so these drop out.
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &size) != 0 || peer.sin_family != AF_INET ||
        std::to_string(ntohs(peer.sin_port)) != port) {
      continue;
    }
    int isOn = 0;
    int seconds = 0;
    socklen_t length = sizeof(int);
    getsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &isOn, &length);
    getsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &seconds, &length);
    // The system reports an idle time even while keep-alive is off, so the time alone proves
    // nothing.
    probes.push_back(isOn != 0 ? seconds : 0);
  }
  return probes;
}

TEST_P(LostServerTest, FirewallsDoNotForgetSilentConnections) {
  const testkit::TestDatabase database(GetParam());
  const auto probesOf = [&](std::string_view parameters) {
    const auto db = MUST(Open(GetParam(), database.DataSource + std::string(parameters)));
    MUST(db->Ping(Context()));
    return ProbesTo(text::Cut(database.Host, ":").After);
  };
  EXPECT_THAT(probesOf(""), ::testing::ElementsAre(15));
  if (database.IsPostgres()) {
    EXPECT_THAT(probesOf(" keepalives_idle=40"), ::testing::ElementsAre(40));
  }
}

Result<> Connect(std::string_view driver, const std::string& dataSource) {
  return TRY(Open(driver, dataSource))->Ping(Context());
}

TEST(PostgresTLSTest, VerifiesTheNameThatWasResolved) {
  const net::testkit::Authority authority;
  const net::testkit::Credentials own = authority.Issue({.Names = {"localhost"}});
  testkit::Server server("postgres");
  server.Start({"--ssl=on", "--ssl_cert_file=" + server.WriteFile("own.pem", own.Certificate),
                "--ssl_key_file=" + server.WriteFile("own.key", own.Key)});
  const lumeris::testkit::TempFolder folder;
  const std::string verified = server.DataSource() + " sslmode=verify-full sslrootcert=";
  const std::string root = folder.Write("root.pem", authority.Root());
  const std::string stranger = folder.Write("stranger.pem", net::testkit::Authority().Root());

  // Both hosts lead to the same server, but its certificate is for `localhost` alone. libpq goes
  // by the last `host` it is given, so one can be appended.
  EXPECT_OK(Connect("postgres", verified + root + " host=localhost"));
  EXPECT_FAILS(Connect("postgres", verified + root + " host=127.0.0.1"), HasSubstr("does not match host name"));
  EXPECT_FALSE(Connect("postgres", verified + stranger + " host=localhost").Ok());
}

TEST(PostgresTest, AMalformedDataSourceIsNotRepeated) {
  // The space ends the password, so libpq takes `secret` for a keyword without a value, which its
  // own message would quote. In the second text `%zz` is no valid escape, and the quoted part
  // would include the password.
  EXPECT_FAILS(Open("postgres", "password=top secret"), Not(HasSubstr("secret")));
  EXPECT_FAILS(Open("postgres", "postgres://me:secret%zz@db/name"), Not(HasSubstr("secret")));
}

net::TLSConfig Trusting(const net::testkit::Authority& authority, std::string serverName) {
  net::TLSConfig config{.ServerName = std::move(serverName)};
  config.RootCAs.emplace().AppendCertsFromPEM(authority.Root());
  return config;
}

// Each call replaces the settings registered by the one before, so calls must not overlap. The
// data source must already have a parameter, as this one is appended with `&`.
Result<> ConnectWith(const std::string& dataSource, mysql::TLSSettings settings) {
  TRY(mysql::RegisterTLS("test", std::move(settings)));
  return Connect("mysql", dataSource + "&tls=test");
}

/// The options that make a MariaDB server take connections over TLS.
std::vector<std::string> OfferingTLS(const testkit::Server& server, const net::testkit::Credentials& own) {
  return {"--ssl-cert=" + server.WriteFile("own.pem", own.Certificate),
          "--ssl-key=" + server.WriteFile("own.key", own.Key)};
}

TEST(MySQLTLSTest, VerifiesTheConfiguredNameBeforeLoggingIn) {
  const net::testkit::Authority authority;
  const net::testkit::Credentials own = authority.Issue({.Names = {"db.example.org"}});
  testkit::Server server("mysql");
  std::vector<std::string> options = OfferingTLS(server, own);
  // The server needs the root as well, to check the certificate that `client` has to present
  // further down.
  options.push_back("--ssl-ca=" + server.WriteFile("root.pem", authority.Root()));
  options.emplace_back("--bind-address=127.0.0.2");
  server.Start(options);
  // The client library checks less at 127.0.0.1.
  const std::string dataSource = text::Replace(server.DataSource(), "127.0.0.1", "127.0.0.2", 1);
  const net::TLSConfig right = Trusting(authority, "db.example.org");

  EXPECT_OK(ConnectWith(dataSource, {right}));
  EXPECT_OK(Connect("mysql", dataSource + "&tls=skip-verify"));

  // Had the credentials been sent, the answer would be that access is denied.
  const std::string wrongPassword = text::Replace(dataSource, "root:", "root:wrong", 1);
  EXPECT_FAILS(ConnectWith(wrongPassword, {right}), HasSubstr("Access denied"));
  EXPECT_FAILS(Connect("mysql", wrongPassword + "&tls=skip-verify"), HasSubstr("Access denied"));
  const std::pair<net::TLSConfig, std::string_view> refused[] = {
      {Trusting(authority, "other.example.org"), "hostname mismatch"},
      {Trusting(authority, ""), "IP address mismatch"},
      {Trusting(net::testkit::Authority(), "db.example.org"), "self-signed certificate in certificate chain"},
      {net::TLSConfig(), "self-signed certificate in certificate chain"},
  };
  for (const auto& [config, reason] : refused) {
    EXPECT_FAILS(ConnectWith(wrongPassword, {config}), text::Concat("mysql: TLS/SSL error: ", reason));
  }

  MUST(MUST(Open("mysql", dataSource))
           ->Exec(Context(), "CREATE USER client REQUIRE X509; GRANT SELECT ON mysql.* TO client"));
  const std::string asClient = text::Replace(dataSource, "root:", "client:", 1);
  const net::testkit::Credentials client = authority.Issue();
  const auto load = [&] { return net::KeyPair::FromPEM(client.Certificate, client.Key); };
  const auto failToLoad = [] { return net::KeyPair::FromFiles("/missing.pem", "/missing.key"); };
  // A key pair that cannot be loaded matters only where the server insists on one. For `client`
  // the error names the missing file; `root` is let in without a certificate, so the same failure
  // has no effect.
  EXPECT_OK(ConnectWith(asClient, {right, load}));
  EXPECT_FAILS(ConnectWith(asClient, {right, failToLoad}), HasSubstr("/missing.pem"));
  EXPECT_OK(ConnectWith(dataSource, {right, failToLoad}));
}

TEST(MySQLTLSTest, WhoFindsTheServerFullWaitsForAConnectionOfThePool) {
  testkit::Server server("mysql");
  std::vector<std::string> options = OfferingTLS(server, net::testkit::Authority().Issue());
  options.emplace_back("--max-connections=11");  // One may still be closing.
  server.Start(options);
  // On many machines, this name also stands for ::1, where the server does not listen.
  const std::string dataSource = text::Replace(server.DataSource(), "127.0.0.1", "localhost", 1) + "&tls=skip-verify";
  const std::string port(text::Cut(server.Host(), ":").After);
  if (const auto other = net::Listen(Context(), net::Network::TCP, "[::1]:" + port)) {
    tasks::Group tasks;
    tasks.Start([&](const Context& running) -> Result<> {
      // The length is given because the literal contains NULs, and would otherwise end at the
      // first: 7 bytes and the 20 of the message make 27.
      const std::string_view isFull("\x17\0\0\0\xff\x10\x04Too many connections", 27);
      return TRY((*other)->Accept(running))->Write(running, isFull);
    });
    EXPECT_OK(Connect("mysql", dataSource)) << "only the first of two servers is full";
  }
  // The listener at ::1 has gone with the `if`, so that address now refuses while the other is
  // full. The pool must still see a full server, and wait.
  ExpectThatCallersShare("mysql", dataSource);
}

// Reading them takes the client library 20 ms, in which no other connection gets on.
TEST(MySQLTLSTest, AConnectionDoesNotReadTheSystemsAuthorities) {
  testkit::Server server("mysql");
  server.Start(OfferingTLS(server, net::testkit::Authority().Issue()));
  const lumeris::testkit::TempFolder folder;
  const std::string authorities = folder.Write("authorities.pem", "");
  const lumeris::testkit::ScopedEnv system("SSL_CERT_FILE", authorities);
  const os::Descriptor watch(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
  ASSERT_GE(inotify_add_watch(watch.Get(), authorities.c_str(), IN_OPEN), 0);
  ASSERT_OK(Connect("mysql", server.DataSource() + "&tls=skip-verify"));
  inotify_event opening{};
  // With no event waiting, the non-blocking read fails at once. An event for a watched file,
  // unlike one for an entry of a folder, carries no name, so it would fit this buffer and be
  // noticed.
  EXPECT_LT(read(watch.Get(), &opening, sizeof(opening)), 0);
}

TEST(MySQLTLSTest, NeverFallsBackToPlainText) {
  testkit::Server server("mysql");
  server.Start({"--skip-ssl"});
  EXPECT_OK(Connect("mysql", server.DataSource()));
  EXPECT_FAILS(Connect("mysql", server.DataSource() + "&tls=skip-verify"), HasSubstr("SSL is required"));
  EXPECT_FAILS(Open("mysql", server.DataSource() + "&tls=unknown"), HasSubstr("no TLS settings"));
}

}  // namespace
}  // namespace lumeris::sql
