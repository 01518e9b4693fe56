#pragma once

#include <memory>
#include <vector>

#include "pkg/services/star/star.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::star {

/// The rows of the table star. Both implementations give the same results.
class Store {
 public:
  virtual ~Store() = default;

  virtual Result<bool> Get(const Context& ctx, const IsStarredByUserQuery& query) = 0;
  virtual Result<std::vector<Star>> List(const Context& ctx, const GetUserStarsQuery& query) = 0;
  virtual Result<> Insert(const Context& ctx, const Star& star) = 0;
  virtual Result<> Delete(const Context& ctx, const UnstarDashboardCommand& command) = 0;
};

/// Through the ORM. It joins a transaction that the context carries.
std::unique_ptr<Store> NewSQLStore(db::DB& db);

/// Through the plain session, which joins none.
std::unique_ptr<Store> NewPlainStore(db::DB& db);

}  // namespace lumeris::star
