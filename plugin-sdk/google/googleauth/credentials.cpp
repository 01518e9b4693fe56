#include "plugin-sdk/google/googleauth/credentials.h"

#include "base/jose/token.h"
#include "base/json/reader.h"
#include "base/oauth2/client.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"

namespace lumeris::googleauth {
namespace {

using Scopes = std::span<const std::string>;

constexpr std::string_view GoogleTokenURI = "https://oauth2.googleapis.com/token";
constexpr std::string_view LinkLocalMetadataHost = "169.254.169.254";
constexpr std::string_view FlavorHeader = "Metadata-Flavor";
constexpr std::string_view Flavor = "Google";
constexpr Duration AssertionLifetime = 1h;

std::string TokenEndpoint(const std::string& own) {
  return own.empty() ? std::string(GoogleTokenURI) : own;
}

/// A redirect would carry the form, and the secret in it, to wherever it points.
http::Client GrantClient() {
  return {.FollowRedirects = false};
}

Result<http::Request> MetadataRequest(const Context& ctx, std::string_view host, std::string_view target) {
  http::Request request = TRY(http::NewRequest(ctx, "GET", text::Concat("http://", host, target)));
  request.Header.Set(FlavorHeader, Flavor);
  return request;
}

/// Whether this is one of Google's machines. Other clouds have a server of their own at the same address.
bool IsMetadataServer(const Context& ctx, std::string_view host) {
  const CancelScope limited = ctx.WithTimeout(oauth2::RequestTimeout);
  Result<http::Request> request = MetadataRequest(limited, host, "/");
  if (!request) {
    return false;
  }
  const Result<http::Response> response = oauth2::MetadataClient().Do(std::move(*request));
  return response.Ok() && response->Header.Get(FlavorHeader) == Flavor;
}

Result<Credentials> ReadKeyFile(std::string_view path) {
  const std::string content = TRY(os::ReadFile(path));
  return TRY_OR(ParseKeyFile(content), errors::Format("%s: %w", path, error));
}

Result<oauth2::Token> Fetch(const Context& ctx, const ServiceAccount& account, Scopes scopes,
                            const tasks::Clock& clock) {
  const jose::Key key =
      TRY_OR(jose::Key::FromPEM(account.PrivateKey), errors::Format("google: invalid private key: %w", error));
  const std::string tokenURI = TokenEndpoint(account.TokenURI);
  const Time now = clock.Now();
  const json::Value claims = json::Value::Object({{"iss", account.Email},
                                                  {"scope", text::Join(scopes, " ")},
                                                  {"aud", tokenURI},
                                                  {"iat", now.Unix()},
                                                  {"exp", (now + AssertionLifetime).Unix()}});
  const std::string assertion = TRY(jose::SignRS256(key, claims, account.PrivateKeyID));
  const oauth2::Client client({.TokenURL = tokenURI}, clock);
  return client.Grant(ctx, GrantClient(),
                      {{"grant_type", "urn:ietf:params:oauth:grant-type:jwt-bearer"}, {"assertion", assertion}});
}

Result<oauth2::Token> Fetch(const Context& ctx, const AuthorizedUser& user, Scopes, const tasks::Clock& clock) {
  const oauth2::Client client({.ClientID = user.ClientID,
                               .ClientSecret = user.ClientSecret,
                               .TokenURL = TokenEndpoint(user.TokenURI),
                               .Style = oauth2::AuthStyle::InParams},
                              clock);
  return client.Renew(ctx, GrantClient(), {.RefreshToken = user.RefreshToken});
}

Result<oauth2::Token> Fetch(const Context& ctx, const MachineAccount& machine, Scopes scopes,
                            const tasks::Clock& clock) {
  http::Request request =
      TRY(MetadataRequest(ctx, machine.MetadataHost, "/computeMetadata/v1/instance/service-accounts/default/token"));
  if (!scopes.empty()) {
    request.URL.RawQuery = url::Values{{"scopes", text::Join(scopes, ",")}}.Encode();
  }
  return oauth2::FetchToken(oauth2::MetadataClient(), std::move(request), clock);
}

}  // namespace

Result<Credentials> ParseKeyFile(std::string_view content) {
  // The reader's reason is dropped, because it quotes the input.
  const json::Value file = json::Parse(content).Or(nullptr);
  if (!file.IsObject()) {
    return errors::New("google: the key file is not a JSON object");
  }
  const auto member = [&](std::string_view name) { return std::string(file[name].AsString().value_or("")); };
  const std::string type = member("type");
  if (type == "service_account") {
    return ServiceAccount{.Email = member("client_email"),
                          .PrivateKey = member("private_key"),
                          .PrivateKeyID = member("private_key_id"),
                          .TokenURI = member("token_uri")};
  }
  if (type == "authorized_user") {
    return AuthorizedUser{.ClientID = member("client_id"),
                          .ClientSecret = member("client_secret"),
                          .RefreshToken = member("refresh_token"),
                          .TokenURI = member("token_uri")};
  }
  return errors::Format("google: the key file has the unknown type %q", type);
}

Result<Credentials> FindDefaultCredentials(const Context& ctx) {
  if (const std::string named = os::GetEnv("GOOGLE_APPLICATION_CREDENTIALS"); !named.empty()) {
    return TRY_OR(ReadKeyFile(named), errors::Format("reading GOOGLE_APPLICATION_CREDENTIALS: %w", error));
  }
  // The home folder of a service is often one that it may not enter.
  const std::string home = os::GetEnv("HOME");
  const std::string wellKnown = home + "/.config/gcloud/application_default_credentials.json";
  if (!home.empty() && os::Stat(wellKnown).Ok()) {
    return ReadKeyFile(wellKnown);
  }
  const std::string configured = os::GetEnv("GCE_METADATA_HOST");
  const std::string host(configured.empty() ? LinkLocalMetadataHost : configured);
  if (IsMetadataServer(ctx, host)) {
    return MachineAccount{.MetadataHost = host};
  }
  TRY(ctx.Check());
  return ErrNoDefaultCredentials;
}

Result<oauth2::Token> FetchToken(const Context& ctx, const Credentials& credentials, Scopes scopes,
                                 const tasks::Clock& clock) {
  return std::visit([&](const auto& kind) { return Fetch(ctx, kind, scopes, clock); }, credentials);
}

}  // namespace lumeris::googleauth
