/*
 * Keeps the stars in the database in two interchangeable ways. One store asks for an ORM session
 * at each call and passes the context along, by which it takes part in a running transaction. The
 * other sends plain SQL through a session that it has held since it was built. In both, a read
 * that matches no row gives an empty answer and no error.
 */
#include "pkg/services/star/starimpl/store.h"

#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/session/session.h"

namespace lumeris::star {
namespace {

using db::DBSession;

// Both stores pass the user first and then the dashboard. The two ids have the same type, so the
// compiler wouldn't notice if they were swapped.
constexpr std::string_view DeleteSQL = "DELETE FROM star WHERE user_id=? and dashboard_id=?";

class SQLStore final : public Store {
 public:
  explicit SQLStore(db::DB& db) : db(db) {}

  Result<bool> Get(const Context& ctx, const IsStarredByUserQuery& query) override {
    return db.FromSession(ctx, [&](DBSession& session) {
      // The empty Star tells the ORM which table to ask; the ids come from the condition.
      return session.Where("user_id=? and dashboard_id=?", query.UserID, query.DashboardID).Exist(Star{});
    });
  }

  Result<std::vector<Star>> List(const Context& ctx, const GetUserStarsQuery& query) override {
    return db.FromSession(ctx,
                          [&](DBSession& session) { return session.Where("user_id=?", query.UserID).Find<Star>(); });
  }

  Result<> Insert(const Context& ctx, const Star& star) override {
    return db.WithTransactionalDbSession(ctx, [&](DBSession& session) { return session.Insert(star).Status(); });
  }

  Result<> Delete(const Context& ctx, const UnstarDashboardCommand& command) override {
    // Status drops the number of deleted rows, so removing a star that isn't there succeeds.
    return db.WithTransactionalDbSession(
        ctx, [&](DBSession& session) { return session.Exec(DeleteSQL, command.UserID, command.DashboardID).Status(); });
  }

 private:
  db::DB& db;
};

class PlainStore final : public Store {
 public:
  // The session is held by reference, so it has to outlive this store.
  explicit PlainStore(db::DB& db) : session(db.GetPlainSession()) {}

  Result<bool> Get(const Context& ctx, const IsStarredByUserQuery& query) override {
    // Selecting into a list turns a missing row into an empty list, which is the answer "not
    // starred".
    std::vector<Star> stars;
    TRY(session.Select(ctx, stars, "SELECT * from star where user_id=? and dashboard_id=?",
                       {query.UserID, query.DashboardID}));
    return !stars.empty();
  }

  Result<std::vector<Star>> List(const Context& ctx, const GetUserStarsQuery& query) override {
    std::vector<Star> stars;
    TRY(session.Select(ctx, stars, "SELECT * FROM star WHERE user_id=?", {query.UserID}));
    return stars;
  }

  Result<> Insert(const Context& ctx, const Star& star) override {
    // The named parameters are filled from the fields with these db names. The id isn't among
    // them, so the database assigns it whatever star.ID holds.
    return session.NamedExec(ctx, "INSERT INTO star (user_id, dashboard_id) VALUES (:user_id, :dashboard_id)", star)
        .Status();
  }

  Result<> Delete(const Context& ctx, const UnstarDashboardCommand& command) override {
    return session.Exec(ctx, DeleteSQL, {command.UserID, command.DashboardID}).Status();
  }

 private:
  const sqlstore::session::SessionDB& session;
};

}  // namespace

std::unique_ptr<Store> NewSQLStore(db::DB& db) {
  return std::make_unique<SQLStore>(db);
}

std::unique_ptr<Store> NewPlainStore(db::DB& db) {
  return std::make_unique<PlainStore>(db);
}

}  // namespace lumeris::star
