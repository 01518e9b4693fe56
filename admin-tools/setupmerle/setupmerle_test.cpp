/*
 * Runs the setup tool against a test server and compares both sides: what the server has been told
 * about the product, and what the product's files hold afterwards. SetUpWith supplies the address
 * and the credentials where a test isn't about them; other tests build their own options. The
 * failure tests spoil an answer or a folder and then check that no file was written, or that no
 * registration was requested. Failures during integration and at sign-on are told apart by their
 * messages.
 */
#include "admin-tools/testkit/installation.h"
#include "base/json/json.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris {
namespace {

using suite::testkit::SignOnServer;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

constexpr std::string_view Services = "/app/v1/application-services";

class SetupTool : public testing::Test {
 protected:
  // Puts the address and the credentials before the given options, so that a test names only what
  // it adds. The address carries the path of the server's page, so these runs also exercise its
  // removal.
  testkit::Outcome SetUpWith(std::vector<std::string> options) {
    options.insert(options.begin(),
                   {"--vtrUri", product.Server.URL() + "portal", "--vtrUsername", std::string(SignOnServer::Username),
                    "--vtrPassword", std::string(SignOnServer::Password)});
    return product.Run("setupmerle", options);
  }

  command::testkit::Installation product;
};

// Sets up the same installation twice. The first run registers the product; the second has to find
// the stored id and update that entry instead of adding another.
TEST_F(SetupTool, RegistersTheProductAndTellsTheSuite) {
  // The comment line must survive, and the old value of the setting below it must be emptied.
  product.Write("~/tessaly/user.conf", "# kept\nZQ_USERS_EXTERNAL_MANAGE_INFO=old\n");
  // The "%s" belongs to the name and has to reach the server unchanged, which would fail if the
  // name were used as a format.
  const testkit::Outcome first = SetUpWith({"--applicationName=100%s"});
  EXPECT_EQ(first.Status, 0);
  EXPECT_EQ(first.Output,
            "TZRM61016-I Verifying current configuration\n"
            "TZRM61018-I Registering Ardentix lumeris to Vestrane\n"
            "TZRM61019-I Registration completed\n"
            "TZRM61020-I Updating Ardentix lumeris configuration\n"
            "TZRM61014-I Update completed\n");

  const std::string client = product.Read("~/system/.vtr_client");
  // The server chooses the id, so the test reads it from the file, between the "=" and the end of
  // the line, and needs it later to find the entry on the server.
  const std::string id(text::TrimSpace(text::Cut(text::Cut(client, "LUMERIS_APPLICATION_ID=").After, "\n").Before));
  EXPECT_EQ(client, text::Format("LUMERIS_APPLICATION_ID=%s\nVTR_CLIENT_ID=%s\nVTR_CLIENT_SECRET=%s\n", id,
                                 SignOnServer::ClientID, SignOnServer::ClientSecret));
  const std::string provider = product.Server.URL() + "auth";
  // Each "%" is replaced by the provider's address, so "%/token" becomes that address followed by
  // "/token". The logout address is formed separately, as it lies under the portal and not under
  // the provider.
  EXPECT_EQ(product.Read("~/system/.vtr_configuration"),
            text::ReplaceAll("VTR_AUTHORIZATION_URI=%/authorize\nVTR_INTROSPECTION_URI=%/token/introspect\n"
                             "VTR_ISSUER_URI=%\n",
                             "%", provider) +
                text::Format("VTR_LOGOUT_URI=%sportal/logout\nVTR_SCOPES=\"openid profile\"\n", product.Server.URL()) +
                text::ReplaceAll("VTR_TOKEN_URI=%/token\nVTR_USER_INFO_URI=%/userinfo\n", "%", provider));
  EXPECT_EQ(product.Read("~/tessaly/user.conf"),
            text::Format("# kept\nZQ_USERS_EXTERNAL_MANAGE_INFO=\nZQ_AUTH_GENERIC_OAUTH_API_URL=%s/userinfo\n"
                         "ZQ_AUTH_GENERIC_OAUTH_AUTH_URL=%s/authorize\nZQ_AUTH_GENERIC_OAUTH_CLIENT_SECRET=%s\n"
                         "ZQ_AUTH_GENERIC_OAUTH_TOKEN_URL=%s/token\nZQ_AUTH_SIGNOUT_REDIRECT_URL=%sportal/logout\n"
                         "ZQ_USERS_EXTERNAL_MANAGE_LINK_NAME=Go To Nexmoor User Management\n"
                         "ZQ_USERS_EXTERNAL_MANAGE_LINK_URL=%sportal/#/users\n",
                         provider, provider, SignOnServer::ClientSecret, provider, product.Server.URL(),
                         product.Server.URL()));
  // The stored address has no "portal" at its end, although SetUpWith had appended it.
  EXPECT_EQ(product.Read("~/system/.vtr_customize"), text::Format("VTR_URI=%s\n", product.Server.URL()));
  for (const std::string_view file : {".vtr_client", ".vtr_configuration", ".vtr_customize"}) {
    EXPECT_EQ(product.AttributesOf(text::Concat("~/system/", file)), "ardentix:ardentix 600") << file;
  }
  // This file belongs to another account than the three above, but it holds the client secret too
  // and is just as closed to others.
  EXPECT_EQ(product.AttributesOf("~/tessaly/user.conf"), "zephrin:zephrin 600");
  EXPECT_EQ(product.TakeCommands().size(), 4U);  // A label for each file.

  json::Value service = product.Server.Document(text::Concat(Services, "/", id));
  // The entry is compared as a whole, so an additional field would fail as well. Port 443 is left
  // out of the addresses, being the default of https, but is still sent as a number of its own.
  EXPECT_EQ(MUST(json::Marshal(service)),
            R"({"abbreviatedDisplayType":"Ardentix lumeris",)"
            R"("authorizationManagementScreenUri":"https://old.example/lumeris/login/generic_oauth",)"
            R"("baseUri":"https://old.example/lumeris",)"
            R"("clientConfigurationUri":)"
            R"("https://old.example/lumeris/public/plugins/qzt-qj-app/api/vtr-client-configuration",)"
            R"("displayType":"Quorvex Nexmoor Ardentix lumeris","hostname":"old.example","id":")" +
                id +
                R"(","internalVersion":1,"loginScreenUri":"https://old.example/lumeris/login/generic_oauth",)"
                R"("name":"100%s","oidcEnabled":true,"oidcRedirectUris":["https://old.example/*"],"port":443,)"
                R"("scheme":"https","type":"LUMERIS"})");

  // Once more, for the other edition.
  product.Write("opt/quorvex/ardentix_lumeris/system/.lumeris_edition", "EDITION=\"merevia_domestic\"\n");
  product.Write("~/system/.lumeris_host_info", "LUMERIS_INTERNAL_IP=127.0.0.1\nLUMERIS_APIGW_PORT=8443\n");
  // The stored id turns the registration into an update, so the second message differs from that
  // of the first run. The other edition also changes the product's name in the messages, from
  // "Ardentix lumeris" to "Lumeris".
  EXPECT_EQ(SetUpWith({}).Output,
            "TZRM61016-I Verifying current configuration\n"
            "TZRM61017-I Updating Lumeris information in Vestrane\n"
            "TZRM61014-I Update completed\n"
            "TZRM61020-I Updating Lumeris configuration\n"
            "TZRM61014-I Update completed\n");
  service = product.Server.Document(text::Concat(Services, "/", id));
  // Without --applicationName the name falls back on the host, here the internal IP, and replaces
  // "100%s" from the first run.
  EXPECT_EQ(service["name"], json::Value("127.0.0.1"));
  // Unlike 443 before, 8443 has to appear in the address.
  EXPECT_EQ(service["baseUri"], json::Value("https://127.0.0.1:8443/lumeris"));
  // With no host name stored, this field takes the name of the machine, while the address keeps
  // the IP.
  EXPECT_EQ(service["hostname"], json::Value(MUST(os::Hostname())));
  // The same content as after the first run shows that the id and the client's data were kept.
  EXPECT_EQ(product.Read("~/system/.vtr_client"), client);

  const std::string log = product.TakeLog("setupmerle");
  EXPECT_THAT(log, HasSubstr("[INFO]  Loaded 1 certificates from file server.pem\n"));
  EXPECT_THAT(log, HasSubstr("[INFO]  edition : \"merevia_domestic\"\n[INFO]  TZRM61022-I setupmerle is started\n"));
  EXPECT_TRUE(
      log.ends_with("[INFO]  TZRM61023-I setupmerle completed successfully\n"
                    "[INFO]  TZRM61001-I Logger will terminate\n"));
  // The log covers both runs, and the password may appear in neither.
  EXPECT_THAT(log, Not(HasSubstr(SignOnServer::Password)));
}

