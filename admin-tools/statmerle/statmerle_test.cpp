#include "admin-tools/testkit/installation.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris {
namespace {

using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;

class StatusTool : public testing::Test {
 protected:
  /// Runs the tool, which must not speak, and returns its log.
  std::string Report(int status = 0) {
    const testkit::Outcome outcome = product.Run("statmerle");
    EXPECT_EQ(outcome.Status, status);
    EXPECT_EQ(outcome.Output, "");
    return product.TakeLog("statmerle");
  }

  command::testkit::Installation product;
};

TEST_F(StatusTool, ReportsVersionAndTimeout) {
  product.Register();
  const struct {
    std::string ProductInfo;
    std::string Timeout;
    std::string_view Want;
  } cases[] = {
      {"INTERNAL_VERSION=-12\nDISPLAY_VERSION=11.0 \"a\"\n",
       "ZQ_AUTH_LOGIN_MAXIMUM_INACTIVE_LIFETIME_DURATION=90.9s\nZQ_DASHBOARDS_ENABLE_AUTO_REFRESH=false\n",
       R"({"displayVersion":"11.0 \"a\"","internalVersion":-12,"idleTimeout":90,"autoRefreshWithoutTimeout":false})"},
      {"INTERNAL_VERSION=7\n", "ZQ_DASHBOARDS_ENABLE_AUTO_REFRESH=false\n",
       R"({"displayVersion":"","internalVersion":7,"idleTimeout":1200,"autoRefreshWithoutTimeout":true})"},
  };
  for (const auto& [productInfo, timeout, want] : cases) {
    product.Write("~/system/.product_info", productInfo);
    product.Write("~/tessaly/timeout.conf", timeout);
    EXPECT_THAT(Report(), EndsWith("[INFO]  TZRM61048-I Completed successfully\n"
                                   "[INFO]  TZRM61001-I Logger will terminate\n"));
    EXPECT_THAT(product.Server.TakeRequests(), Contains(EndsWith(text::Concat("/update-status ", want))));
  }
}

TEST_F(StatusTool, TellsWhyThereIsNothingToReport) {
  EXPECT_EQ(Report(), text::Format("[INFO]  TZRM61000-I Logger successfully initialized\n"
                                   "[INFO]  Environment variable: QZT_QJ_SKIP_CA_CERT_VERIFICATION is not set.\n"
                                   "[INFO]  Loaded 1 certificates from file server.pem\n"
                                   "[INFO]  Added server.pem to Root CAs.\n"
                                   "[INFO]  edition : \n"
                                   "[INFO]  TZRM61047-I Start the command\n"
                                   "[INFO]  TZRM61003-I Checking whether or not Lumeris is registered with Vestrane\n"
                                   "[INFO]  TZRM61004-I /var/opt/quorvex/ardentix_lumeris/system/.vtr_client does not "
                                   "exist, Lumeris is not registered with Vestrane\n"
                                   "[INFO]  TZRM61042-I Skip update of Ardentix lumeris status because Ardentix "
                                   "lumeris is not registered with Vestrane\n"
                                   "[INFO]  TZRM61048-I Completed successfully\n"
                                   "[INFO]  TZRM61001-I Logger will terminate\n"));
  product.Register();
  for (const std::string_view version : {"", "INTERNAL_VERSION=12a\n", "INTERNAL_VERSION=2147483648\n"}) {
    product.Write("~/system/.product_info", version);
    EXPECT_THAT(Report(10), HasSubstr("[ERROR] TZRM61046-E An unexpected error occurred because of an invalid "
                                      "environment. Details : The value of INTERNAL_VERSION is invalid\n"));
  }
  product.Server.TakeRequests();

  product.Write("~/system/.vtr_client", "");
  EXPECT_THAT(Report(10), HasSubstr("Details : Application ID is empty\n"));
  product.Write("~/system/.vtr_customize", "");
  product.Write("~/system/.lumeris_host_info", "");
  EXPECT_THAT(Report(), HasSubstr("[INFO]  TZRM61043-I Skip update of Ardentix lumeris status\n"));
  product.Write("~/system/.product_info", std::string(65'537, 'x'));
  EXPECT_THAT(Report(255), HasSubstr("line 1 is longer than 65536 bytes\n"));
  EXPECT_THAT(product.Server.TakeRequests(), IsEmpty());
}

TEST_F(StatusTool, TellsWhenTheServerRefuses) {
  product.Register();
  product.Write("~/system/.product_info", "INTERNAL_VERSION=7\nLUMERIS_APPLICATION_ID=gone\n");
  EXPECT_THAT(Report(10), HasSubstr("[ERROR] TZRM61011-E An error occurred while communicating with the specified "
                                    "Vestrane. Revise the specified URL, username and password, and check status of "
                                    "the Vestrane. ErrorCode : 404 Not Found\n"));
  const std::pair<int, std::string> answers[] = {{200, "{}"}, {503, R"({"access_token":"leak"})"}, {200, "leak"}};
  for (const auto& [status, answer] : answers) {
    product.Server.Override("POST", "/auth/token", status, answer);
    const std::string log = Report(10);
    EXPECT_THAT(log, HasSubstr("ErrorCode : oauth2: "));
    EXPECT_THAT(log, testing::Not(HasSubstr("leak")));
  }
}

}  // namespace
}  // namespace lumeris
