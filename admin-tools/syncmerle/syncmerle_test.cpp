#include "admin-tools/testkit/installation.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;

constexpr std::string_view Settings = "/security/v1/session-settings";
constexpr std::string_view Skipped =
    "[INFO]  TZRM61056-I Idle timeout synchronization will be skipped because the latest idle timeout configuration "
    "cannot be retrieved from Vestrane.\n";

class SyncTool : public testing::Test {
 protected:
  /// Runs the tool, which must not speak, and returns its log.
  std::string Sync(int status = 0) {
    const testkit::Outcome outcome = product.Run("syncmerle");
    EXPECT_EQ(outcome.Status, status);
    EXPECT_EQ(outcome.Output, "");
    return product.TakeLog("syncmerle");
  }

  command::testkit::Installation product;
};

std::string Conf(std::string_view timeout, std::string_view refresh) {
  return text::Format("ZQ_AUTH_LOGIN_MAXIMUM_INACTIVE_LIFETIME_DURATION=%s\nZQ_DASHBOARDS_ENABLE_AUTO_REFRESH=%s\n",
                      timeout, refresh);
}

TEST_F(SyncTool, TakesOverWhatTheServerSays) {
  product.Register();
  constexpr std::string_view Written = "TZRM61059-I The idle timeout configuration has been updated.\n";
  const struct {
    std::string Before;
    std::string Server;
    std::string After;
    bool Restarts;
    std::string_view Message;
  } cases[] = {
      {"", R"({"idleTimeout":1200,"autoRefreshWithoutTimeout":true})", Conf("1200s", "true"), true, Written},
      {"", R"({"idleTimeout":3600})", Conf("3600s", "false"), true,
       "TZRM61058-I The idle timeout configuration will be updated. Idle Timeout:1h0m0s, Auto Refresh:false.\n"},
      {Conf("20m", "True"), R"({"idleTimeout":1200,"autoRefreshWithoutTimeout":true})", Conf("20m", "True"), false,
       "TZRM61057-I Idle timeout synchronization will be skipped because the latest idle timeout configuration is the "
       "same as the current configuration. Idle Timeout:20m0s, Auto Refresh:true.\n"},
      {"A=1\n" + Conf("20m", "yes"), R"({"idleTimeout":45,"autoRefreshWithoutTimeout":true})",
       "A=1\n" + Conf("45s", "true"), true, "[ERROR] Fail to perse the specified bool (yes): "},
      {Conf("20", "true"), R"({"idleTimeout":45,"autoRefreshWithoutTimeout":true})", Conf("45s", "true"), true,
       "[ERROR] Fail to perse the specified duration (20): "},
      // With these nobody could work any more.
      {"", R"({"idleTimeout":0,"autoRefreshWithoutTimeout":true})", "", false, Skipped},
      {"", R"({"idleTimeout":-1,"autoRefreshWithoutTimeout":true})", "", false, Skipped},
      {"", "{}", "", false, "ErrorCode : the server states no idle timeout\n"},
  };
  for (const auto& [before, server, after, restarts, message] : cases) {
    product.Write("~/tessaly/timeout.conf", before);
    product.Server.Override("GET", Settings, 200, server);
    EXPECT_THAT(Sync(), HasSubstr(message)) << server;
    EXPECT_EQ(product.Read("~/tessaly/timeout.conf"), after);
    const std::vector<std::string> commands = product.TakeCommands();
    EXPECT_EQ(!commands.empty() && commands.back() == "systemctl restart ardentix-lumeris-tessaly.service", restarts);
    EXPECT_EQ(commands.empty(), before == after);
  }
}

TEST_F(SyncTool, TellsWhatItCouldNotDo) {
  product.Register();
  product.Server.Override("GET", Settings, 200, R"({"idleTimeout":60})");
  product.Answer("systemctl restart ardentix-lumeris-tessaly.service", 1);
  EXPECT_THAT(Sync(252),
              HasSubstr("[INFO]  TZRM61061-I Restarting Ardentix lumeris GUI ...\n"
                        "[INFO]  systemctl restart ardentix-lumeris-tessaly.service\n"
                        "[INFO]  TZRM61062-E Failed to restart Ardentix lumeris GUI. error : exit status 1.\n"
                        "[ERROR] exit status 1\n"
                        "[INFO]  TZRM61001-I Logger will terminate\n"));
  EXPECT_EQ(product.AttributesOf("~/tessaly/timeout.conf"), "zephrin:zephrin 644");

  // A console that doesn't run is left alone.
  product.Server.Override("GET", Settings, 200, R"({"idleTimeout":61})");
  product.Answer("systemctl status ardentix-lumeris-tessaly.service", 3);
  EXPECT_THAT(Sync(), HasSubstr("[INFO]  TZRM61059-I "));

  product.Server.Override("GET", Settings, 200, R"({"idleTimeout":62})");
  product.Write("etc/group", "");
  EXPECT_THAT(Sync(252), HasSubstr("[ERROR] TZRM61060-E Failed to persist idle timeout configuration. error : unknown "
                                   "group zephrin.\n[ERROR] unknown group zephrin\n"));
  EXPECT_EQ(product.Read("~/tessaly/timeout.conf"), Conf("61s", "false"));
}

TEST_F(SyncTool, SkipsWithoutAServerToAsk) {
  EXPECT_THAT(Sync(), HasSubstr(text::Concat("is not registered with Vestrane\n", Skipped,
                                             "[INFO]  TZRM61023-I syncmerle completed successfully\n")));
  product.Register();

  const std::string environment = product.Read("~/system/.system_environment");
  product.Write("~/system/.system_environment", environment + "QZT_QJ_DISABLE_SYNC_TIMEOUT_CONFIG=true\n");
  EXPECT_THAT(Sync(), HasSubstr("[INFO]  TZRM61055-I Idle timeout synchronization will be skipped.\n"));
  EXPECT_THAT(product.Server.TakeRequests(), IsEmpty());
  product.Write("~/system/.system_environment", environment + "QZT_QJ_DISABLE_SYNC_TIMEOUT_CONFIG=True\n");

  product.Server.Override("GET", Settings, 500, R"({"errorMessage":"x"})");
  EXPECT_THAT(Sync(), HasSubstr("ErrorCode : 500 Internal Server Error\n"));
  product.Write("~/system/.vtr_customize", "VTR_URI=\n");
  product.Write("~/system/.lumeris_host_info", "LUMERIS_INTERNAL_IP=::1\n");
  EXPECT_THAT(Sync(), HasSubstr(R"(ErrorCode : GET "https://[::1]/portal/security/v1/session-settings": )"));
  product.Write("~/system/.vtr_client", "VTR_CLIENT_ID=a\n");
  const std::string log = Sync();
  EXPECT_THAT(log, HasSubstr("[ERROR] TZRM61011-E "));
  EXPECT_THAT(log, HasSubstr(Skipped));
  product.Write("~/system/.lumeris_host_info", "");
  EXPECT_THAT(Sync(), HasSubstr("[INFO]  VTR URI is not configured. Skip synchronization.\n"));
  product.Write("~/system/.product_info", std::string(65'537, 'x'));
  EXPECT_THAT(Sync(), HasSubstr("[ERROR] Fail to load properties:"));
  EXPECT_THAT(product.TakeCommands(), IsEmpty());
}

}  // namespace
}  // namespace lumeris
