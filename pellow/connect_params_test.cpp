#include "pellow/connect_params.h"

#include "base/os/environment.h"
#include "base/testkit/expect.h"

namespace lumeris::pellow {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(ConnectParams, Defaults) {
  const ConnectParams params = MUST(ParseConnectParams(""));
  EXPECT_EQ(params.Host, "localhost");
  EXPECT_EQ(params.HostInCertificate, "localhost");
  EXPECT_EQ(params.Port, 0);
  EXPECT_EQ(params.DialTimeout, 15s);
  EXPECT_EQ(params.ConnTimeout, 0s);
  EXPECT_EQ(params.KeepAlive, 30s);
  EXPECT_EQ(params.PacketSize, 4096);
  EXPECT_EQ(params.AppName, "pellow");
  EXPECT_EQ(params.Workstation, MUST(os::Hostname()));
  EXPECT_FALSE(params.Encrypt);
  EXPECT_TRUE(params.TrustServerCertificate);
}

TEST(ConnectParams, AllThreeFormsSayTheSame) {
  for (
      const std::string_view text : {
          R"( Server = db\Inst ; PORT=1500;;user id=ann;Password= a=b{} ;Database=d;encrypt=true;=x;failoverport=0x10)",
          R"(odbc:server=db\Inst;port = 1500 ; ;user id={ann} ;password={a=b{}}};DATABASE=d;Encrypt=1;failoverport=020)",
          "sqlserver://ann:a%3Db%7B%7D@db:1500/Inst?database=d&Encrypt=T&failoverport=16",
      }) {
    const ConnectParams params = MUST(ParseConnectParams(text));
    EXPECT_EQ(params.Host, "db") << text;
    EXPECT_EQ(params.Instance, "Inst") << text;
    EXPECT_EQ(params.Port, 1500) << text;
    EXPECT_EQ(params.User, "ann") << text;
    EXPECT_EQ(params.Password, "a=b{}") << text;
    EXPECT_EQ(params.Database, "d") << text;
    EXPECT_EQ(params.FailOverPort, 16) << text;
    EXPECT_TRUE(params.Encrypt) << text;
    EXPECT_FALSE(params.TrustServerCertificate) << text;
  }
}

TEST(ConnectParams, Servers) {
  const struct {
    std::string_view text;
    std::string_view host;
    std::string_view instance;
  } cases[] = {
      {"server=.\\Inst", "localhost", "Inst"}, {"server=(LOCAL)", "localhost", ""},
      {"server=db\\a\\b", "db", "a\\b"},       {"sqlserver://[::1]", "::1", ""},
      {"sqlserver://[::1]:1/", "::1", ""},     {"sqlserver://db?server=other", "other", ""},
  };
  for (const auto& test : cases) {
    const ConnectParams params = MUST(ParseConnectParams(test.text));
    EXPECT_EQ(params.Host, test.host) << test.text;
    EXPECT_EQ(params.Instance, test.instance) << test.text;
  }
}

TEST(ConnectParams, EncryptionAndSizes) {
  const ConnectParams disabled = MUST(ParseConnectParams("encrypt=Disable;packet size=100;applicationintent=readonly"));
  EXPECT_TRUE(disabled.DisableEncryption);
  EXPECT_FALSE(disabled.TrustServerCertificate);
  EXPECT_EQ(disabled.PacketSize, 512);
  EXPECT_EQ(disabled.TypeFlags, 0);

  const ConnectParams verifying = MUST(ParseConnectParams(
      "trustservercertificate=false;hostnameincertificate=;packet size=40000;applicationintent=ReadOnly;database=d"));
  EXPECT_FALSE(verifying.TrustServerCertificate);
  EXPECT_TRUE(verifying.HostInCertificateProvided);
  EXPECT_EQ(verifying.HostInCertificate, "");
  EXPECT_EQ(verifying.PacketSize, 32767);
  EXPECT_EQ(verifying.TypeFlags, 0x20);
}

TEST(ConnectParams, SaysWhatIsWrong) {
  const struct {
    std::string_view text;
    std::string_view error;
  } cases[] = {
      {"log=x", "Invalid log parameter 'x': parsing \"x\": invalid syntax"},
      {"port=70000", "Invalid tcp port '70000': parsing \"70000\": value out of range"},
      {"packet size=70000", "Invalid packet size '70000': parsing \"70000\": value out of range"},
      {"connection timeout=9999999999",
       "Invalid connection timeout '9999999999': "
       "parsing \"9999999999\": value out of range"},
      {"dial timeout=-1", "Invalid dial timeout '-1': parsing \"-1\": invalid syntax"},
      {"keepalive=", "Invalid keepAlive value '': parsing \"\": invalid syntax"},
      {"encrypt=yes", "Invalid encrypt 'yes': parsing \"yes\": invalid syntax"},
      {"trustservercertificate=2", "Invalid trust server certificate '2': parsing \"2\": invalid syntax"},
      {"applicationintent=ReadOnly", "Database must be specified when ApplicationIntent is ReadOnly"},
      {"failoverport=x", "Invalid tcp port 'x': parsing \"x\": invalid syntax"},
      {"odbc:=a", "Unexpected character = at index 0. Expected start of key or semi-colon or whitespace."},
      {"odbc:a={b", "Unexpected end of braced value at index 4."},
      {"odbc:a={b} é", "Unexpected character é at index 6. Expected semi-colon or whitespace."},
      {"sqlserver://db?a=1&a=2", "key a provided more than once"},
  };
  for (const auto& test : cases) {
    EXPECT_FAILS(ParseConnectParams(test.text), std::string(test.error));
  }
}

TEST(ConnectParams, ErrorsOfURLsDontShowThePassword) {
  for (const std::string_view text : {
           "sqlserver://sa:pass#word@db",
           "sqlserver://sa:pass/word@db",
           "sqlserver://sa:pass?word@db",
           "sqlserver://sa:%password@db",
           "sqlserver://sa:pass word@db",
           "sqlserver://db?password=%passw",
       }) {
    EXPECT_FAILS(ParseConnectParams(text), testing::AllOf(HasSubstr("invalid connection URL: "), Not(HasSubstr("pa"))));
  }
}

}  // namespace
}  // namespace lumeris::pellow
