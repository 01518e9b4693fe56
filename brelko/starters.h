#pragma once

#include <utility>

#include "brelko/session.h"

namespace lumeris::brelko {

/// The short forms of an engine, each on a session of its own. They take what the session's methods of the same
/// names take, and may be called from many threads at once:
///
///   TRY(engine.Insert(user));
///   TRY(engine.Where("org_id = ?", orgId).Find(users));
class SessionStarters {
 public:
  /// A session that stays open until it is closed or destroyed.
  virtual Session NewSession() = 0;

  // Each of these begins a chain on a session that closes itself after its next operation.

#define BRELKO_STARTER(Name)                                                      \
  template <class... Args>                                                        \
  Session Name(Args&&... args) {                                                  \
    return std::move(NewSession().AutoClose().Name(std::forward<Args>(args)...)); \
  }

  BRELKO_STARTER(After)
  BRELKO_STARTER(Alias)
  BRELKO_STARTER(AllCols)
  BRELKO_STARTER(Asc)
  BRELKO_STARTER(Before)
  BRELKO_STARTER(BufferSize)
  BRELKO_STARTER(Cascade)
  BRELKO_STARTER(Charset)
  BRELKO_STARTER(Cols)
  BRELKO_STARTER(Context)
  BRELKO_STARTER(Decr)
  BRELKO_STARTER(Desc)
  BRELKO_STARTER(Distinct)
  BRELKO_STARTER(GroupBy)
  BRELKO_STARTER(Having)
  BRELKO_STARTER(ID)
  BRELKO_STARTER(Id)
  BRELKO_STARTER(In)
  BRELKO_STARTER(Incr)
  BRELKO_STARTER(Join)
  BRELKO_STARTER(Limit)
  BRELKO_STARTER(MustCols)
  BRELKO_STARTER(NoAutoCondition)
  BRELKO_STARTER(NoAutoTime)
  BRELKO_STARTER(NoCache)
  BRELKO_STARTER(NoCascade)
  BRELKO_STARTER(NotIn)
  BRELKO_STARTER(Nullable)
  BRELKO_STARTER(Omit)
  BRELKO_STARTER(OrderBy)
  BRELKO_STARTER(Prepare)
  BRELKO_STARTER(SQL)
  BRELKO_STARTER(Select)
  BRELKO_STARTER(SetExpr)
  BRELKO_STARTER(Sql)
  BRELKO_STARTER(StoreEngine)
  BRELKO_STARTER(Unscoped)
  BRELKO_STARTER(UseBool)
  BRELKO_STARTER(Where)
#undef BRELKO_STARTER

  Session Table(const TableRef& table) { return std::move(NewSession().AutoClose().Table(table)); }

  // Each of these runs one operation. The iterator that `Rows` gives keeps its session open.

#define BRELKO_OPERATION(Name)                                         \
  template <class... Args>                                             \
  auto Name(Args&&... args) {                                          \
    return NewSession().AutoClose().Name(std::forward<Args>(args)...); \
  }

  BRELKO_OPERATION(Count)
  BRELKO_OPERATION(Delete)
  BRELKO_OPERATION(Exec)
  BRELKO_OPERATION(Exist)
  BRELKO_OPERATION(Find)
  BRELKO_OPERATION(FindAndCount)
  BRELKO_OPERATION(Get)
  BRELKO_OPERATION(Insert)
  BRELKO_OPERATION(InsertOne)
  BRELKO_OPERATION(Iterate)
  BRELKO_OPERATION(Ping)
  BRELKO_OPERATION(PingContext)
  BRELKO_OPERATION(Query)
  BRELKO_OPERATION(QueryInterface)
  BRELKO_OPERATION(QueryString)
  BRELKO_OPERATION(Rows)
  BRELKO_OPERATION(Sum)
  BRELKO_OPERATION(SumInt)
  BRELKO_OPERATION(Update)
#undef BRELKO_OPERATION

  Result<std::vector<double>> Sums(const Bean& conditions, const std::vector<std::string>& columns) {
    return NewSession().Sums(conditions, columns);
  }

  Result<std::vector<int64_t>> SumsInt(const Bean& conditions, const std::vector<std::string>& columns) {
    return NewSession().SumsInt(conditions, columns);
  }

  /// Runs `Result<T> work(Session&)` in a transaction, which is committed unless it fails.
  template <class Work>
  std::invoke_result_t<Work, Session&> Transaction(Work work) {
    Session session = NewSession();
    TRY(session.Begin());
    auto outcome = work(session);
    if (outcome.Ok()) {
      TRY(session.Commit());
    }
    return outcome;
  }

 protected:
  ~SessionStarters() = default;
};

}  // namespace lumeris::brelko
