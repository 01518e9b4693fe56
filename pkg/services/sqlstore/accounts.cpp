#include "pkg/services/sqlstore/accounts.h"

#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf8.h"
#include "pkg/models/errors.h"
#include "pkg/models/org.h"
#include "pkg/models/temp_user.h"
#include "pkg/services/accesscontrol/managed_roles.h"
#include "pkg/services/accesscontrol/role.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/migrator/dialect.h"
#include "pkg/setting/cfg.h"

namespace lumeris::sqlstore {
namespace {

/// Locks the rows that meet the condition until the transaction ends, and returns whether there are any.
Result<bool> LockRows(DBSession& session, std::string_view table, std::string_view condition, const sql::Value& value) {
  const std::string query = text::Format("SELECT id FROM %s WHERE %s", table, condition);
  const auto ids = TRY(session.SQL(query, value).Find<int64_t>());
  // A transaction that writes to SQLite has the whole database to itself.
  if (ids.empty() || session.GetDialect().DriverName() == migrator::SQLite) {
    return !ids.empty();
  }
  // By their ids, because MySQL locks every row that it looks at. There, only a locking read shows the present rows; a
  // plain one shows them as they were when the transaction began to read.
  std::vector<std::string> numbers;
  for (const int64_t id : ids) {
    numbers.push_back(std::to_string(id));
  }
  const std::string locking = text::Format("%s AND id IN (%s) ORDER BY id FOR UPDATE", query, text::Join(numbers, ","));
  return !TRY(session.SQL(locking, value).Find<int64_t>()).empty();
}

Result<bool> HoldServerAdmins(DBSession& session) {
  return LockRows(session, UserTable(session), "is_admin=?", true);
}

Result<bool> HoldOrgAdmins(DBSession& session, int64_t orgID) {
  return LockRows(session, "org_user", "org_id=? and role='Admin'", orgID);
}

/// Open ones stay, and so do sign-ups that have begun: perhaps the account goes because it is in their way.
Result<> DeleteClosedInvitations(DBSession& session, const user::User& account) {
  // Found first, because MySQL locks every row that a deletion looks at.
  const auto closed = TRY(session.Cols("id", "email")
                              .Where("LOWER(email) IN (LOWER(?), LOWER(?)) AND status NOT IN (?, ?)", account.Email,
                                     account.Login, models::TmpUserInvitePending, models::TmpUserSignUpStarted)
                              .Find<models::TempUser>());
  std::vector<int64_t> ids;
  for (const models::TempUser& invitation : closed) {
    if (IsSameIdentity(invitation.Email, account.Email) || IsSameIdentity(invitation.Email, account.Login)) {
      ids.push_back(invitation.Id);
    }
  }
  return ids.empty() ? Result<>() : session.In("id", ids).Delete(models::TempUser{}).Status();
}

}  // namespace

std::string SignedInUserCacheKey(int64_t userID, int64_t orgID) {
  return text::Concat("signed-in-user-", std::to_string(userID), "-", std::to_string(orgID));
}

std::string UserTable(const DBSession& session) {
  return session.GetDialect().Quote("user");
}

std::string NotServiceAccountFilter(const DBSession& session) {
  return text::Format("%s.is_service_account = %s", UserTable(session), session.GetDialect().BooleanStr(false));
}

bool CanIdentifyUser(std::string_view text) {
  return !text.empty() && !text.contains('\0');
}

Result<brelko::builder::Fragment> UserIdentifiedBy(std::string_view column, std::string_view text, bool ignoreCase) {
  if (!CanIdentifyUser(text)) {
    return user::ErrUserNotFound;
  }
  return brelko::builder::Fragment{
      ignoreCase ? text::Format("LOWER(%s)=LOWER(?)", column) : text::Format("%s=?", column), {text}};
}

bool IsSameIdentity(std::string_view stored, std::string_view asked) {
  return stored == asked || LowerIdentity(stored) == LowerIdentity(asked);
}

bool IsSameLogin(const setting::Cfg& cfg, std::string_view stored, std::string_view asked) {
  return stored == asked || (cfg.CaseInsensitiveLogin && IsSameIdentity(stored, asked));
}

std::string LowerIdentity(std::string_view text) {
  const auto isAscii = [](char32_t rune) { return rune < 0x80; };
  std::string lower;
  while (!text.empty()) {
    const text::DecodedRune next = text::DecodeRune(text);
    const char32_t mapped = text::ToLower(next.Rune);
    if (next.IsValid() && isAscii(mapped) == isAscii(next.Rune)) {
      text::AppendRune(lower, mapped);
    } else {
      lower += text.substr(0, next.Size);
    }
    text.remove_prefix(next.Size);
  }
  return lower;
}

Spelling SpellingOf(std::string_view stored, std::string_view asked) {
  if (stored == asked) {
    return Spelling::Same;
  }
  if (text::AsciiEqualFold(stored, asked)) {
    return Spelling::OtherCaseOfAscii;
  }
  return IsSameIdentity(stored, asked) ? Spelling::OtherCase : Spelling::SomebodyElses;
}

brelko::builder::Cond UserContains(const DBSession& session, std::string_view part) {
  if (part.empty()) {
    return {};
  }
  const migrator::Dialect& dialect = session.GetDialect();
  const std::string like = dialect.LikeStr();
  const std::string pattern = dialect.SearchPattern(text::Concat("%", part, "%"));
  return brelko::builder::Expr(text::Format("(email %s ? OR name %s ? OR login %s ?)", like, like, like), pattern,
                               pattern, pattern);
}

void JoinNewestExternalLogin(DBSession& session, std::string_view userIDColumn) {
  session.Join(
      "LEFT", "user_auth",
      text::Format(
          "user_auth.id=(SELECT id from user_auth WHERE user_auth.user_id = %s ORDER BY user_auth.created DESC%s)",
          userIDColumn, session.GetDialect().Limit(1)));
}

Result<user::User> GetOrdinaryUser(DBSession& session, int64_t userID) {
  auto account = TRY(session.ID(userID).Get<user::User>(NotServiceAccountFilter(session)));
  if (!account) {
    return user::ErrUserNotFound;
  }
  return std::move(*account);
}

Result<bool> OrgExists(DBSession& session, int64_t orgID) {
  return session.Where("id=?", orgID).Exist(models::Org{});
}

Result<> SetUsingOrgInTransaction(DBSession& session, int64_t userID, int64_t orgID) {
  return session.ID(userID).Cols("org_id").Update(user::User{.OrgID = orgID}).Status();
}

Result<> LockServerAdmins(DBSession& session) {
  return HoldServerAdmins(session).Status();
}

Result<> LockOrgAdmins(DBSession& session, int64_t orgID) {
  return HoldOrgAdmins(session, orgID).Status();
}

Result<> ValidateOneAdminLeft(DBSession& session) {
  if (!TRY(HoldServerAdmins(session))) {
    return user::ErrLastServerAdmin;
  }
  return {};
}

Result<> ValidateOneAdminLeftInOrg(DBSession& session, int64_t orgID) {
  if (!TRY(HoldOrgAdmins(session, orgID))) {
    return models::ErrLastOrganizationAdmin;
  }
  return {};
}

std::vector<std::string> UserDeletions(const DBSession& session) {
  return {
      "DELETE FROM star WHERE user_id = ?",        "DELETE FROM " + UserTable(session) + " WHERE id = ?",
      "DELETE FROM org_user WHERE user_id = ?",    "DELETE FROM dashboard_acl WHERE user_id = ?",
      "DELETE FROM preferences WHERE user_id = ?", "DELETE FROM team_member WHERE user_id = ?",
      "DELETE FROM user_auth WHERE user_id = ?",   "DELETE FROM user_auth_token WHERE user_id = ?",
      "DELETE FROM quota WHERE user_id = ?",       "DELETE FROM query_history_star WHERE user_id = ?",
  };
}

Result<> DeleteGrantsToUser(DBSession& session, int64_t userID, std::optional<int64_t> orgID) {
  const brelko::builder::Cond inOrg = orgID ? brelko::builder::Expr("org_id = ?", *orgID) : brelko::builder::Cond();
  TRY(session.Where("user_id = ?", userID).And(inOrg).Delete(accesscontrol::UserRole{}));

  // There is a role of that name in each organisation that has granted the user something.
  const std::string managedRole = accesscontrol::ManagedUserRoleName(userID);
  const auto roleIDs = TRY(session.Table("role").Cols("id").Where("name = ?", managedRole).And(inOrg).Find<int64_t>());
  if (roleIDs.empty()) {
    return {};
  }
  TRY(session.In("role_id", roleIDs).Delete(accesscontrol::Permission{}));
  return session.In("id", roleIDs).Delete(accesscontrol::Role{}).Status();
}

Result<> DeleteUserInTransaction(DBSession& session, int64_t userID) {
  TRY(LockServerAdmins(session));
  // Without the lock MySQL would show the account as it was before the wait for the administrators.
  session.ForUpdate();
  const user::User account = TRY(GetOrdinaryUser(session, userID));
  for (const std::string& deletion : UserDeletions(session)) {
    TRY(session.Exec(deletion, userID));
  }
  TRY(DeleteClosedInvitations(session, account));
  if (account.IsAdmin) {
    TRY(ValidateOneAdminLeft(session));
  }
  const std::string scope = accesscontrol::Scope({"users", "id", std::to_string(userID)});
  TRY(session.Exec("DELETE FROM permission WHERE scope = ?", scope));
  return DeleteGrantsToUser(session, userID);
}

}  // namespace lumeris::sqlstore
