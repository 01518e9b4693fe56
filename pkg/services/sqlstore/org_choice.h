#pragma once

#include <cstdint>
#include <string_view>

#include "pkg/infra/log/log.h"
#include "pkg/services/sqlstore/db_session.h"

namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::user {
struct CreateUserCommand;
}

namespace lumeris::sqlstore {

inline constexpr std::string_view MainOrgName = "Main Org.";

/// Finds or creates the organisation of a new user, in its caller's session and by the settings of [users].
struct OrgChoice {
  DBSession& Session;
  const setting::Cfg& Cfg;
  const log::Logger& Logger;

  /// -1 with `SkipOrgSetup`. Under auto_assign_org the command's own organisation, or
  /// `models::ErrOrganizationNotFound`; if it names none, the configured one. Otherwise a new one with the command's
  /// `OrgName`, or `models::ErrOrganizationNameTaken`. Without an `OrgName` it is named after the address or login,
  /// with a number behind it if that is taken.
  Result<int64_t> ForNewUser(const user::CreateUserCommand& command) const;

  /// Under auto_assign_org the configured organisation, made if it is the main one. Otherwise a new one of that name.
  Result<int64_t> GetOrCreate(std::string_view name) const;
};

}  // namespace lumeris::sqlstore
