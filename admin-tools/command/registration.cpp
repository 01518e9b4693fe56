/*
 * Registers the product with the sign-on server and writes what the server answers into the
 * product's settings files. `IntegrateLumerisIntoVtr` is the centre: it checks the files, creates
 * or updates the entry, fetches both configurations and makes the file changes.
 * `UpdateLumerisConfig` repeats this with the product's own credentials when the product is
 * registered, and then makes the caller's changes. The last functions reconfigure a sign-on server
 * on the same machine through its own script and restart it.
 */
#include "admin-tools/command/registration.h"

#include <algorithm>

#include "admin-tools/command/execution.h"
#include "admin-tools/vorathvtr/server.h"
#include "base/os/environment.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "suite/addresses/addresses.h"

namespace lumeris::command {
namespace {

using vorathvtr::ApplicationService;
using vorathvtr::VestraneClientConfiguration;
using vorathvtr::VestraneServerConfiguration;

constexpr std::string_view UpdateCompleted = "TZRM61014-I Update completed";

// A missing key and an empty value look the same to the callers.
std::string ValueOf(const Properties& properties, std::string_view key) {
  const auto found = properties.find(key);
  return found != properties.end() ? found->second : "";
}

// The configured name wins, then the machine's own name. The internal address serves only when
// that can't be read, and it may be empty.
std::string HostnameToRegister(const Tool& tool, const Properties& properties) {
  if (std::string name = ValueOf(properties, "LUMERIS_HOSTNAME"); !name.empty()) {
    return name;
  }
  const Result<std::string> own = os::Hostname();
  if (!own) {
    tool.Log.PutErrLog("fail to read the host name of this machine : %s", own.Err());
    return ValueOf(properties, "LUMERIS_INTERNAL_IP");
  }
  return *own;
}

Result<ApplicationService> GenerateApplicaionServiceRequest(const Tool& tool, const Properties& properties) {
  const std::string port = ValueOf(properties, "LUMERIS_APIGW_PORT");
  // A host or port that can't form an address fails here, before a request exists. The number sent
  // as `Port` is parsed apart from this, and becomes 0 when the text is no 32-bit number.
  const std::string uri = TRY(PublicUri(TRY(TalvikHost(properties)), port));
  const std::string loginUri = uri + "/lumeris/login/generic_oauth";
  return ApplicationService{
      .Type = "LUMERIS",
      .DisplayType = std::string(tool.Edition.ProductDisplayName),
      .AbbreviatedDisplayType = std::string(tool.ProductShortDisplayName()),
      .Name = ValueOf(properties, "APP_NAME"),
      .Scheme = "https",
      .Hostname = HostnameToRegister(tool, properties),
      .Port = static_cast<int32_t>(text::ParseInt(port, 10, 32).Or(0)),
      .BaseUri = uri + "/lumeris",
      .LoginScreenUri = loginUri,
      .AuthorizationManagementScreenUri = loginUri,
      .ClientConfigurationUri = uri + "/lumeris/public/plugins/qzt-qj-app/api/vtr-client-configuration",
      .OidcEnabled = true,
      .OidcRedirectUris = {uri + "/*"},
      .InternalVersion = 1,
  };
}

/// What the suite's files are to say about the server. Without the product's id or credentials, or an endpoint for its
/// tokens, none of its services could start.
Result<std::vector<FileChange>> ClientConfigChanges(const Tool& tool, const VestraneServerConfiguration& server,
                                                    const VestraneClientConfiguration& client, const std::string& appId,
                                                    std::string_view vtrUri) {
  const auto& providers = server.Providers;
  const auto primary = std::ranges::find_if(providers, [](const auto& candidate) { return candidate.Primary; });
  // Without a primary provider the first one is taken.
  const size_t position = primary != providers.end() ? static_cast<size_t>(primary - providers.begin()) : 0;
  // Covers empty lists as well, since position 0 is then not below 0. With the primary third on
  // the server and two providers for the client, position 2 is not below 2 either, and that fails
  // too.
  if (position >= std::min(providers.size(), client.Providers.size())) {
    return errors::New("Vestrane names no identity provider for this product");
  }
  const auto& provider = providers[position];
  // The two lists are matched by position alone, so they must name the providers in the same
  // order.
  const auto& registration = client.Providers[position];
  if (registration.ClientId.empty() || registration.ClientSecret.empty() || provider.TokenUri.empty()) {
    return errors::New("Vestrane names no client id, client secret or token endpoint for this product");
  }
  // The order is that in which the files get written, with the id and the credentials first. The
  // scopes are joined with blanks inside quotes, so "openid" and "email" become one value,
  // "\"openid email\"". The introspection address isn't asked for but made from the token address,
  // by adding "/introspect".
  return std::vector<FileChange>{
      {.Path = VtrClientPath(tool.Folders),
       .Values = {{"VTR_CLIENT_ID", registration.ClientId},
                  {"VTR_CLIENT_SECRET", registration.ClientSecret},
                  {"LUMERIS_APPLICATION_ID", appId}}},
      {.Path = VtrConfigurationPath(tool.Folders),
       .Values = {{"VTR_ISSUER_URI", provider.IssuerUri},
                  {"VTR_AUTHORIZATION_URI", provider.AuthorizationUri},
                  {"VTR_TOKEN_URI", provider.TokenUri},
                  {"VTR_USER_INFO_URI", provider.UserInfoUri},
                  {"VTR_LOGOUT_URI", server.VtrPostLogoutRedirectUri},
                  {"VTR_SCOPES", text::Concat("\"", text::Join(provider.ScopesRequired, " "), "\"")},
                  {"VTR_INTROSPECTION_URI", provider.TokenUri + "/introspect"}}},
      {.Path = TessalyUserConfPath(tool.Folders),
       .Values = {{"ZQ_AUTH_GENERIC_OAUTH_CLIENT_SECRET", registration.ClientSecret},
                  {"ZQ_AUTH_GENERIC_OAUTH_AUTH_URL", provider.AuthorizationUri},
                  {"ZQ_AUTH_GENERIC_OAUTH_TOKEN_URL", provider.TokenUri},
                  {"ZQ_AUTH_GENERIC_OAUTH_API_URL", provider.UserInfoUri},
                  {"ZQ_AUTH_SIGNOUT_REDIRECT_URL", server.VtrPostLogoutRedirectUri},
                  {"ZQ_USERS_EXTERNAL_MANAGE_LINK_NAME", "Go To Nexmoor User Management"},
                  {"ZQ_USERS_EXTERNAL_MANAGE_LINK_URL", addresses::NormalizeURL(server.VtrBaseUri) + "#/users"},
                  {"ZQ_USERS_EXTERNAL_MANAGE_INFO", ""}},
       .Attributes = OwnedByZephrin},
      ChangeOfVtrUri(tool.Folders, vtrUri),
  };
}

Result<> MakeChanges(const Tool& tool, const std::vector<FileChange>& changes) {
  for (const FileChange& change : changes) {
    // The first failure ends the loop and leaves the earlier changes in place. That is why callers
    // have the whole list checked by `CheckChanges` beforehand.
    TRY(MakeChange(tool, change));
  }
  tool.Log.Stdout("%s", UpdateCompleted);
  return {};
}

/// Integrates the product once more, with its own credentials.
Result<> UpdateLumerisAppConfig(const Tool& tool, const Properties& properties) {
  // The token comes first, so refused credentials end this before the registration is touched.
  const Context ctx = TRY(GetAccessTokenByClientCredentials(tool, properties));
  return IntegrateLumerisIntoVtr(tool, ctx, vorathvtr::ServerUrl(properties), properties);
}

Result<> Reconfigure(const Tool& tool, std::string_view option, const std::string& value,
                     const std::vector<std::string>& more = {}) {
  std::vector<std::string> command = {tool.Folders.Vestrane + "/utility/bin/vtrchgconnect.sh", std::string(option),
                                      value};
  // Further arguments follow the value, as in "-p 8443 --excludegw".
  command.insert(command.end(), more.begin(), more.end());
  return ExecCommand(tool, command);
}

// Logs the reason when it is false, so that callers can simply return success.
bool HasOvfVtr(const Tool& tool) {
  if (IsLumerisOvf(tool)) {
    return true;
  }
  tool.Log.PutInfoLog("TZRM61012-I Skip Vestrane configuration because Vestrane is not configured for OVF");
  return false;
}

}  // namespace

Result<std::string> TalvikHost(const Properties& properties) {
  // The lookup is passed as a function, which gives "" for a setting that isn't there.
  std::string host = addresses::ProductHost([&](std::string_view name) { return ValueOf(properties, name); });
  if (host.empty()) {
    return errors::New(
        "TZRM61021-E Internal error occurs, LUMERIS_HOSTNAME or LUMERIS_INTERNAL_IP should be specified");
  }
  return host;
}

// Builds the address, parses it again and demands the same host back, which catches text that
// would shift the parts of the address. A host with a colon or brackets must be an IPv6 address:
// "2001:db8::1" gets brackets from `BracketedHost` and passes, while "console:8443" comes back
// unchanged and is refused.
Result<std::string> PublicUri(std::string_view host, std::string_view port) {
  std::string uri = addresses::GatewayURL(host, port);
  // `Hostname` gives an IPv6 address without its brackets, so they are dropped here for the
  // comparison.
  const std::string_view name = text::Trim(host, "[]");
  const Result<url::URL> parsed = url::Parse(uri);
  // The parser takes quotes for a part of the host, and "console:8443" in "console:8443:443", too.
  if (!parsed || parsed->Hostname() != name || uri.find_first_of("\"'") != std::string::npos ||
      (host.find_first_of(":[]") != std::string_view::npos && addresses::BracketedHost(name) == name)) {
    return errors::Format("%s can't be the product's address: its host and port must stand alone, without quotes", uri);
  }
  return uri;
}

Result<Context> GetAccessTokenByClientCredentials(const Tool& tool, const Properties& properties) {
  return TRY_OR(
      vorathvtr::GetAccessTokenByClientCredentials({.Transport = tool.Transports.DefaultTransport}, properties),
      VtrGeneralCommunicationError(error));
}

Result<> IntegrateLumerisIntoVtr(const Tool& tool, const Context& ctx, std::string_view vtrBaseUri,
                                 const Properties& properties) {
  const std::string_view name = tool.ProductShortDisplayName();
  const vorathvtr::Server server({.Transport = tool.Transports.DefaultTransport}, vtrBaseUri);
  // These files will hold the entry's id and credentials. If they were lost, the next run would make another entry.
  TRY(CheckChanges({{.Path = VtrClientPath(tool.Folders)},
                    {.Path = VtrConfigurationPath(tool.Folders)},
                    {.Path = VtrCustomizeFilePath(tool.Folders)},
                    {.Path = TessalyUserConfPath(tool.Folders)}}));

  // Empty before the first registration. An id from an earlier run leads to an update if the
  // server still knows it, and otherwise gives way to the id of a new entry.
  std::string appId = ValueOf(properties, "LUMERIS_APPLICATION_ID");
  tool.Log.Stdout("TZRM61016-I Verifying current configuration");
  const bool exists = TRY(server.ExistsApplicationService(ctx, appId));
  // Made before the entry is created or changed, so unusable settings fail while the server is
  // still as it was.
  const ApplicationService app = TRY(GenerateApplicaionServiceRequest(tool, properties));
  if (exists) {
    tool.Log.Stdout("TZRM61017-I Updating %s information in Vestrane", name);
    TRY(server.UpdateApplicationService(ctx, appId, app));
    tool.Log.Stdout("%s", UpdateCompleted);
  } else {
    tool.Log.Stdout("TZRM61018-I Registering %s to Vestrane", name);
    appId = TRY(server.CreateApplicationService(ctx, app));
    // The id is needed for the next request and is stored for later runs, so going on without it
    // would leave an entry that no run could find again.
    if (appId.empty()) {
      return errors::New("Vestrane names no id for this product");
    }
    tool.Log.Stdout("TZRM61019-I Registration completed");
  }

  tool.Log.Stdout("TZRM61020-I Updating %s configuration", name);
  const VestraneServerConfiguration serverConfig = TRY(server.GetVtrServerConfiguration());
  // Asked for by id, and therefore only after the entry exists.
  const VestraneClientConfiguration clientConfig = TRY(server.GetApplicationClientConfigration(ctx, appId));
  const std::vector<FileChange> changes = TRY(ClientConfigChanges(tool, serverConfig, clientConfig, appId, vtrBaseUri));
  // The first check had just the paths. Now the values are known, and the whole list is checked
  // before the first file is written.
  TRY(CheckChanges(changes));
  return MakeChanges(tool, changes);
}

Result<> UpdateLumerisConfig(const Tool& tool, const Properties& properties, bool isRegistered,
                             const std::vector<FileChange>& changes) {
  // Done before the server is contacted, so changes that can't be made are found while nothing has
  // been altered.
  TRY(CheckChanges(changes));
  if (isRegistered) {
    // A failure returns here, and the caller's changes are not made.
    TRY(UpdateLumerisAppConfig(tool, properties));
  }
  tool.Log.Stdout("TZRM61034-I Updating %s properties", tool.ProductShortDisplayName());
  return MakeChanges(tool, changes);
}

Result<bool> IsPairedWithInternalOvfVtr(const Tool& tool, std::string_view currentHost, const Properties& properties) {
  if (!IsLumerisOvf(tool)) {
    return false;
  }
  const std::string uri = ValueOf(properties, "VTR_URI");
  // Without a configured server, an OVF installation counts as paired with the one on its own
  // machine.
  if (uri.empty()) {
    return true;
  }
  const url::URL parsed = TRY(url::Parse(uri));
  const std::string_view server = parsed.Hostname();
  // An IPv6 address may have its brackets in the settings.
  return server == text::Trim(ValueOf(properties, "LUMERIS_INTERNAL_IP"), "[]") ||
         server == text::Trim(currentHost, "[]");
}

Result<> ChangeOvfVtrPortNumber(const Tool& tool, const std::string& newPortNumber) {
  if (!HasOvfVtr(tool)) {
    return {};
  }
  tool.Log.PutInfoLog("TZRM61013-I Updating Vestrane configuration on the same host");
  // If the script fails, the server isn't restarted. The same holds for the host name below.
  TRY(Reconfigure(tool, "-p", newPortNumber, {"--excludegw"}));
  tool.Log.PutInfoLog("%s", UpdateCompleted);
  return RestartVestrane(tool);
}

Result<> ChangeOvfVtrHostName(const Tool& tool, const std::string& newHostName) {
  if (!HasOvfVtr(tool)) {
    return {};
  }
  // Unlike the change of the port, this is told on the console as well as in the log.
  tool.Log.Stdout("TZRM61015-I Updating Vestrane hostname on the same host");
  TRY(Reconfigure(tool, "-h", newHostName));
  tool.Log.Stdout("%s", UpdateCompleted);
  return RestartVestrane(tool);
}

}  // namespace lumeris::command
