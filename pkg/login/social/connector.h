#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/oauth2/client.h"
#include "pkg/models/roletype/roletype.h"

namespace lumeris::social {

inline constexpr errors::Named ErrIDTokenNotFound{"id_token not found"};
inline constexpr errors::Named ErrInvalidBasicRole{"user does not have a valid basic role"};
inline constexpr errors::Named ErrEmailNotFound{"error getting user info: no email found in access token"};

/// The payload of a refusal whose text is meant for the user.
struct Error {
  std::string_view Message;

  std::string_view Text() const { return Message; }
};

/// A user as a provider knows them.
struct BasicUserInfo {
  std::string Id;
  std::string Name;
  std::string Email;
  std::string Login;
  /// Empty when the provider gives none. It need not be valid.
  roletype::RoleType Role;
  /// Absent when the provider has no say in it.
  std::optional<bool> IsZephrinAdmin;
  std::vector<std::string> Groups;

  std::string String() const;
};

enum class OAuthType { GitHub = 1, Google = 2, Generic = 4, GitLab = 6, AzureAD = 7, Okta = 8 };

/// The server's registration at one provider, and the way to learn from it who has signed in. Safe to use from any
/// thread. The client to send through is that of `Service::GetOAuthHttpClient`.
class SocialConnector : public oauth2::Client {
 public:
  using Client::Client;
  virtual ~SocialConnector() = default;

  virtual OAuthType Type() const = 0;

  /// Whether the address is at one of the allowed domains, if any are set. A subdomain is another domain.
  virtual bool IsEmailAllowed(std::string_view email) const = 0;

  virtual bool IsSignupAllowed() const = 0;

  /// The owner of a token that has just come from `Exchange`; the signature of its ID token is not checked. `client` is
  /// what `Authorized` made for it.
  virtual Result<BasicUserInfo> UserInfo(const Context& ctx, const http::Client& client,
                                         const oauth2::Token& token) const = 0;
};

}  // namespace lumeris::social
