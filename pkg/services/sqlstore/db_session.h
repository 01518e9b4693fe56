#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"
#include "brelko/session.h"

namespace lumeris::migrator {
class Dialect;
}

namespace lumeris::sqlstore {

/// An ORM session as the store hands it out. It belongs to one task at a time, as does a context that carries it.
class DBSession : public brelko::Session {
 public:
  DBSession(brelko::Engine& engine, const migrator::Dialect& dialect) : Session(engine), dialect(&dialect) {}

  const migrator::Dialect& GetDialect() const { return *dialect; }

  /// Queues an event for the bus. The events are published in their order once the store has committed the
  /// outermost transaction, and never when there is none.
  template <class Event>
  void PublishAfterCommit(Event event) {
    records::Box box(records::TypeOf<Event>());
    *static_cast<Event*>(box.Get().value) = std::move(event);
    events.push_back(std::move(box));
  }

  /// Inserts a record whose id is already set, and answers the number of rows.
  template <class Record>
  Result<int64_t> InsertId(Record& record) {
    return InsertWithOwnId(records::Ref::To(record));
  }

 private:
  friend class SQLStore;

  Result<int64_t> InsertWithOwnId(records::Ref record);

  const migrator::Dialect* dialect;
  std::vector<records::Box> events;
};

using DBTransactionFunc = std::function<Result<>(DBSession&)>;

/// The session of the `InTransaction` call that a context stems from. It lives as long as that call.
inline constexpr ContextKey<DBSession*> ContextSessionKey;

}  // namespace lumeris::sqlstore
