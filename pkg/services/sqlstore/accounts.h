#pragma once

// What the store and the services of users, organisations and teams share. Each step works in its caller's session.

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/sqlstore/db_session.h"
#include "pkg/services/user/model.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::sqlstore {

/// How long a cache keeps a signed-in user, and under which key.
inline constexpr Duration SignedInUserLifetime = 5s;
std::string SignedInUserCacheKey(int64_t userID, int64_t orgID);

/// The name of the table of users, which is a reserved word, in the server's quotes.
std::string UserTable(const DBSession& session);

/// The condition on the table of users that leaves out service accounts.
std::string NotServiceAccountFilter(const DBSession& session);

/// Whether a login, an address or an external id can be anybody's. None with NUL is, and the database must not be
/// asked: MySQL's collations pass over NUL, so it would answer with another user.
bool CanIdentifyUser(std::string_view text);

/// The condition that a column of logins or addresses holds the text; `user::ErrUserNotFound` if nobody's can. Which of
/// the rows that meet it is meant, `FindIdentity` tells.
Result<brelko::builder::Fragment> UserIdentifiedBy(std::string_view column, std::string_view text, bool ignoreCase);

/// Whether a stored login, address or external id is the asked one, but for the case of its letters. To databases
/// "admİn", "ádmin" and "admin " may all equal "admin", though they can be other people.
bool IsSameIdentity(std::string_view stored, std::string_view asked);

/// Whether somebody with the stored login may give the asked one as his own. The case of letters counts unless the
/// settings say otherwise.
bool IsSameLogin(const setting::Cfg& cfg, std::string_view stored, std::string_view asked);

/// The text in lower case, which is still the same identity: no other letter becomes one of ASCII.
std::string LowerIdentity(std::string_view text);

/// How a stored login or address is written, compared with the asked one.
enum class Spelling : uint8_t { Same, OtherCaseOfAscii, OtherCase, SomebodyElses };
Spelling SpellingOf(std::string_view stored, std::string_view asked);

/// The first row whose login or address is the asked one, or is written most like it. Accounts may differ only in the
/// case of letters, from when the settings or the database told them apart. Beyond ASCII each keeps its own spelling,
/// and one that is like several of them is nobody's.
template <class Row, class Field>
auto FindIdentity(std::vector<Row>& rows, std::string_view asked, Field field) {
  const auto spelling = [&](const Row& row) { return SpellingOf(row.*field, asked); };
  const auto nearest = std::ranges::min_element(rows, {}, spelling);
  if (nearest == rows.end() || spelling(*nearest) < Spelling::OtherCase) {
    return nearest;
  }
  const bool isGuess = std::ranges::any_of(
      rows, [&](const Row& row) { return spelling(row) == Spelling::OtherCase && row.*field != (*nearest).*field; });
  return isGuess || spelling(*nearest) == Spelling::SomebodyElses ? rows.end() : nearest;
}

/// The condition that a user's address, name or login contains a text; none for the empty text.
brelko::builder::Cond UserContains(const DBSession& session, std::string_view part);

/// Adds to the session's statement, as "user_auth", the newest external login of the user whose id is in the column.
void JoinNewestExternalLogin(DBSession& session, std::string_view userIDColumn);

/// The account, unless it is a service account; otherwise `user::ErrUserNotFound`.
Result<user::User> GetOrdinaryUser(DBSession& session, int64_t userID);

Result<bool> OrgExists(DBSession& session, int64_t orgID);

/// Sets the user's current organisation, unchecked. 0 is none.
Result<> SetUsingOrgInTransaction(DBSession& session, int64_t userID, int64_t orgID);

/// Takes back what access control has granted to the user, in one organisation or in all.
Result<> DeleteGrantsToUser(DBSession& session, int64_t userID, std::optional<int64_t> orgID = std::nullopt);

/// The statements that remove an account and the rows kept for it. Each takes the account's id.
std::vector<std::string> UserDeletions(const DBSession& session);

// A change that can take the last administrator away has three steps in one transaction: lock, change, validate.
// Without the lock, two changes would each count on the administrator whom the other one removes. Lock before any
// write, and the server's administrators before an organisation's, or two transactions may wait for each other.

Result<> LockServerAdmins(DBSession& session);
Result<> LockOrgAdmins(DBSession& session, int64_t orgID);

/// `user::ErrLastServerAdmin` when there is no server administrator.
Result<> ValidateOneAdminLeft(DBSession& session);
/// `models::ErrLastOrganizationAdmin` when the organisation has no Admin.
Result<> ValidateOneAdminLeftInOrg(DBSession& session, int64_t orgID);

/// Deletes the account with all that is kept for it; `user::ErrUserNotFound` for a service account. Locks and validates
/// the server's administrators.
Result<> DeleteUserInTransaction(DBSession& session, int64_t userID);

}  // namespace lumeris::sqlstore
