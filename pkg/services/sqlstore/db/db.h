#pragma once

#include <functional>
#include <optional>
#include <type_traits>

#include "pkg/services/sqlstore/db_session.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::sqlstore::session {
class SessionDB;
}

namespace lumeris::db {

using sqlstore::CarriedTransaction;
using sqlstore::DBSession;
using sqlstore::DBTransactionFunc;
using sqlstore::SessionKey;

/// How services reach the database. Safe to use from any thread.
///
/// A call whose context carries a session joins it, and leaves committing, rolling back and closing to the call that
/// opened it. Only `InTransaction` puts a session into a context. Any other call made inside a transaction takes a
/// second connection, and on SQLite it cannot write.
///
/// Which one to take, with the variant for work that returns a `Result<T>`:
///
///     a single statement, or reads that need not agree     WithDbSession                FromSession
///     several reads that must see one state                WithReadTransaction          FromReadTransaction
///     several writes, or a read on which a write depends   WithTransactionalDbSession   FromTransaction
///     the same, when other services take part              InTransaction                FromSharedTransaction
///     a step of a transaction that may fail                DBSession::InSavepoint
///
/// `NewSession` is for work that must stay out of its caller's transaction, `GetPlainSession` for SQL without the ORM.
///
/// When SQLite is busy or locked, or a unique index refuses a row, a transaction is rolled back and may run again.
/// So its function must not use up what it has captured, and must start afresh with what it collects.
class DB {
 public:
  virtual ~DB() = default;

  virtual const migrator::Dialect& GetDialect() const = 0;

  /// For hand-written SQL without the ORM. It never joins a session or transaction of the context.
  virtual sqlstore::session::SessionDB& GetPlainSession() = 0;

  /// A session of the caller's own, without a transaction, whatever the context carries.
  virtual DBSession NewSession(const Context& ctx) = 0;

  /// Begins no transaction.
  virtual Result<> WithDbSession(const Context& ctx, const DBTransactionFunc& work) = 0;

  /// Commits when `work` succeeds, even if the context has ended by then; else rolls back.
  virtual Result<> WithTransactionalDbSession(const Context& ctx, const DBTransactionFunc& work) = 0;

  /// `WithTransactionalDbSession` for work that calls other services: they join through the context that it is given.
  virtual Result<> InTransaction(const Context& ctx, const std::function<Result<>(const Context&)>& work) = 0;

  /// A transaction for work that only reads: it sees one state of the database, takes no write lock and waits for no
  /// writer. A write in it fails. A single statement needs no transaction: take `WithDbSession`.
  virtual Result<> WithReadTransaction(const Context& ctx, const DBTransactionFunc& work) = 0;

  /// `WithDbSession` for work that returns a `Result<T>`.
  template <class Work>
  auto FromSession(const Context& ctx, const Work& work) {
    return Answering(&DB::WithDbSession, ctx, work);
  }

  /// `WithTransactionalDbSession` for work that returns a `Result<T>`.
  template <class Work>
  auto FromTransaction(const Context& ctx, const Work& work) {
    return Answering(&DB::WithTransactionalDbSession, ctx, work);
  }

  /// `InTransaction` for work that returns a `Result<T>`.
  template <class Work>
  auto FromSharedTransaction(const Context& ctx, const Work& work) {
    return Answering(&DB::InTransaction, ctx, work);
  }

  /// `WithReadTransaction` for work that returns a `Result<T>`.
  template <class Work>
  auto FromReadTransaction(const Context& ctx, const Work& work) {
    return Answering(&DB::WithReadTransaction, ctx, work);
  }

 private:
  /// `Given` is what the work runs with: a session, or a context that carries one.
  template <class Given, class Work, class Answer = std::invoke_result_t<const Work&, Given>>
  Answer Answering(Result<> (DB::*run)(const Context&, const std::function<Result<>(Given)>&), const Context& ctx,
                   const Work& work) {
    std::optional<Answer> answer;
    TRY((this->*run)(ctx, [&](Given given) { return answer.emplace(work(given)).Status(); }));
    return std::move(*answer);
  }
};

}  // namespace lumeris::db
