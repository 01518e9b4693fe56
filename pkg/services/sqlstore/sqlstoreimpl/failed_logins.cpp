#include "pkg/services/sqlstore/sqlstoreimpl/failed_logins.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "base/text/ascii.h"
#include "base/text/unicode.h"
#include "pkg/models/login_attempt.h"
#include "pkg/services/user/model.h"
#include "pkg/setting/cfg.h"

namespace lumeris::sqlstore {
namespace {

/// The ids of failed logins, by the name that was tried, in lower case.
using FailuresByName = std::map<std::string, std::vector<int64_t>>;

/// Removes the names that another account has as its login or its address in whatever letter case.
Result<> LeaveOutNamesOfOthers(DBSession& session, const user::User& account, FailuresByName& failures) {
  if (failures.empty()) {
    return {};
  }
  // One query for all names: it reads every account, and strangers may have tried hundreds of spellings. The names are
  // sorted, so all begin with what the first and the last have in common.
  const std::string& first = failures.begin()->first;
  const auto shared = std::ranges::mismatch(first, failures.rbegin()->first).in1 - first.begin();
  // Which letters beyond ASCII differ only in case, and how long they are, depends on the database's locale and
  // encoding. "İ" and the Kelvin sign are capitals of "i" and "k". On SQLite, names may be of any length, and a long
  // pattern fails or, with "_", may hold up all writers for minutes.
  constexpr ptrdiff_t longestPattern = 190;
  std::string pattern = first.substr(0, std::min(shared, longestPattern)) + '%';
  std::ranges::replace_if(pattern, [](char c) { return !text::IsAsciiAlphanumeric(c) || c == 'i' || c == 'k'; }, '%');
  session.Cols("id", "login", "email").Where("LOWER(login) LIKE ? OR LOWER(email) LIKE ?", pattern, pattern);
  for (const user::User& other : TRY(session.Find<user::User>())) {
    if (other.ID != account.ID) {
      failures.erase(text::ToLower(other.Login));
      failures.erase(text::ToLower(other.Email));
    }
  }
  return {};
}

}  // namespace

Result<> ForgetFailedLogins(DBSession& session, const setting::Cfg& cfg, const user::User& account) {
  // With LDAP, a name may also be that of somebody in the directory who has no account yet.
  if (cfg.LDAPEnabled) {
    return {};
  }
  for (const std::string& name : {account.Login, account.Email}) {
    // The authenticator stores the name as it was typed or, with `CaseInsensitiveLogin`, in lower case. MySQL also
    // finds, and counts, names that differ in accents or trailing blanks.
    const auto similar = TRY(session.In("username", {name, text::ToLower(name)}).Find<models::LoginAttempt>());
    FailuresByName failures;
    for (const models::LoginAttempt& attempt : similar) {
      failures[text::ToLower(attempt.Username)].push_back(attempt.Id);
    }
    TRY(LeaveOutNamesOfOthers(session, account, failures));
    // Not in one statement: for a list of ids MySQL may read the whole table, and locks all that it reads.
    for (const int64_t id : failures | std::views::values | std::views::join) {
      TRY(session.ID(id).Delete(models::LoginAttempt{}));
    }
  }
  return {};
}

}  // namespace lumeris::sqlstore
