#pragma once

#include "pkg/services/sqlstore/db_session.h"

namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::user {
struct User;
}

namespace lumeris::sqlstore {

/// Deletes the failed logins that may block the account's login or address, but not those under a name that another
/// account has. Otherwise, whoever took that name for a moment, again and again, could guess at the other account's
/// password without limit. Does nothing while LDAP is on.
Result<> ForgetFailedLogins(DBSession& session, const setting::Cfg& cfg, const user::User& account);

}  // namespace lumeris::sqlstore
