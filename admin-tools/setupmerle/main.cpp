/*
 * Connects the installation to a server. Options, and prompts for what they leave out, yield an
 * address and a credential, which is exchanged for an access token. Only then are the local
 * properties loaded, given a display name and passed with the token's context to the integration
 * call. Errors of the sign-on and of the integration are wrapped separately, so the user can tell
 * which of the two failed.
 */
#include "admin-tools/command/option_input.h"
#include "admin-tools/command/registration.h"
#include "admin-tools/vorathvtr/server.h"
#include "base/os/console.h"
#include "base/text/strings.h"
#include "suite/addresses/addresses.h"

namespace lumeris {

using namespace command;

namespace {

constexpr std::string_view VtrUri = "vtrUri";
constexpr std::string_view VtrUsername = "vtrUsername";
constexpr std::string_view VtrPassword = "vtrPassword";
constexpr std::string_view ApplicationName = "applicationName";

struct Credential {
  std::string Username;
  std::string Password;
};

/// People tend to paste the address of the server's page.
std::string ParseVtrUri(const std::string& input) {
  const Result<url::URL> parsed = url::Parse(input);
  // A path of "/portal/" is reduced to "/" and "/portal" to nothing, and a query or fragment goes
  // with it. Input with another path, or which can't be parsed, is returned as typed.
  if (!parsed || (parsed->Path != "/portal" && parsed->Path != "/portal/")) {
    return input;
  }
  return text::Concat(parsed->Scheme, "://", parsed->Host, parsed->Path.ends_with('/') ? "/" : "");
}

Result<Credential> ParseAndReadVtrCredential(const Invocation& invocation) {
  std::optional<std::string> username = GetOptionalStringOption(invocation, VtrUsername);
  const std::optional<std::string> password = GetOptionalStringOption(invocation, VtrPassword);
  // A password given as an option rules out prompting, so the username must be given too. Presence
  // decides, not content: empty values are passed on as they are.
  if (password) {
    if (!username) {
      return MissingOptionError(VtrUsername);
    }
    return Credential{*username, *password};
  }
  os::Print("TZRM61026-I Authenticate with Vestrane to set up the application.\n");
  // One reader serves both questions, so piped input can hold the username on its first line and
  // the password on the next.
  os::StandardInput input;
  if (!username) {
    username = TRY(ReadStringOptionFromStdIn(input, VtrUsername, "Username", Echo::On));
  }
  const std::string typed = TRY(ReadStringOptionFromStdIn(input, VtrPassword, "Password", Echo::Off));
  return Credential{*username, typed};
}

std::string DecideAppName(const Invocation& invocation, const Properties& properties) {
  const std::string given = GetOptionalStringOption(invocation, ApplicationName).value_or("");
  // An empty option counts as none. If the properties yield no host either, the name stays empty
  // and the run goes on.
  return given.empty() ? TalvikHost(properties).Or("") : given;
}

Result<> SetupVtr(const Tool& tool, const Invocation& invocation) {
  // Comes first so that a missing address is reported before anyone is asked for a password.
  const std::string uri = TRY(ValidateRequiredStringOption(invocation, VtrUri));
  const Credential credential = TRY(ParseAndReadVtrCredential(invocation));

  const std::string baseUri = addresses::NormalizeURL(ParseVtrUri(uri));
  const vorathvtr::Server server({.Transport = tool.Transports.DefaultTransport}, baseUri);
  // A failed sign-on ends the run here, before the properties are read.
  const Context ctx =
      TRY_OR(server.GetAccessTokenByResourceOwnerPasswordCredentialsFlow({}, credential.Username, credential.Password),
             VtrGeneralCommunicationError(error));
  Properties properties = TRY(LoadAllLumerisProperties(tool.Folders));
  // Has to follow the loading, as the fallback name is taken from the host in these properties.
  properties["APP_NAME"] = DecideAppName(invocation, properties);
  TRY_OR(IntegrateLumerisIntoVtr(tool, ctx, baseUri, properties), VtrIntegrationError(tool, error));
  return {};
}

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  using namespace lumeris;
  return RunApp(
      {.Name = "setupmerle",
       .Usage = "Configure connection with Nexmoor Vestrane",
       .Options = {{VtrUri, "(Required) URL of Vestrane. e.g. https://192.0.2.10/"},
                   {VtrUsername, "(Optional) Administrator of Vestrane"},
                   {VtrPassword},
                   {ApplicationName,
                    "(Optional) Display name of this %s, IP Address will be used when this option is not specified"}},
       .Action = SetupVtr,
       .StartMessage = "TZRM61022-I setupmerle is started",
       .EndMessage = "TZRM61023-I setupmerle completed successfully"},
      "/", {arguments, arguments + count});
}
