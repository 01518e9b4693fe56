/*
 * Starts the installed tools as processes in a test installation and compares exit status, console
 * output and log. One test breaks the start at three places in turn: the environment file, the
 * certificates and the log folder. The other checks the help that follows an unknown option.
 */
#include "admin-tools/testkit/installation.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::command {
namespace {

using testing::HasSubstr;

TEST(ToolFrame, EndsWithTheStatusOfWhatFailed) {
  const command::testkit::Installation product;
  const std::string logs = product.Root / "var/log/quorvex/ardentix_lumeris/cli";
  // Kept so that the file can be put back before the third case, which is about the log alone.
  const std::string environment = product.Read("~/system/.system_environment");
  for (const std::string_view tool : {"portmerle", "hostmerle", "setupmerle", "statmerle", "syncmerle"}) {
    const bool isSilent = tool == "statmerle" || tool == "syncmerle";
    const auto expectEnd = [&](int status, const std::string& message) {
      const lumeris::testkit::Outcome outcome = product.Run(tool);
      EXPECT_EQ(outcome.Status, status) << tool;
      // For a silent tool this demands no output at all, since the start of a longer output would
      // differ from "". For the others just the beginning is compared.
      EXPECT_EQ(outcome.Output.substr(0, message.size()), isSilent ? "" : message) << tool;
      EXPECT_THAT(product.TakeLog(tool), HasSubstr("[ERROR] " + message)) << tool;
    };
    // A single run of 65,537 bytes, one more than 64 KiB, without a line feed or an equals sign.
    // Loading fails before the transports are set up, hence 254 and not 253.
    product.Write("~/system/.system_environment", std::string(65'537, 'x'));
    expectEnd(254,
              "TZRM61051-E The environment config file is the wrong format: "
              "/var/opt/quorvex/ardentix_lumeris/system/.system_environment\n");
    // This file loads well, but its certificate folder has nothing to offer, so the start gets one
    // step further and ends with 253.
    product.Write("~/system/.system_environment", "QZT_QJ_CA_CERT_DIR=/none\n");
    expectEnd(253, "TZRM61053-E Verification is enabled but no certificate is registered.\n");
    product.Write("~/system/.system_environment", environment);

    // Opening the log doesn't make its folder, so moving the folder away makes that step fail. It
    // is moved back right after the run, for the next tool in the loop.
    MUST(os::Rename(logs, logs + ".away"));
    const lumeris::testkit::Outcome outcome = product.Run(tool);
    MUST(os::Rename(logs + ".away", logs));
    EXPECT_EQ(outcome.Status, 255);
    const std::string path = text::Format("/var/log/quorvex/ardentix_lumeris/cli/%s.log", tool);
    // The silent tools write here too, as the failure comes before the log takes their mode.
    // syncmerle lacks the second line because it doesn't close a log that was never opened.
    EXPECT_EQ(outcome.Output,
              text::Format("TZRM61024-E Initialization failed: open %s: no such file or directory\n%s", path,
                           tool == "syncmerle" ? ""
                                               : "TZRM61002-E An internal error occurred, logger is not initialized. "
                                                 "msg:TZRM61001-I Logger will terminate\n"));
  }
}

TEST(ToolFrame, ShowsItsHelpForAnOptionThatThereIsNot) {
  const command::testkit::Installation product;
  const struct {
    std::string_view Tool;
    int Status;
    std::string_view Help;
  } cases[] = {
      {"setupmerle", 255,
       "NAME:\n   setupmerle - Configure connection with Nexmoor Vestrane\n\n"
       "USAGE:\n   setupmerle [arguments...]\n\n"
       "   --vtrUri value           (Required) URL of Vestrane. e.g. https://192.0.2.10/\n"
       "   --vtrUsername value      (Optional) Administrator of Vestrane\n"
       "   --applicationName value  (Optional) Display name of this Ardentix lumeris, IP Address will be used when "
       "this option is not specified\n"},
      {"statmerle", 255,
       "NAME:\n   statmerle - Update Ardentix lumeris status on Vestrane\n\nUSAGE:\n   statmerle \n\n   \n"},
      {"syncmerle", 252,
       "NAME:\n   syncmerle - Syncronize configuration with Vestrane\n\nUSAGE:\n   syncmerle [arguments...]\n\n   \n"},
  };
  for (const auto& [tool, status, help] : cases) {
    const lumeris::testkit::Outcome outcome = product.Run(tool, {"-h"});
    EXPECT_EQ(outcome.Status, status);
    // Just the beginning is compared, because a tool in console mode writes the error itself after
    // the help.
    EXPECT_THAT(outcome.Output,
                testing::StartsWith(text::Concat("Incorrect Usage. flag provided but not defined: -h\n\n", help)));
    EXPECT_THAT(product.TakeLog(tool), HasSubstr("[ERROR] flag provided but not defined: -h\n"));
  }
}

}  // namespace
}  // namespace lumeris::command
