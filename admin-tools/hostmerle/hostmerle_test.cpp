#include <unistd.h>

#include "admin-tools/testkit/installation.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class HostNameTool : public testing::Test {
 protected:
  command::testkit::Installation product;
};

TEST_F(HostNameTool, ChangesAllThatKnowsTheName) {
  product.Register();
  product.Write("opt/quorvex/Vestrane/conf/config_system.properties", "VTR_PORTAL_INSTALL_LUMERIS_GATEWAY=true\n");
  const testkit::Outcome outcome = product.Run("hostmerle", {"New.Example"});
  EXPECT_EQ(outcome.Status, 0);
  EXPECT_EQ(outcome.Output,
            "TZRM61005-I New.Example is converted to new.example\n"
            "TZRM61016-I Verifying current configuration\n"
            "TZRM61017-I Updating Ardentix lumeris information in Vestrane\n"
            "TZRM61014-I Update completed\n"
            "TZRM61020-I Updating Ardentix lumeris configuration\n"
            "TZRM61014-I Update completed\n"
            "TZRM61034-I Updating Ardentix lumeris properties\n"
            "TZRM61014-I Update completed\n"
            "TZRM61015-I Updating Vestrane hostname on the same host\n"
            "TZRM61014-I Update completed\n"
            "TZRM61010-I Restarting Vestrane ...\n"
            "TZRM61009-I Restart completed\n"
            "TZRM61008-I Restarting Ardentix lumeris ...\n"
            "TZRM61009-I Restart completed\n"
            "TZRM61049-I Successfully update Hostname\n");
  // The old name leads the next run to the pairing, so it must go last.
  std::vector<std::string> commands = product.TakeCommands();
  commands.erase(commands.begin(), commands.begin() + 4);  // The registration's files.
  EXPECT_THAT(commands, ElementsAre("restorecon -v /var/opt/quorvex/ardentix_lumeris/tessaly/user.conf",
                                    "restorecon -v /var/opt/quorvex/ardentix_lumeris/system/.vtr_customize",
                                    "restorecon -v /var/opt/quorvex/ardentix_lumeris/system/.lumeris_host_info",
                                    "vtrchgconnect.sh -h new.example", "systemctl restart vtrportal.service",
                                    "systemctl restart ardentix-lumeris.target"));
  EXPECT_THAT(product.Read("~/tessaly/user.conf"), HasSubstr("ZQ_SERVER_ROOT_URL=https://new.example/lumeris\n"));
  EXPECT_EQ(product.Read("~/system/.vtr_customize"), "VTR_URI=https://new.example\n");
  EXPECT_THAT(product.Read("~/system/.lumeris_host_info"), HasSubstr("LUMERIS_HOSTNAME=new.example\n"));
  EXPECT_EQ(product.AttributesOf("~/system/.lumeris_host_info"), "ardentix:ardentix 644");
  EXPECT_THAT(product.Server.TakeRequests(), testing::Contains(HasSubstr(R"("hostname":"new.example")")));
}

TEST_F(HostNameTool, TakesBackAMistypedNameWithoutAskingTheServer) {
  const std::string configuration = MUST(json::Marshal(product.Server.Document("/configuration")));
  const auto rename = [&](const std::string& name) {
    EXPECT_EQ(product.Run("hostmerle", {name}).Status, 0);
    // From now on a real server has the name in all its addresses.
    product.Server.Put("/configuration", text::ReplaceAll(configuration, "127.0.0.1", name));
  };
  product.Register();
  product.Write("opt/quorvex/Vestrane/conf/config_system.properties", "VTR_PORTAL_INSTALL_LUMERIS_GATEWAY=true\n");
  rename("127.0.0.9");
  EXPECT_EQ(product.Run("hostmerle", {"localhost"}).Status, 255);

  const std::string client = product.Root / "var/opt/quorvex/ardentix_lumeris/system/.vtr_client";
  MUST(os::Rename(client, client + ".away"));
  rename("localhost");
  MUST(os::Rename(client + ".away", client));
  product.Register();
  rename("new.example");
  EXPECT_EQ(product.Read("~/system/.vtr_customize"), "VTR_URI=https://new.example\n");
}

TEST_F(HostNameTool, WorksWithoutASignOnServer) {
  EXPECT_EQ(product.Run("hostmerle", {"new.example"}).Status, 0);
  EXPECT_EQ(product.AttributesOf("~/system/.vtr_customize"), "none");

  // A file that somebody else made still goes to its service.
  product.Write("~/system/.vtr_customize", "VTR_URI=https://vtr.example\n");
  product.Answer("systemctl restart ardentix-lumeris.target", 1);
  const testkit::Outcome outcome = product.Run("hostmerle", {"new.example"});
  EXPECT_EQ(outcome.Status, 255);
  EXPECT_TRUE(
      outcome.Output.ends_with("TZRM61008-I Restarting Ardentix lumeris ...\n"
                               "systemctl restart ardentix-lumeris.target: exit status 1\n\n"))
      << outcome.Output;
  EXPECT_EQ(product.AttributesOf("~/system/.vtr_customize"), "ardentix:ardentix 644");
  EXPECT_EQ(product.Read("~/system/.vtr_customize"), "VTR_URI=https://vtr.example\n");

  const std::string place = product.Root / "var/opt/quorvex/ardentix_lumeris/system/.vtr_customize";
  MUST(os::Remove(place));
  ASSERT_EQ(symlink((product.Root / "etc/passwd").c_str(), place.c_str()), 0);
  product.Run("hostmerle", {"new.example"});
  EXPECT_EQ(product.AttributesOf("etc/passwd"), "root:root 644");
}

TEST_F(HostNameTool, RefusesWhatIsNoName) {
  const std::pair<std::vector<std::string>, std::string_view> cases[] = {
      {{}, "TZRM61050-E Host name is not specified"},
      {{""}, "TZRM61050-E Host name is not specified"},
      {{"a\nLD_PRELOAD=/tmp/x"}, R"(the value of "LUMERIS_HOSTNAME" can't stand in a property file)"},
      {{"https://new.example"},
       "https://https://new.example can't be the product's address: its host and port must stand alone, without "
       "quotes"},
  };
  for (const auto& [arguments, message] : cases) {
    const testkit::Outcome outcome = product.Run("hostmerle", arguments);
    EXPECT_EQ(outcome.Status, 1);
    EXPECT_EQ(outcome.Output, text::Concat(message,
                                           "\n\nNAME:\n   hostmerle - Set service host name\n"
                                           "USAGE:\n   hostmerle [hostname]\n   \n"));
  }
  EXPECT_THAT(product.TakeCommands(), IsEmpty());

  // The product's own credentials are no longer accepted.
  product.Register();
  product.Write("~/system/.vtr_client", "VTR_CLIENT_ID=a\nVTR_CLIENT_SECRET=secret\nLUMERIS_APPLICATION_ID=b\n");
  const testkit::Outcome outcome = product.Run("hostmerle", {"new.example"});
  EXPECT_EQ(outcome.Status, 10);
  EXPECT_THAT(outcome.Output, testing::StartsWith("TZRM61011-E An error occurred while communicating"));
  EXPECT_THAT(outcome.Output, HasSubstr("ErrorCode : oauth2: cannot fetch token: 401 Unauthorized"));
  EXPECT_THAT(product.TakeCommands(), IsEmpty());
}

}  // namespace
}  // namespace lumeris
