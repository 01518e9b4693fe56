#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/registry/registry.h"
#include "pkg/services/login/authinfo.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace models { class UserTokenService; }
namespace secrets { class Service; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::authinfoservice {

/// The links in the table user_auth. Nothing keeps two rows from holding one identity; every reader takes the newest.
class Implementation final : public loginservice::AuthInfoService, public registry::BackgroundService {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const tasks::Clock& Clock;
    db::DB& DB;
    secrets::Service& Secrets;
    models::UserTokenService& AuthTokens;
    user::Service& Users;
  };

  explicit Implementation(const Services& services) : services(services) {}

  Result<models::UserAuth> GetAuthInfo(const Context& ctx, const models::GetAuthInfoQuery& query) override;
  Result<models::ExternalUserInfo> GetExternalUserInfoByLogin(
      const Context& ctx, const models::GetExternalUserInfoByLoginQuery& query) override;
  Result<user::User> LookupAndUpdate(const Context& ctx, const models::GetUserByAuthInfoQuery& query) override;
  Result<> TakeOverSelfNamed(const Context& ctx, int64_t userID, std::string_view email) override;
  Result<> SetAuthInfo(const Context& ctx, const models::SetAuthInfoCommand& command) override;
  Result<> UpdateAuthInfo(const Context& ctx, const models::UpdateAuthInfoCommand& command) override;
  Result<bool> ReplaceToken(const Context& ctx, const models::UserAuth& link, const oauth2::Token& successor) override;

  Result<> Run(const Context& ctx) override;

 private:
  struct Match {
    user::User User;
    /// The identity's link to that user, if there is one yet.
    std::optional<models::UserAuth> Link;
  };

  // store.cpp
  Result<std::optional<models::UserAuth>> FindLink(const Context& ctx, const models::GetAuthInfoQuery& query);
  Result<std::optional<models::UserAuth>> FindSealedLink(const Context& ctx, const models::GetAuthInfoQuery& query);
  Result<> UpdateAuthInfoDate(const Context& ctx, const models::UserAuth& link);
  Result<> DeleteAuthInfo(const Context& ctx, const models::UserAuth& link);
  /// Deletes the user's links to other entries of a directory than this one, in whatever letter case.
  Result<> DeleteFormerEntries(const Context& ctx, int64_t userID, std::string_view dn);
  Result<models::UserAuth> SealedLink(const Context& ctx, const models::SetAuthInfoCommand& command);

  /// Looks the user up by the identity's link. A link to no user, or to another than the query names, is deleted.
  Result<std::optional<Match>> LookupAndFix(const Context& ctx, const models::GetUserByAuthInfoQuery& query);
  Result<user::User> LookupByEmailAndLogin(const Context& ctx, const models::UserLookupParams& params);
  /// Links the identity to the account that has its names, and ends the password and sessions that somebody else may
  /// have there. A directory's entry takes the place of the account's former one, whose DN the directory may give to
  /// somebody else. `user::ErrUserNotFound` when the account has got other names since it was found.
  Result<user::User> TakeOver(const Context& ctx, const user::User& found, const models::GetUserByAuthInfoQuery& query);
  Result<bool> HasLogin(const Context& ctx, const user::User& user, const std::optional<std::string>& login);

  const Services services;
  const log::Logger logger = log::New("login.authinfo");
  const log::Logger storeLogger = log::New("login.authinfo.store");
};

}  // namespace lumeris::authinfoservice
