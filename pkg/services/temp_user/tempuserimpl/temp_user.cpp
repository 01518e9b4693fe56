#include "pkg/services/temp_user/tempuserimpl/temp_user.h"

#include "base/tasks/clock.h"
#include "pkg/models/errors.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::tempuser {
namespace {

using brelko::builder::Fragment;
using db::DBSession;

/// Takes the two tables and what follows WHERE.
constexpr std::string_view ListSQL = R"(SELECT
  tu.id, tu.org_id, tu.email, tu.name, tu.role, tu.code, tu.status, tu.email_sent, tu.email_sent_on, tu.created,
  u.login as invited_by_login, u.name as invited_by_name, u.email as invited_by_email
  FROM %s as tu
  LEFT OUTER JOIN %s as u on u.id = tu.invited_by_user_id
  WHERE %s)";

class TempUserService final : public Service {
 public:
  TempUserService(db::DB& db, const tasks::Clock& clock) : db(db), clock(clock) {}

  Result<models::TempUser> CreateTempUser(const Context& ctx, const models::CreateTempUserCommand& command) override {
    const Time now = clock.Now();
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<models::TempUser> {
      models::TempUser pending{
          .OrgId = command.OrgId,
          .Email = command.Email,
          .Name = command.Name,
          .Role = command.Role,
          .InvitedByUserId = command.InvitedByUserId,
          .Status = command.Status,
          .EmailSentOn = now,
          .Code = command.Code,
          .RemoteAddr = command.RemoteAddr,
          .Created = now.Unix(),
          .Updated = now.Unix(),
      };
      TRY(session.Insert(pending));
      return pending;
    });
  }

  Result<> UpdateTempUserStatus(const Context& ctx, const models::UpdateTempUserStatusCommand& command) override {
    return db.WithTransactionalDbSession(ctx, [&](DBSession& session) {
      return session.Exec("UPDATE temp_user SET status=? WHERE code=?", command.Status, command.Code).Status();
    });
  }

  Result<> AcceptInvite(const Context& ctx, std::string_view code) override {
    return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
      const sql::ExecResult accepted = TRY(session.Exec("UPDATE temp_user SET status=? WHERE code=? AND status=?",
                                                        models::TmpUserCompleted, code, models::TmpUserInvitePending));
      return accepted.RowsAffected > 0 ? Result<>() : models::ErrUserNotFound;
    });
  }

  Result<> UpdateTempUserWithEmailSent(const Context& ctx,
                                       const models::UpdateTempUserWithEmailSentCommand& command) override {
    const models::TempUser changes{.EmailSent = true, .EmailSentOn = clock.Now()};
    return db.WithTransactionalDbSession(ctx, [&](DBSession& session) {
      return session.Where("code = ?", command.Code).Cols("email_sent", "email_sent_on").Update(changes).Status();
    });
  }

  Result<std::vector<models::TempUserDTO>> GetTempUsersQuery(const Context& ctx,
                                                             const models::GetTempUsersQuery& query) override {
    Fragment condition{"tu.status=?", {query.Status}};
    if (query.OrgId > 0) {
      condition.Append({" AND tu.org_id=?", {query.OrgId}});
    }
    if (!query.Email.empty()) {
      condition.Append({" AND LOWER(tu.email)=LOWER(?)", {query.Email}});
    }
    condition.Text += " ORDER BY tu.created desc, tu.id desc";
    return List(ctx, condition);
  }

  Result<models::TempUserDTO> GetTempUserByCode(const Context& ctx,
                                                const models::GetTempUserByCodeQuery& query) override {
    std::vector<models::TempUserDTO> found = TRY(List(ctx, {"tu.code=?", {query.Code}}));
    if (found.empty()) {
      return models::ErrUserNotFound;
    }
    return std::move(found.front());
  }

  Result<int64_t> ExpireOldUserInvites(const Context& ctx, const models::ExpireTempUsersCommand& command) override {
    return db.FromTransaction(ctx, [&](DBSession& session) {
      return session
          .Where("created <= ? AND status in (?, ?)", command.OlderThan.Unix(), models::TmpUserSignUpStarted,
                 models::TmpUserInvitePending)
          .Cols("status", "updated")
          .Update(models::TempUser{.Status = models::TmpUserExpired, .Updated = clock.Now().Unix()});
    });
  }

 private:
  Result<std::vector<models::TempUserDTO>> List(const Context& ctx, const Fragment& condition) {
    const migrator::Dialect& dialect = db.GetDialect();
    const std::string select = text::Format(ListSQL, dialect.Quote("temp_user"), dialect.Quote("user"), condition.Text);
    return db.FromSession(
        ctx, [&](DBSession& session) { return session.SQL(select, condition.Args).Find<models::TempUserDTO>(); });
  }

  db::DB& db;
  const tasks::Clock& clock;
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db, const tasks::Clock& clock) {
  return std::make_unique<TempUserService>(db, clock);
}

}  // namespace lumeris::tempuser
