/*
 * Deletes a user's rows from user_auth and user_auth_token, one table for each call. Both methods
 * pass a fixed statement to one helper, which runs it in a database session with the user id as a
 * bound parameter.
 */
#include "pkg/services/userauth/userauthimpl/service.h"

#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::userauth {
namespace {

class SQLService final : public Service {
 public:
  explicit SQLService(db::DB& db) : db(db) {}

  Result<> Delete(const Context& ctx, int64_t userID) override {
    return Exec(ctx, "DELETE FROM user_auth WHERE user_id = ?", userID);
  }

  Result<> DeleteToken(const Context& ctx, int64_t userID) override {
    return Exec(ctx, "DELETE FROM user_auth_token WHERE user_id = ?", userID);
  }

 private:
  Result<> Exec(const Context& ctx, std::string_view statement, int64_t userID) {
    return db.WithDbSession(ctx, [&](db::DBSession& session) { return session.Exec(statement, userID).Status(); });
  }

  // Borrowed: the database must outlive the service.
  db::DB& db;
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db) {
  return std::make_unique<SQLService>(db);
}

}  // namespace lumeris::userauth
