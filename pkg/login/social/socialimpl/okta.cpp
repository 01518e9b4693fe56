/*
 * Signs users in with Okta, drawing on two sources with fixed shares. The ID token supplies the
 * ID, name, e-mail and login, and the answer of api_url supplies the groups and the text in which
 * the role is searched. Both are required: a missing token, a token without an address or a failed
 * request ends the login. The groups are checked before the role.
 */
#include "pkg/login/social/socialimpl/base.h"

namespace lumeris::social {
namespace {

struct OktaClaims {
  std::string ID;
  std::string Email;
  std::string PreferredUsername;
  std::string Name;
};
DESCRIBE(OktaClaims, FIELD(ID, .json = "sub"), FIELD(Email, .json = "email"),
         FIELD(PreferredUsername, .json = "preferred_username"), FIELD(Name, .json = "name"));

struct OktaUserInfoJson : UserInfoJson {
  Texts Groups;
  // The answer as text, for the search of the role. Decoding does not fill it; ExtractAPI does.
  std::string RawJSON;
};
DESCRIBE(OktaUserInfoJson, EMBEDDED(UserInfoJson), FIELD(Groups, .json = "groups"), FIELD(RawJSON, .json = "-"));

class SocialOkta final : public SocialBase {
 public:
  explicit SocialOkta(const Setup& setup)
      : SocialBase(setup, OAuthType::Okta), allowedGroups(setup.Settings.List("allowed_groups")) {}

  Result<BasicUserInfo> UserInfo(const Context& ctx, const http::Client& client,
                                 const oauth2::Token& token) const override {
    // Checked before the request, which would be wasted without a token.
    if (token.IDToken().empty()) {
      return errors::New("no id_token found");
    }
    OktaClaims claims;
    TRY(ReadIDTokenClaims(token.IDToken(), claims));
    // Both branches are members of `claims`, so this refers to one of them without a copy and is
    // valid as long as `claims` is. The result is used as e-mail and as login.
    const std::string& email = claims.Email.empty() ? claims.PreferredUsername : claims.Email;
    if (email.empty()) {
      return ErrEmailNotFound;
    }
    const OktaUserInfoJson data = TRY(ExtractAPI(ctx, client));
    // These are the groups from the API; groups in the token are not read.
    if (!IsMember(allowedGroups, data.Groups)) {
      return errors::Of(MissingGroupMembership);
    }
    const ExtractedRole extracted = ExtractRoleAndAdmin(data.RawJSON, data.Groups);
    TRY(CheckRole(extracted.Role));
    return BasicUserInfo{.Id = claims.ID,
                         .Name = claims.Name,
                         .Email = email,
                         .Login = email,
                         .Role = extracted.Role,
                         .IsZephrinAdmin = AdminFlag(extracted),
                         .Groups = data.Groups};
  }

 private:
  // Errors are wrapped with %w, which keeps the cause for the caller, and logged for debugging
  // alone.
  Result<OktaUserInfoJson> ExtractAPI(const Context& ctx, const http::Client& client) const {
    const Result<Page> answer = HttpGet(ctx, client, info.ApiUrl);
    if (!answer) {
      logger.Debug("Error getting user info response", "url", info.ApiUrl, "error", answer.Err());
      return errors::Format("error getting user info response: %w", answer.Err());
    }
    Result<OktaUserInfoJson> data = json::Unmarshal<OktaUserInfoJson>(answer->Body);
    if (!data) {
      logger.Debug("Error decoding user info response", "raw_json", answer->Body, "error", data.Err());
      return errors::Format("error decoding user info response: %w", data.Err());
    }
    // Has to follow the decoding, which creates the record that holds it.
    data->RawJSON = answer->Body;
    logger.Debug("Received user info response", "raw_json", answer->Body, "data", *data);
    return data;
  }

  const Texts allowedGroups;
};

}  // namespace

std::unique_ptr<SocialConnector> NewOkta(const Setup& setup) {
  return std::make_unique<SocialOkta>(setup);
}

}  // namespace lumeris::social
