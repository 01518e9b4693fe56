#include "admin-tools/testkit/installation.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"

namespace lumeris::command {
namespace {

using testing::HasSubstr;

TEST(ToolFrame, EndsWithTheStatusOfWhatFailed) {
  const command::testkit::Installation product;
  const std::string logs = product.Root / "var/log/quorvex/ardentix_lumeris/cli";
  const std::string environment = product.Read("~/system/.system_environment");
  for (const std::string_view tool : {"portmerle", "hostmerle", "setupmerle", "statmerle", "syncmerle"}) {
    const bool isSilent = tool == "statmerle" || tool == "syncmerle";
    const auto expectEnd = [&](int status, const std::string& message) {
      const lumeris::testkit::Outcome outcome = product.Run(tool);
      EXPECT_EQ(outcome.Status, status) << tool;
      EXPECT_EQ(outcome.Output.substr(0, message.size()), isSilent ? "" : message) << tool;
      EXPECT_THAT(product.TakeLog(tool), HasSubstr("[ERROR] " + message)) << tool;
    };
    product.Write("~/system/.system_environment", std::string(65'537, 'x'));
    expectEnd(254,
              "TZRM61051-E The environment config file is the wrong format: "
              "/var/opt/quorvex/ardentix_lumeris/system/.system_environment\n");
    product.Write("~/system/.system_environment", "QZT_QJ_CA_CERT_DIR=/none\n");
    expectEnd(253, "TZRM61053-E Verification is enabled but no certificate is registered.\n");
    product.Write("~/system/.system_environment", environment);

    MUST(os::Rename(logs, logs + ".away"));
    const lumeris::testkit::Outcome outcome = product.Run(tool);
    MUST(os::Rename(logs + ".away", logs));
    EXPECT_EQ(outcome.Status, 255);
    const std::string path = text::Format("/var/log/quorvex/ardentix_lumeris/cli/%s.log", tool);
    EXPECT_EQ(outcome.Output,
              text::Format("TZRM61024-E Initialization failed: open %s: no such file or directory\n%s", path,
                           tool == "syncmerle" ? ""
                                               : "TZRM61002-E An internal error occurred, logger is not initialized. "
                                                 "msg:TZRM61001-I Logger will terminate\n"));
  }
}

}  // namespace
}  // namespace lumeris::command