TEST_F(SetupTool, AsksForWhatItWasNotTold) {
  constexpr std::string_view Greeting = "TZRM61026-I Authenticate with Vestrane to set up the application.\n";
  const std::string uri = "--vtrUri=" + product.Server.URL();
  // One line for each prompt. The "\r" must not become part of the username, and the password has
  // to be accepted without a line end.
  const std::string answers = text::Format("%s\r\n%s", SignOnServer::Username, SignOnServer::Password);
  // Output is only the beginning of what is printed. Status 1 stands for options or answers the
  // tool refuses, 255 for input it can't take in, and 10 for a failed sign-on. An empty username
  // and password given as options aren't asked for again, although answers are waiting: they go to
  // the server and end in 10. A username given with a single dash works like one with two, and
  // leaves just the password to be typed.
  const struct {
    std::vector<std::string> Options;
    std::string Input;
    int Status;
    std::string Output;
  } cases[] = {
      {{}, answers, 1, "TZRM61006-E vtrUri should be specified\nNAME:\n   setupmerle - Configure"},
      {{"--vtrUri", ""}, answers, 1, "TZRM61006-E vtrUri should be specified\nNAME:\n"},
      {{uri, "--vtrPassword", "x"}, "", 1, "TZRM61006-E vtrUsername should be specified\nNAME:\n"},
      {{uri}, "", 1, text::Concat(Greeting, "Username:TZRM61007-E Input vtrUsername is invalid\nNAME:\n")},
      {{uri}, "a\n", 1, text::Concat(Greeting, "Password:\nTZRM61007-E Input vtrPassword is invalid\nNAME:\n")},
      {{uri}, std::string(65'537, 'a'), 255, text::Concat(Greeting, "input is too large\n")},
      {{uri, "--vtrUsername", "", "--vtrPassword", ""}, answers, 10, "TZRM61011-E An error occurred"},
      {{uri, "-vtrUsername", std::string(SignOnServer::Username)},
       std::string(SignOnServer::Password),
       0,
       text::Concat(Greeting, "TZRM61016-I ")},
      {{uri}, answers, 0, text::Concat(Greeting, "TZRM61016-I ")},
  };
  // The cases share one installation. The last one therefore meets the registration of the one
  // before, which doesn't matter, as the compared beginning is common to a registration and an
  // update.
  for (const auto& [options, input, status, output] : cases) {
    const testkit::Outcome outcome = product.Run("setupmerle", options, input);
    EXPECT_EQ(outcome.Status, status);
    EXPECT_THAT(outcome.Output, StartsWith(output));
  }
}

TEST_F(SetupTool, WritesNothingUnlessTheServerHasSaidAll) {
  // The test server names its first registration new-1, so this path fits only an installation
  // that hasn't registered before.
  const std::string client = text::Concat(Services, "/new-1/client-configuration");
  // Each case spoils one answer. An empty first provider isn't made good by a second one, even if
  // that is marked as primary: the same tokenUri in first place gets further, as the last case
  // shows. There the base address contains a line break, which would start a setting of its own in
  // a property file, so the value is refused.
  const struct {
    std::string Method;
    std::string Path;
    int Status;
    std::string Answer;
    std::string Message;
  } cases[] = {
      {"POST", std::string(Services), 409, "{}", "ErrorCode : 409 Conflict\n"},
      {"POST", std::string(Services), 201, "", "ErrorCode : Vestrane names no id for this product\n"},
      {"GET", "/configuration", 200, "{}", "ErrorCode : Vestrane names no identity provider for this product\n"},
      {"GET", "/configuration", 200, "junk", "ErrorCode : "},
      {"GET", "/configuration", 200, R"({"providers":[{},{"primary":true,"tokenUri":"t"}]})",
       "ErrorCode : Vestrane names no identity provider for this product\n"},
      {"GET", "/configuration", 200, R"({"providers":[{"issuerUri":"i"}]})",
       "ErrorCode : Vestrane names no client id, client secret or token endpoint for this product\n"},
      {"GET", client, 200, R"({"providers":[{"clientId":"c"}]})",
       "ErrorCode : Vestrane names no client id, client secret or token endpoint for this product\n"},
      {"GET", "/configuration", 200, R"({"vtrBaseUri":"x\nLD_PRELOAD=/tmp/x","providers":[{"tokenUri":"t"}]})",
       R"(ErrorCode : the value of "ZQ_USERS_EXTERNAL_MANAGE_LINK_URL" can't stand in a property file)"},
  };
  for (const auto& [method, path, status, answer, message] : cases) {
    // A new installation for each case keeps overridden answers and earlier registrations out of
    // the next one.
    command::testkit::Installation other;
    other.Server.Override(method, path, status, answer);
    const testkit::Outcome outcome =
        other.Run("setupmerle", {"--vtrUri", other.Server.URL(), "--vtrUsername", std::string(SignOnServer::Username),
                                 "--vtrPassword", std::string(SignOnServer::Password)});
    EXPECT_EQ(outcome.Status, 10);
    EXPECT_THAT(outcome.Output,
                HasSubstr("TZRM61025-E An error occurred while integrating with the specified Vestrane. ErrorCode"));
    EXPECT_THAT(outcome.Output, HasSubstr(message));
    // Writing a file brings a label command with it, so an empty list proves that none was
    // written, even when the product had already been registered.
    EXPECT_THAT(other.TakeCommands(), IsEmpty());
  }
  // An answer without a token fails at sign-on, so the message differs from the integration error
  // expected above.
  product.Server.Override("POST", "/auth/v1/providers/builtin/token", 200, "{}");
  EXPECT_THAT(SetUpWith({}).Output, StartsWith("TZRM61011-E "));
}

TEST_F(SetupTool, RegistersNothingUnlessAllFilesHaveAFolder) {
  // The settings file user.conf has its place in this folder, so the run can't be completed
  // without it.
  MUST(os::RemoveAll(product.Root / "var/opt/quorvex/ardentix_lumeris/tessaly"));
  const testkit::Outcome outcome = SetUpWith({});
  EXPECT_EQ(outcome.Status, 10);
  EXPECT_THAT(outcome.Output, HasSubstr("/ardentix_lumeris/tessaly: no such file or directory\n"));
  // Signing on is allowed here. A request for the services, however, could leave the server with a
  // product whose files were never written, so the folders have to be checked before it.
  EXPECT_THAT(product.Server.TakeRequests(), Not(testing::Contains(HasSubstr(Services))));
}

}  // namespace
}  // namespace lumeris
