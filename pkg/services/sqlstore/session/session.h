#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"
#include "base/sql/db.h"

/// Hand-written SQL without the ORM.
///
///     TRY(db.Get(ctx, team, "SELECT * FROM team WHERE id = ?", {id}));
///     TRY(db.NamedExec(ctx, "UPDATE team SET name = :name WHERE id = :id", team));
///
/// Placeholders are "?" on every server; for PostgreSQL each one is numbered, also one inside a quoted text. A record's
/// field stands for the column that its `db` tag names, or else its own name in lower case. A column without a field
/// is an error, and so is NULL for a field that is not optional.
namespace lumeris::sqlstore::session {

/// What the pool and a transaction have in common.
class Session {
 public:
  /// Reads the first row into a record or a single value; `sql::ErrNoRows` when there is none.
  template <class T>
  Result<> Get(const Context& ctx, T& destination, std::string_view query, sql::Args args = {}) const {
    return GetInto(ctx, records::Ref::To(destination), query, args);
  }

  /// Appends all rows.
  template <class T>
  Result<> Select(const Context& ctx, std::vector<T>& list, std::string_view query, sql::Args args = {}) const {
    return SelectInto(ctx, records::Ref::To(list), query, args);
  }

  Result<sql::ExecResult> Exec(const Context& ctx, std::string_view query, sql::Args args = {}) const;

  /// Binds each ":name" outside quotes to a field of the record, or an entry of the map.
  template <class T>
  Result<sql::ExecResult> NamedExec(const Context& ctx, std::string_view query, const T& source) const {
    return ExecFrom(ctx, query, records::ConstRef::To(source));
  }

  /// Runs an INSERT and returns the new row's id.
  Result<int64_t> ExecWithReturningId(const Context& ctx, std::string_view query, sql::Args args = {}) const;

 protected:
  Session(sql::Executor& executor, bool isPostgres) : isPostgres(isPostgres), executor(executor) {}

  const bool isPostgres;

 private:
  Result<> GetInto(const Context& ctx, records::Ref destination, std::string_view query, sql::Args args) const;
  Result<> SelectInto(const Context& ctx, records::Ref list, std::string_view query, sql::Args args) const;
  Result<sql::ExecResult> ExecFrom(const Context& ctx, std::string_view query, records::ConstRef source) const;
  std::string Rebind(std::string_view query) const;

  sql::Executor& executor;
};

/// A transaction, for one task at a time. It rolls back when it is destroyed before its end.
class SessionTx final : public Session {
 public:
  Result<> Commit() { return tx->Commit(); }
  Result<> Rollback() { return tx->Rollback(); }

 private:
  friend class SessionDB;

  SessionTx(std::unique_ptr<sql::Tx> begun, bool isPostgres) : Session(*begun, isPostgres), tx(std::move(begun)) {}

  std::unique_ptr<sql::Tx> tx;
};

/// Runs each statement on the pool, which must outlive it. Safe to use from any thread.
class SessionDB final : public Session {
 public:
  SessionDB(sql::DB& db, std::string_view driverName) : Session(db, driverName == "postgres"), db(db) {}

  /// The context bounds only the wait for a connection and for SQLite's write lock.
  Result<SessionTx> Beginx(const Context& ctx = {}) const;

  /// Commits when `work` succeeds, and rolls back when it fails. Nothing is retried.
  Result<> WithTransaction(const Context& ctx, const std::function<Result<>(const SessionTx&)>& work) const;

 private:
  sql::DB& db;
};

}  // namespace lumeris::sqlstore::session
