/*
 * Runs the port tool on a test installation and checks what it leaves behind: status, output, log,
 * files with owner and mode, started commands and requests to the server. The fixture gives each
 * test its own installation and a free port. The Take calls hand over what has gathered so far, so
 * a test empties them after one run before it judges the next. The refusing tests use the same
 * records to show that nothing was touched.
 */
#include "admin-tools/testkit/installation.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// A path below the data folder completes this command, which is expected once for each write of a
// file.
constexpr std::string_view Label = "restorecon -v /var/opt/quorvex/ardentix_lumeris/";
constexpr std::string_view NonRootTest = "changenonroot --status --skip-verify";

// The port is chosen once for a test, so a repeated run within it asks for the same number.
class PortTool : public testing::Test {
 protected:
  command::testkit::Installation product;
  const std::string port = std::to_string(testkit::FreePort());
};

// The first run is made to break off and the second has to finish from the state it left, which
// shows that the tool can simply be started again.
TEST_F(PortTool, ChangesAllThatKnowsThePort) {
  product.Register();
  // Leads the run into the OVF steps. LeavesAloneWhatIsNotThere does without this setting, and its
  // log says that they were skipped.
  product.Write("opt/quorvex/Vestrane/conf/config_system.properties", "VTR_PORTAL_INSTALL_LUMERIS_GATEWAY = true\n");
  const std::string connect = text::Format("vtrchgconnect.sh -p %s --excludegw", port);

  // A run that breaks off before the gateway has moved must leave the address at which the next one finds the server.
  product.Answer(connect, 3);
  testkit::Outcome outcome = product.Run("portmerle", {port});
  // A failure under way gives 255, whereas a refused argument gives 1. The script's own status 3
  // appears in the output only.
  EXPECT_EQ(outcome.Status, 255);
  // The output must end with the failed script, so neither a restart nor the firewall step came
  // after it.
  EXPECT_TRUE(outcome.Output.ends_with(
      text::Format("TZRM61014-I Update completed\n/opt/quorvex/Vestrane/utility/bin/%s: exit status 3\n\n", connect)))
      << outcome.Output;
  EXPECT_EQ(product.Read("~/system/.vtr_customize"), text::Format("VTR_URI=%s\n", product.Server.URL()));
  // Removes the prepared failure and the first run's commands and log, so that the checks below
  // see the second run alone.
  product.Write("answers", "");
  product.TakeCommands();
  product.TakeLog("portmerle");

  outcome = product.Run("portmerle", {port});
  EXPECT_EQ(outcome.Status, 0);
  // Both ports are the same here, since the first run had stored the new one before it broke off.
  EXPECT_EQ(outcome.Output, text::Format("TZRM61027-I Current Port: %s New Port: %s\n"
                                         "TZRM61016-I Verifying current configuration\n"
                                         "TZRM61017-I Updating Ardentix lumeris information in Vestrane\n"
                                         "TZRM61014-I Update completed\n"
                                         "TZRM61020-I Updating Ardentix lumeris configuration\n"
                                         "TZRM61014-I Update completed\n"
                                         "TZRM61034-I Updating Ardentix lumeris properties\n"
                                         "TZRM61014-I Update completed\n"
                                         "TZRM61010-I Restarting Vestrane ...\n"
                                         "TZRM61009-I Restart completed\n"
                                         "TZRM61035-I Updating firewall setting\n"
                                         "TZRM61014-I Update completed\n"
                                         "TZRM61008-I Restarting Ardentix lumeris ...\n"
                                         "TZRM61009-I Restart completed\n"
                                         "TZRM61029-I Successfully changed port number\n",
                                         port, port));
  const auto label = [](std::string_view file) { return text::Concat(Label, file); };
  // The whole order is fixed. The file .vtr_customize is labelled twice: first with the
  // registration data, then after the firewall reload and right before the last restart, when it
  // gets the new address. For tessaly/user.conf there are two labels as well, as it takes both the
  // sign-on settings and the root address.
  EXPECT_THAT(
      product.TakeCommands(),
      ElementsAre(NonRootTest, label("system/.vtr_client"), label("system/.vtr_configuration"),
                  label("tessaly/user.conf"), label("system/.vtr_customize"), label("tessaly/user.conf"),
                  label("system/.lumeris_host_info"), label("apigw/user.conf"), label("etl/config/user.properties"),
                  label("system/.system_environment"), connect, "systemctl restart vtrportal.service",
                  "systemctl status firewalld", text::Format("firewall-cmd --remove-port=%s/tcp --permanent", port),
                  text::Format("firewall-cmd --add-port=%s/tcp --permanent", port), "firewall-cmd --reload",
                  label("system/.vtr_customize"), "systemctl restart ardentix-lumeris.target"));

  // Line has to occur somewhere in the file, while Attributes must match completely, as owner,
  // group and mode.
  const struct {
    std::string_view File;
    std::string Line;
    std::string_view Attributes;
  } cases[] = {
      {"tessaly/user.conf", text::Format("ZQ_SERVER_ROOT_URL=https://old.example:%s/lumeris\n", port),
       "zephrin:zephrin 600"},
      {"system/.lumeris_host_info",
       text::Format("LUMERIS_HOSTNAME=old.example\nLUMERIS_INTERNAL_IP=127.0.0.1\nLUMERIS_APIGW_PORT=%s\n", port),
       "ardentix:ardentix 644"},
      {"apigw/user.conf", text::Format("APIGW_PROXY_LISTEN=0.0.0.0:%s ssl\n", port), "root:root 600"},
      {"etl/config/user.properties", text::Format("qzt.qj.inventory.access.port=%s\n", port), "ardentix:ardentix 600"},
      {"system/.system_environment", text::Format("\nQZT_QJ_INVENTORY_ACCESS_PORT=%s\n", port),
       "ardentix:ardentix 600"},
      {"system/.vtr_customize", text::Format("VTR_URI=https://old.example:%s\n", port), "ardentix:ardentix 600"},
  };
  for (const auto& [file, line, attributes] : cases) {
    // Where an expected text begins with "\n", the setting must also start a line of its own
    // instead of being the tail of a longer name.
    EXPECT_THAT(product.Read(text::Concat("~/", file)), HasSubstr(line));
    EXPECT_EQ(product.AttributesOf(text::Concat("~/", file)), attributes) << file;
  }
  const std::vector<std::string> requests = product.Server.TakeRequests();
  // The pattern has no quotes round the value, so the server must have received the port as a JSON
  // number.
  EXPECT_THAT(requests, testing::Contains(HasSubstr(text::Format(R"("port":%s)", port))));
  const std::string log = product.TakeLog("portmerle");
  // These messages belong to the log alone; the exact comparison of the output above would fail if
  // one of them were printed.
  for (const std::string_view line :
       {"TZRM61032-I Checking port availability", "TZRM61033-I This port is not used",
        "TZRM61013-I Updating Vestrane configuration on the same host\n[INFO]  "
        "/opt/quorvex/Vestrane/utility/bin/vtrchg",
        "TZRM61030-I Checking if a firewalld service starts", "TZRM61036-I Closing current port: ",
        "TZRM61037-I Opening New port: ", "TZRM61038-I Reloading firewall setting"}) {
    EXPECT_THAT(log, HasSubstr(text::Concat("[INFO]  ", line)));
  }
}

