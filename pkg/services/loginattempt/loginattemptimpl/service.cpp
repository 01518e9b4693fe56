/*
 * Keeps failed logins as rows of a SQL table, so that servers with the same database count
 * together. Insertion and deletion each run in a transaction, counting in a plain session. Times
 * are stored and compared in whole Unix seconds: counting includes its boundary second, deletion
 * leaves it out.
 */
#include "pkg/services/loginattempt/loginattemptimpl/service.h"

#include "base/tasks/clock.h"
#include "base/text/utf8.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::loginattempt {
namespace {

using models::LoginAttempt;

/// An IPv6 address with its port is longer. Were the row refused for that, such a client could guess without limit.
constexpr size_t AddressColumnWidth = 30;

class SQLService final : public Service {
 public:
  SQLService(db::DB& db, const tasks::Clock& clock) : db(db), clock(clock) {}

  Result<LoginAttempt> CreateLoginAttempt(const Context& ctx,
                                          const models::CreateLoginAttemptCommand& command) override {
    return db.FromTransaction(ctx, [&](db::DBSession& session) -> Result<LoginAttempt> {
      LoginAttempt attempt{.Username = command.Username,
                           .IpAddress = std::string(text::FirstRunes(command.IpAddress, AddressColumnWidth)),
                           .Created = clock.Now().Unix()};
      // Insert fills in the row's id, so the attempt goes back to the caller with it.
      TRY(session.Insert(attempt));
      return attempt;
    });
  }

  Result<int64_t> DeleteOldLoginAttempts(const Context& ctx,
                                         const models::DeleteOldLoginAttemptsCommand& command) override {
    // Ids grow with time, and unlike the times they have an index: the deletion locks no younger rows.
    return db.FromTransaction(ctx, [&](db::DBSession& session) -> Result<int64_t> {
      // Without an older row max(id) is NULL, which leaves the zero that ends the work below.
      int64_t lastOldID = 0;
      TRY(session.SQL("SELECT max(id) as id FROM login_attempt WHERE created < ?", command.OlderThan.Unix())
              .Get(lastOldID));
      if (lastOldID == 0) {
        return 0;
      }
      // Four rows made one second apart from time 0 have the ids 1 to 4: with OlderThan at 2 the
      // highest old id is 2, and rows 1 and 2 go.
      return TRY(session.Exec("DELETE FROM login_attempt WHERE id <= ?", lastOldID)).RowsAffected;
    });
  }

  Result<int64_t> GetUserLoginAttemptCount(const Context& ctx,
                                           const models::GetUserLoginAttemptCountQuery& query) override {
    return db.FromSession(ctx, [&](db::DBSession& session) {
      return session.Where("username = ?", query.Username)
          .And("created >= ?", query.Since.Unix())
          .Count(LoginAttempt{});
    });
  }

 private:
  // Both are borrowed and must outlive the service.
  db::DB& db;
  const tasks::Clock& clock;
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db, const tasks::Clock& clock) {
  return std::make_unique<SQLService>(db, clock);
}

}  // namespace lumeris::loginattempt
