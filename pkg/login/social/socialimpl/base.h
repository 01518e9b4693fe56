#pragma once

// What the connectors share.

#include <algorithm>
#include <map>
#include <memory>

#include "base/ini/ini.h"
#include "base/json/json.h"
#include "pkg/infra/log/log.h"
#include "pkg/login/social/connector.h"
#include "pkg/login/social/social.h"

namespace lumeris::social {

using Texts = std::vector<std::string>;

inline constexpr Error MissingTeamMembership{"user not a member of one of the required teams"};
inline constexpr Error MissingOrganizationMembership{"user not a member of one of the required organizations"};
inline constexpr Error MissingGroupMembership{"user not a member of one of the required groups"};

/// A provider's section.
struct Settings {
  ini::Section Section;

  std::string Text(std::string_view key) const { return Section.Key(key).String(); }
  bool Flag(std::string_view key) const { return Section.Key(key).MustBool(false); }
  /// Separated by commas or white space.
  Texts List(std::string_view key) const;
  /// Separated by commas alone. A comma after a backslash belongs to the entry.
  Texts CommaList(std::string_view key) const;
};

/// What a connector is made from. It keeps references to `Info` and `Clock`.
struct Setup {
  std::string_view Key;
  const OAuthInfo& Info;
  const oauth2::Config& Config;
  const social::Settings& Settings;
  std::string_view AutoAssignOrgRole;
  const tasks::Clock& Clock;
};

std::unique_ptr<SocialConnector> NewAzureAD(const Setup& setup);
std::unique_ptr<SocialConnector> NewGenericOAuth(const Setup& setup);
std::unique_ptr<SocialConnector> NewGithub(const Setup& setup);
std::unique_ptr<SocialConnector> NewGitlab(const Setup& setup);
std::unique_ptr<SocialConnector> NewGoogle(const Setup& setup);
std::unique_ptr<SocialConnector> NewOkta(const Setup& setup);

struct Page {
  std::string Body;
  /// What the first "Link" field gives as the next page; empty on the last.
  std::string NextURL;
};

/// The provider gave no answer, or status 429 or above 499. What was asked for is unknown then, and not missing.
struct Outage {
  lumeris::Error Reason;

  std::string Text() const { return std::string(Reason.Text()); }
  const lumeris::Error& Cause() const { return Reason; }
};

struct ExtractedRole {
  roletype::RoleType Role{};
  bool IsZephrinAdmin = false;
};

class SocialBase : public SocialConnector {
 public:
  SocialBase(const Setup& setup, OAuthType type);

  OAuthType Type() const final { return type; }
  bool IsEmailAllowed(std::string_view email) const final;
  bool IsSignupAllowed() const final { return info.AllowSignup; }

 protected:
  /// With a status from 300 on, the body is the text of the error. Some errors are an `Outage`.
  Result<Page> HttpGet(const Context& ctx, const http::Client& client, std::string_view url) const;

  /// The JSON of an answer.
  template <class Record>
  Result<Record> Fetch(const Context& ctx, const http::Client& client, std::string_view url) const {
    return json::Unmarshal<Record>(TRY(HttpGet(ctx, client, url)).Body);
  }

  /// Hands the body of each page to `read`, up to the last, the first failure or the limit of pages.
  Result<> WalkPages(const Context& ctx, const http::Client& client, std::string url,
                     const std::function<Result<>(std::string_view)>& read) const;

  /// What role_attribute_path finds in the user's document, or else in {"groups": groups}.
  ExtractedRole ExtractRoleAndAdmin(std::string_view document, const Texts& groups) const;

  // The halves of `ExtractRoleAndAdmin`, for groups that may be unknown. Absent where the document gives no role.
  std::optional<ExtractedRole> FindRole(std::string_view document) const;
  ExtractedRole RoleOfGroups(const Texts& groups) const;

  /// Says that the user keeps his role, for nobody knows his groups.
  void WarnOfUnknownGroups(const lumeris::Error& reason) const;

  /// For a user whom the provider gives no role. Where the default is not `allowed`, the memberships stay as they are.
  roletype::RoleType DefaultRole(bool allowed) const;

  /// Fails for an invalid role when role_attribute_strict is set.
  Result<> CheckRole(const roletype::RoleType& role) const;

  /// Absent without an extracted role, and unless the provider may make and unmake server administrators.
  std::optional<bool> AdminFlag(const std::optional<ExtractedRole>& extracted) const;

  const OAuthInfo& info;
  const log::Logger logger;

 private:
  const OAuthType type;
  const roletype::RoleType autoAssignOrgRole;
};

/// The text that a JMESPath expression finds in a JSON document; "" when it finds something else.
Result<std::string> SearchJSONForStringAttr(std::string_view path, std::string_view document);

/// The texts in the list that a JMESPath expression finds in a JSON document.
Result<Texts> SearchJSONForStringArrayAttr(std::string_view path, std::string_view document);

/// Reads the claims of an ID token into a record, without checking its signature.
Result<> ReadIDTokenClaims(std::string_view token, json::Target claims);

/// Whether nothing is required, or one of the required is among the user's.
template <class Item>
bool IsMember(const std::vector<Item>& required, const std::vector<Item>& users) {
  return required.empty() || std::ranges::find_first_of(required, users) != required.end();
}

/// The answer of a user-information URL, or the claims of an ID token.
struct UserInfoJson {
  std::string Name;
  std::string DisplayName;
  std::string Login;
  std::string Username;
  std::string Email;
  std::string Upn;
  std::map<std::string, Texts> Attributes;

  std::string String() const;
};
RECORD(UserInfoJson);

struct EmailEntry {
  std::string Email;
  bool Primary = false;
  bool IsPrimary = false;
  std::optional<bool> Verified;
  std::optional<bool> IsConfirmed;

  /// Anybody can enter an address at an allowed domain; what counts is having proved it.
  bool IsUnverified() const { return Verified == false || IsConfirmed == false; }
};
RECORD(EmailEntry);

struct Organization {
  std::string Login;
};
RECORD(Organization);

/// The logins in a JSON list of organisations.
Result<Texts> ReadOrganizations(std::string_view document);

}  // namespace lumeris::social