// Without a registration, a recorded port and a running firewalld, the steps that need them are
// skipped, and the product's own files still change.
TEST_F(PortTool, LeavesAloneWhatIsNotThere) {
  // With no host name stored, the address is built from the internal IP, and the missing port is
  // shown as "(not in use)".
  product.Write("~/system/.lumeris_host_info", "LUMERIS_INTERNAL_IP=192.0.2.1\n");
  // systemctl reports a unit that isn't active with status 3.
  product.Answer("systemctl status firewalld", 3);
  // The zero in front of the port has to reach the output and the address unchanged, and the
  // second argument has no effect.
  const testkit::Outcome outcome = product.Run("portmerle", {"--skipRestart", "0" + port, "ignored"});
  EXPECT_EQ(outcome.Status, 0);
  EXPECT_EQ(outcome.Output,
            text::Format("TZRM61027-I Current Port: (not in use) New Port: 0%s\n"
                         "TZRM61034-I Updating Ardentix lumeris properties\n"
                         "TZRM61014-I Update completed\n"
                         "TZRM61028-I Firewall configuration was skipped because firewalld is not active. Open the "
                         "port manually.\n"
                         "TZRM61029-I Successfully changed port number\n",
                         port));
  EXPECT_EQ(product.Read("~/tessaly/user.conf"),
            text::Format("ZQ_SERVER_ROOT_URL=https://192.0.2.1:0%s/lumeris\n", port));
  // As the status query is the last command, no firewall change and no restart followed it.
  EXPECT_EQ(product.TakeCommands().back(), "systemctl status firewalld");
  EXPECT_THAT(product.TakeLog("portmerle"),
              HasSubstr("TZRM61012-I Skip Vestrane configuration because Vestrane is not configured for OVF\n"));
  // The server's address is written only for a paired server, so this file must not come into
  // being.
  EXPECT_EQ(product.AttributesOf("~/system/.vtr_customize"), "none");
}

