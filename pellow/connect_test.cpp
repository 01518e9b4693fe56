#include "pellow/connect.h"

#include <mutex>

#include "base/net/dial.h"
#include "base/net/errors.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pellow/requests.h"
#include "pellow/testkit/server.h"
#include "pellow/tokens.h"

namespace lumeris::pellow {
namespace {

using namespace testkit;
using lumeris::testkit::FreePort;
using lumeris::testkit::TempFolder;
using net::testkit::Authority;
using net::testkit::Credentials;
using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

const Context Forever;

class LogKeeper final : public Logger {
 public:
  void Print(std::string_view record) override {
    const std::lock_guard lock(mutex);
    All.append(record).append("\n");
  }

  std::string All;

 private:
  std::mutex mutex;
};

Result<std::unique_ptr<Session>> ConnectTo(std::string_view text, const Context& ctx = Forever) {
  return Connect(ctx, TRY(ParseConnectParams(text)), nullptr, {});
}

/// The stream carries requests and answers, whatever the login has left on it.
void ExpectUsable(Server& server, Session& session) {
  const HeaderStruct headers[] = {{HeaderStruct::TransactionDescriptor, std::string("\0\0\0\0\0\0\0\0\1\0\0\0", 12)}};
  for (const std::string_view text : {"select 1", "select 2"}) {
    server.Expect(text, DoneToken(1));
    MUST(SendSqlBatch72(Forever, session.Buffer, text, headers, false));
    ResponseReader reader(Forever, session);
    EXPECT_EQ(MUST(reader.Next()), Token::Done);
    EXPECT_EQ(reader.Done().RowCount, 1U);
    EXPECT_EQ(MUST(reader.Next()), Token::End);
  }
}

TEST(Connect, EncryptsWhatBothAgreeOn) {
  const struct {
    ServerTLS server;
    std::string settings;
    int asked;
    bool encrypted;
  } cases[] = {
      {ServerTLS::None, "", 0, false},
      {ServerTLS::None, "encrypt=disable", 2, false},
      {ServerTLS::LoginOnly, "", 0, true},
      {ServerTLS::On, "", 0, true},
      {ServerTLS::Required, "encrypt=disable;trustservercertificate=true", 2, true},
      {ServerTLS::On, "encrypt=true;trustservercertificate=true", 1, true},
      {ServerTLS::On, "packet size=512", 0, true},
      // The login takes two packets, of which TLS carries the first alone.
      {ServerTLS::LoginOnly, "app name=" + std::string(3000, 'a'), 0, true},
  };
  for (const auto& test : cases) {
    Server server({.TLS = test.server});
    const auto session = MUST(ConnectTo(server.ConnectionString(test.settings)));
    const Login login = server.NextLogin();
    EXPECT_EQ(login.AskedEncryption, test.asked) << test.settings;
    EXPECT_EQ(login.Encrypted, test.encrypted) << test.settings;
    ExpectUsable(server, *session);
  }

  // The password would be in the second packet.
  Server server({.TLS = ServerTLS::LoginOnly});
  EXPECT_FAILS(ConnectTo(server.ConnectionString("workstation id=" + std::string(2100, 'a'))),
               "the names and credentials of the login are too long");
}

TEST(Connect, TellsTheServerWhoIsCalling) {
  Server server;
  const auto session = MUST(ConnectTo(server.ConnectionString(
      "database=sälés;workstation id=desk😀;app name=reports;applicationintent=ReadOnly;packet size=8000")));
  const Login login = server.NextLogin();
  EXPECT_EQ(login.TDSVersion, 0x74000004);
  EXPECT_EQ(login.PacketSize, 8000U);
  EXPECT_EQ(login.OptionFlags2, 0x02);
  EXPECT_EQ(login.TypeFlags, 0x20);
  EXPECT_EQ(login.HostName, "desk😀");
  EXPECT_EQ(login.UserName, "sa");
  EXPECT_EQ(login.Password, "secret");
  EXPECT_EQ(login.AppName, "reports");
  EXPECT_EQ(login.ServerName, server.Host());
  EXPECT_EQ(login.Database, "sälés");
  EXPECT_EQ(session->Database, "sälés");
  EXPECT_EQ(session->Login->ProgName, "Scripted Server");
  EXPECT_EQ(session->Buffer.PackageSize(), 8000U);
  EXPECT_THAT(server.Recording().Dissect(),
              AllOf(HasSubstr("Client name: desk😀"), HasSubstr("Username: sa"), HasSubstr("App name: reports"),
                    HasSubstr("Server name: " + server.Host()), HasSubstr("Database name: sälés")));

  // Offsets are 16-bit numbers.
  EXPECT_FAILS(ConnectTo(server.ConnectionString("app name=" + std::string(33'000, 'a'))),
               "the names and credentials of the login are too long");
}

TEST(Connect, FindsInstances) {
  Server server({.Instance = "Sales"});
  const std::string credentials = ";user id=sa;password=secret";
  const std::string place = "server=" + server.Host() + "\\sales";
  MUST(ConnectTo(place + credentials));
  EXPECT_EQ(server.NextLogin().AskedInstance, "SALES");
  MUST(ConnectTo(place + text::Format(";port=%d", server.Port()) + credentials));
  EXPECT_EQ(server.NextLogin().AskedInstance, "sales");
  EXPECT_FAILS(ConnectTo(place + "2" + credentials),
               text::Format("No instance matching 'SALES2' returned from host '%s'", server.Host()));
  EXPECT_FAILS(ConnectTo("server=127.2.0.1\\sales" + credentials),
               StartsWith("Unable to get instances from Sql Server Browser on host 127.2.0.1: "));
}

TEST(Connect, GoesWhereTheLoginIsSentOn) {
  Server target;
  Server first({.LoginTokens = RoutingToken("localhost", target.Port())});
  const auto session = MUST(ConnectTo(first.ConnectionString("app name=a")));
  EXPECT_EQ(first.NextLogin().ServerName, "127.0.0.1");
  EXPECT_EQ(target.NextLogin().ServerName, "localhost");
  ExpectUsable(target, *session);

  const uint16_t closed = static_cast<uint16_t>(FreePort());
  Server astray({.LoginTokens = RoutingToken("127.0.0.1", closed)});
  EXPECT_FAILS(ConnectTo(astray.ConnectionString()), HasSubstr(text::Format("with host '127.0.0.1:%d'", closed)));
}

/// Leads to one server, whatever the address.
class StubbornDialer final : public Dialer {
 public:
  explicit StubbornDialer(const Server& server) : address(text::Format("127.0.0.1:%d", server.Port())) {}

  Result<std::unique_ptr<net::Conn>> DialContext(const Context& ctx, std::string_view network,
                                                 std::string_view /*address*/) const override {
    return net::Dial(ctx, TRY(net::ParseNetwork(network)), address);
  }

 private:
  const std::string address;
};

TEST(Connect, LeavesServersThatSendTheLoginInCircles) {
  Server server({.LoginTokens = RoutingToken("192.0.2.1", 1433)});
  const StubbornDialer dialer(server);
  EXPECT_FAILS(Connect(Forever, MUST(ParseConnectParams(server.ConnectionString())), &dialer, {}),
               "Login error: the servers keep sending the login on");
}

TEST(Connect, FallsBackOnThePartner) {
  Server partner;
  Server refusing({.Password = "another"});
  const std::string start = "server=127.0.0.1;user id=sa;password=secret;failoverpartner=localhost;";
  const auto with = [&](int port, int partnerPort) {
    return start + text::Format("port=%d;failoverport=%d", port, partnerPort);
  };
  for (const int port : {FreePort(), int{refusing.Port()}}) {
    const auto session = MUST(ConnectTo(with(port, partner.Port())));
    EXPECT_EQ(partner.NextLogin().ServerName, "localhost");
    ExpectUsable(partner, *session);
  }
  EXPECT_FAILS(ConnectTo(with(FreePort(), refusing.Port())), "Login error: mssql: Login failed for user 'sa'.");
}

// Each way to a server is tried with a right certificate too, which shows that only the wrong one stops the login.
TEST(Connect, AWrongCertificateGetsNoPassword) {
  const Authority authority;
  const TempFolder folder;
  const std::string certificate = "certificate=" + folder.Write("roots.pem", authority.Root()) + ";";
  const std::string strict = certificate + "encrypt=true;";
  const std::string named = strict + "hostnameincertificate=db.example;";

  std::optional<Server> router;
  const Credentials routerCertificate = authority.Issue({.Names = {"127.0.0.1", "db.example"}});
  const auto direct = [](const std::string& settings) {
    return [=](Server& server) { return server.ConnectionString(settings); };
  };
  const auto routed = [&](const std::string& settings) {
    return [&, settings](Server& server) {
      router.emplace(ServerOptions{.TLS = ServerTLS::On,
                                   .Certificate = routerCertificate,
                                   .LoginTokens = RoutingToken("localhost", server.Port())});
      return router->ConnectionString(settings);
    };
  };
  const auto partner = [&](Server& server) {
    return text::Format("server=db.invalid;user id=sa;password=secret;failoverpartner=127.0.0.1;failoverport=%d;",
                        server.Port()) +
           named;
  };

  const Credentials stranger = Authority().Issue({.Names = {"127.0.0.1", "localhost", "db.example"}});
  const struct {
    std::string_view way;
    std::string_view instance;
    ServerTLS tls;
    std::string rightName;
    std::string wrongName;
    std::function<std::string(Server&)> connectionString;
  } cases[] = {
      {"encrypted", "", ServerTLS::On, "127.0.0.1", "db.example", direct(strict)},
      {"login only", "", ServerTLS::LoginOnly, "127.0.0.1", "db.example",
       direct(certificate + "trustservercertificate=false")},
      {"by another name", "", ServerTLS::On, "db.example", "127.0.0.1", direct(named)},
      {"instance", "Sales", ServerTLS::Required, "db.example", "other.example", direct(named)},
      {"routed", "", ServerTLS::On, "localhost", "127.0.0.1", routed(strict)},
      {"routed, by another name", "", ServerTLS::On, "db.example", "localhost", routed(named)},
      {"failover", "", ServerTLS::On, "db.example", "127.0.0.1", partner},
  };
  for (const auto& test : cases) {
    const auto serverWith = [&](const Credentials& credentials) {
      return ServerOptions{.TLS = test.tls, .Certificate = credentials, .Instance = std::string(test.instance)};
    };
    {
      Server right(serverWith(authority.Issue({.Names = {test.rightName}})));
      MUST(ConnectTo(test.connectionString(right)));
      EXPECT_EQ(right.NextLogin().Password, "secret") << test.way;
    }
    for (const Credentials& wrong : {stranger, authority.Issue({.Names = {test.wrongName}}),
                                     authority.Issue({.Names = {test.rightName}, .Expired = true})}) {
      Server server(serverWith(wrong));
      EXPECT_FAILS(ConnectTo(test.connectionString(server)),
                   StartsWith("TLS Handshake failed: tls: failed to verify certificate: "));
      EXPECT_THAT(server.RemainingLogins(), IsEmpty()) << test.way;
    }
  }
}

TEST(Connect, SaysWhatWentWrongAndNeverThePassword) {
  const std::string noEncryption = Packets("\xFF");
  const std::string emptyEncryption = Packets(std::string("\1\0\6\0\0\xFF", 6));
  const std::string pastTheEnd = Packets(std::string("\1\0\6\0\2\xFF\0", 7));
  const std::string withoutEnd = Packets(std::string("\1\0\0\0\1", 5));
  const std::string encryptionOn = Packets(std::string("\1\0\6\0\1\xFF\1", 7));
  const struct {
    ServerOptions server;
    std::string_view settings;
    std::string error;
  } cases[] = {
      {{.Password = "another"}, "", "Login error: mssql: Login failed for user 'sa'."},
      {{.LoginAnswer = DoneToken(0, DoneError)}, "", "Login error: mssql: Request failed but didn't provide reason"},
      {{.LoginAnswer = DoneToken()}, "", "Login failed"},
      {{.LoginAnswer = Answer(LoginAckToken(), Ending::HangUp)}, "", "Login error: EOF"},
      {{.LoginAnswer = SSPIToken("x")},
       "",
       "Login error: the server asks for Windows authentication, but the user name has no domain"},
      {{}, "encrypt=true", "Server does not support encryption"},
      {{.TLS = ServerTLS::LoginOnly}, "encrypt=true", "Server does not support encryption"},
      {{.TLS = ServerTLS::On},
       "certificate=/no/such/file",
       "Cannot read certificate \"/no/such/file\": "
       "open /no/such/file: no such file or directory"},
      {{.PreloginAnswer = Answer::Raw(noEncryption)}, "", "Encrypt negotiation failed"},
      {{.PreloginAnswer = Answer::Raw(emptyEncryption)}, "", "Invalid pre-login response"},
      {{.PreloginAnswer = Answer::Raw(pastTheEnd)}, "", "Invalid pre-login response"},
      {{.PreloginAnswer = Answer::Raw(withoutEnd)}, "", "Invalid pre-login response"},
      {{.PreloginAnswer = Answer::Raw(Packets("", 4096, 18))},
       "",
       "Invalid respones, expected packet type 4, PRELOGIN RESPONSE"},
      {{.PreloginAnswer = Answer::Raw(encryptionOn + Packets("x")), .SilentAt = Step::TLS},
       "",
       "TLS Handshake failed: unexpected packet 4, expecting prelogin"},
  };
  for (const auto& test : cases) {
    Server server(test.server);
    const auto log = std::make_shared<LogKeeper>();
    // The server knows its own password; the client's is always this one.
    const std::string text =
        text::Format("server=127.0.0.1;port=%d;user id=sa;password=secret;log=127;%s", server.Port(), test.settings);
    const Result<std::unique_ptr<Session>> session =
        Connect(Forever, MUST(ParseConnectParams(text)), nullptr, OptionalLogger(log));
    EXPECT_FAILS(session, test.error);
    EXPECT_THAT(log->All, Not(HasSubstr("secret")));
  }
}

// The system's gss-ntlmssp checks the logins, not our own code.
TEST(Connect, LogsInWithNTLM) {
  for (const NTLMVariant variant : {NTLMVariant::V1, NTLMVariant::V1Extended, NTLMVariant::V2}) {
    Server server(
        {.TLS = ServerTLS::LoginOnly, .NTLM = NTLMAccount{.Variant = variant, .Password = "sécret😀 of 15+"}});
    const auto session = MUST(ConnectTo(server.ConnectionString()));
    const Login login = server.NextLogin();
    EXPECT_EQ(login.UserName + login.Password, "");
    EXPECT_EQ(login.OptionFlags2, 0x82);
    ExpectUsable(server, *session);
    EXPECT_FAILS(ConnectTo(text::Format("server=127.0.0.1;port=%d;user id=DOMAIN\\ann;password=x", server.Port())),
                 StartsWith("Login error: mssql: Login failed for user"));
  }
}

TEST(Connect, EndsWithTheContext) {
  for (const Step step : {Step::Prelogin, Step::TLS, Step::Login}) {
    Server server({.TLS = ServerTLS::On, .SilentAt = step});
    EXPECT_FAILS(ConnectTo(server.ConnectionString(), Forever.WithTimeout(100ms)), ErrDeadlineExceeded);
    if (step != Step::Login) {
      ConnectParams params = MUST(ParseConnectParams(server.ConnectionString()));
      params.ConnTimeout = 100ms;
      EXPECT_FAILS(Connect(Forever, params, nullptr, {}), net::ErrTimeout);
    }
  }
}

}  // namespace
}  // namespace lumeris::pellow
