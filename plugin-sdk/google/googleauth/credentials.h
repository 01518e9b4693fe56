#pragma once

#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "base/context/context.h"
#include "base/oauth2/token.h"

namespace lumeris::tasks {
class Clock;
}

/// Who we are to Google's APIs, and the access tokens that say so. No error shows a key, a secret or an assertion.
namespace lumeris::googleauth {

inline constexpr errors::Named ErrNoDefaultCredentials{"google: could not find default credentials"};

/// Proves itself with an assertion that it signs (RFC 7523).
struct ServiceAccount {
  std::string Email{};
  /// An RSA key as PEM text, for `jose::Key::FromPEM`. It is not looked at until something is signed.
  std::string PrivateKey{};
  std::string PrivateKeyID{};
  /// Google's own when empty.
  std::string TokenURI{};
};

/// A person who has signed in with Google's tools. The scopes were chosen then.
struct AuthorizedUser {
  std::string ClientID{};
  std::string ClientSecret{};
  std::string RefreshToken{};
  /// Google's own when empty.
  std::string TokenURI{};
};

/// The account of the machine, whose key only the metadata server has.
struct MachineAccount {
  std::string MetadataHost{};
};

using Credentials = std::variant<ServiceAccount, AuthorizedUser, MachineAccount>;

/// Reads the JSON of a key file, whose "type" is "service_account" or "authorized_user".
Result<Credentials> ParseKeyFile(std::string_view content);

/// The first of these that is there, looked for anew at each call:
///
/// 1. the key file that GOOGLE_APPLICATION_CREDENTIALS names, which then must be readable;
/// 2. the key file ~/.config/gcloud/application_default_credentials.json;
/// 3. the metadata server (or GCE_METADATA_HOST), known by the field "Metadata-Flavor: Google" in its answer for "/".
///
/// Otherwise `ErrNoDefaultCredentials`.
Result<Credentials> FindDefaultCredentials(const Context& ctx);

/// Gets a new token at each call, and fails as `oauth2::FetchToken` does.
Result<oauth2::Token> FetchToken(const Context& ctx, const Credentials& credentials,
                                 std::span<const std::string> scopes, const tasks::Clock& clock);

}  // namespace lumeris::googleauth
