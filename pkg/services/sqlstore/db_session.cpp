#include "pkg/services/sqlstore/db_session.h"

#include "brelko/engine.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::sqlstore {

Result<> DBSession::InSavepoint(const std::function<Result<>()>& step) {
  std::vector<std::function<void()>> restorations;
  for (const KeptValue& kept : values) {
    restorations.push_back(kept.Remember(kept.Value.get()));
  }
  const size_t hooksBefore = hooks.size();
  const size_t eventsBefore = events.size();

  Result<> done = Session::InSavepoint(step);
  if (!done) {
    values.erase(values.begin() + std::ssize(restorations), values.end());
    for (const auto& restore : restorations) {
      restore();
    }
    hooks.resize(hooksBefore);
    events.erase(events.begin() + static_cast<ptrdiff_t>(eventsBefore), events.end());
  }
  return done;
}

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
