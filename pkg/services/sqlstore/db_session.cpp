#include "pkg/services/sqlstore/db_session.h"

#include "brelko/engine.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::sqlstore {

Result<int64_t> DBSession::InsertWithOwnId(records::Ref record) {
  const int64_t inserted = TRY(InsertOne(record));
  TRY(dialect->PostInsertId(GetEngine().TableNameOf(*record.type), *this));
  return inserted;
}

DBSession* CarriedTransaction(const Context& ctx) {
  DBSession* const* carried = ctx.Value(ContextSessionKey);
  return carried != nullptr && *carried != nullptr && (*carried)->InTransaction() ? *carried : nullptr;
}

}  // namespace lumeris::sqlstore
