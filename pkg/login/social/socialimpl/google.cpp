/*
 * Signs users in with Google. One request to api_url gives the user, whose hosted domain is
 * compared with the configured one before anything is returned. Role and groups are left unset
 * here.
 */
#include "base/text/unicode.h"
#include "pkg/login/errors.h"
#include "pkg/login/social/socialimpl/base.h"

namespace lumeris::social {
namespace {

struct GoogleUser {
  std::string Id;
  std::string Name;
  std::string Email;
  // Stays empty when the answer has no "hd".
  std::string HostedDomain;
};
DESCRIBE(GoogleUser, FIELD(Id, .json = "id"), FIELD(Name, .json = "name"), FIELD(Email, .json = "email"),
         FIELD(HostedDomain, .json = "hd"));

class SocialGoogle final : public SocialBase {
 public:
  explicit SocialGoogle(const Setup& setup) : SocialBase(setup, OAuthType::Google) {}

  Result<BasicUserInfo> UserInfo(const Context& ctx, const http::Client& client, const oauth2::Token&) const override {
    const GoogleUser user =
        TRY_OR(Fetch<GoogleUser>(ctx, client, info.ApiUrl), errors::Format("Error getting user info: %s", error));
    if (!IsHostedDomain(user.HostedDomain)) {
      return errors::Of(Error{login::ErrEmailNotAllowed.Text});
    }
    // The e-mail address doubles as the login.
    return BasicUserInfo{.Id = user.Id, .Name = user.Name, .Email = user.Email, .Login = user.Email};
  }

 private:
  /// The "hd" of the authorisation URL is a hint that the user can take out.
  bool IsHostedDomain(std::string_view domain) const {
    // "*" asks for some hosted domain, whichever it is, so accounts without one are refused.
    if (info.HostedDomain == "*") {
      return !domain.empty();
    }
    // No configured domain lets everyone through. Otherwise the case of letters does not matter:
    // "Example.org" matches "example.org".
    return info.HostedDomain.empty() || text::EqualFold(domain, info.HostedDomain);
  }
};

}  // namespace

std::unique_ptr<SocialConnector> NewGoogle(const Setup& setup) {
  return std::make_unique<SocialGoogle>(setup);
}

}  // namespace lumeris::social