TEST_F(PortTool, RefusesBeforeItChangesAnything) {
  // Takes what follows the last colon of the server's address, without the slash: "8443/" becomes
  // "8443". The test server listens there, which makes the port a busy one.
  const std::string listening(text::Trim(text::CutLast(product.Server.URL(), ":").After, "/"));
  // Message is the start of the output. Zero, one more than 65535, a plus sign and a trailing
  // newline all end in the range error. A busy port is noticed only after the line with both ports
  // has been printed, so its case expects that line, and the refusal itself is looked for in the
  // log further down.
  const struct {
    std::vector<std::string> Arguments;
    std::string_view Message;
  } cases[] = {
      {{}, "TZRM61039-E Port number is not specified\n\n\nNAME:\n   portmerle - Change service port\nUSAGE:\n"},
      {{"0"}, "TZRM61040-E Range of port number is 1 to 65535\n\nNAME:\n"},
      {{"65536"}, "TZRM61040-E "},
      {{"+8443"}, "TZRM61040-E "},
      {{"8443\n"}, "TZRM61040-E "},
      {{"80"},
       "TZRM61063-E When the process execution user is non-root, the port number must be in the range 1024 to 65535."
       "\n\nNAME:\n"},
      {{listening}, "TZRM61027-I Current Port: 443 New Port: "},
  };
  for (const auto& [arguments, message] : cases) {
    const testkit::Outcome outcome = product.Run("portmerle", arguments);
    EXPECT_EQ(outcome.Status, 1) << message;
    EXPECT_THAT(outcome.Output, StartsWith(message));
    // The usage text closes the output of each refusal, that of the busy port included, since all
    // of them are option errors.
    EXPECT_TRUE(outcome.Output.ends_with("USAGE:\n   portmerle [portNumber]\n   \n"));
  }
  EXPECT_THAT(product.TakeLog("portmerle"), HasSubstr("[ERROR] TZRM61041-E This port is already used\n"));
  // Commands other than the query for the process user would mean that a refused run had gone on
  // to label files or restart services.
  EXPECT_THAT(product.TakeCommands(), testing::Each(NonRootTest));

  // The status now has "User : root" on its second line, which lifts the limit of 1024, so port 1
  // is accepted.
  product.Write("opt/quorvex/ardentix_lumeris/bin/changenonroot", "#!/bin/sh\necho 'Mode: x\nUser : root'\n");
  EXPECT_EQ(product.Run("portmerle", {"1"}).Status, 0);

  // Nobody would find the console at an address without a host, or with quotes.
  const std::string hostInfo = product.Read("~/system/.lumeris_host_info");
  // The first settings hold no host at all. In the second the quotes are part of the value and
  // turn up in the address, which is therefore refused.
  for (const auto& [settings, message] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
           {"LUMERIS_APIGW_PORT=443\n", "TZRM61021-E Internal error occurs, "},
           {"LUMERIS_HOSTNAME=\"old.example\"\n", "https://\"old.example\":"}}) {
    product.Write("~/system/.lumeris_host_info", settings);
    EXPECT_THAT(product.Run("portmerle", {port}).Output, HasSubstr(message));
    // The settings must read exactly as written above, so the failure came before the first write.
    EXPECT_EQ(product.Read("~/system/.lumeris_host_info"), settings);
  }
  product.Write("~/system/.lumeris_host_info", hostInfo);

  // Without one of the accounts neither the server nor a file learns of the change.
  product.Register();
  // The file tessaly/user.conf is given to zephrin, an account that this list lacks.
  product.Write("etc/passwd", "ardentix:x:4001:4001::/:/bin/sh\n");
  const testkit::Outcome outcome = product.Run("portmerle", {port});
  EXPECT_EQ(outcome.Status, 255);
  EXPECT_THAT(outcome.Output, HasSubstr("unknown user zephrin\n\n"));
  // The product is registered, so a run that got further would have called the server. The
  // accounts must be looked up before that.
  EXPECT_THAT(product.Server.TakeRequests(), IsEmpty());
  // Not even the query for the user is listed, because the script written above answers it without
  // leaving a record.
  EXPECT_THAT(product.TakeCommands(), IsEmpty());
}

// One missing folder has to stop the run before the server or a file in another folder is changed.
TEST_F(PortTool, ChangesNothingWhereAFolderIsMissing) {
  product.Register();
  MUST(os::RemoveAll(product.Root / "var/opt/quorvex/ardentix_lumeris/apigw"));
  const testkit::Outcome outcome = product.Run("portmerle", {port});
  EXPECT_EQ(outcome.Status, 255);
  EXPECT_THAT(outcome.Output, HasSubstr("/ardentix_lumeris/apigw: no such file or directory\n\n"));
  EXPECT_THAT(product.Server.TakeRequests(), IsEmpty());
  // A label after the query would show that a file had already been written.
  EXPECT_THAT(product.TakeCommands(), ElementsAre(NonRootTest));
}

}  // namespace
}  // namespace lumeris
