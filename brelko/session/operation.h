#pragma once

#include <optional>
#include <string_view>

#include "base/sql/db.h"
#include "brelko/session/session_state.h"

namespace lumeris::brelko {

/// One run of a session's operation, and the one place where SQL leaves the ORM: texts go through the dialect's
/// filters, are noted and logged, and run on the transaction, the pool or a replica.
///
/// An operation owns the statement that it runs, so the session has a fresh one for operations that run inside, and
/// afterwards, even after a failure. At its end the outermost operation closes a session with `AutoClose`.
class Operation {
 public:
  /// Takes the statement that the chain has built.
  explicit Operation(Session& session);
  Operation(Session& session, brelko::Statement statement);
  Operation(const Operation&) = delete;
  Operation& operator=(const Operation&) = delete;
  ~Operation();

  Session& GetSession() { return session; }
  SessionState& State() const { return *session.state; }
  Engine& GetEngine() const { return State().Engine; }

  /// Runs a statement that returns rows.
  Result<sql::Rows> Query(builder::Fragment query);

  /// The first row of a query, if it has one.
  struct Row {
    std::span<const sql::Column> Columns;
    std::span<const sql::Value> Values;
    sql::Rows Owner;  ///< Closed already.
  };
  Result<std::optional<Row>> QueryRow(builder::Fragment query);

  Result<sql::ExecResult> Exec(builder::Fragment statement);

  /// A text as the database must receive it.
  std::string Filter(std::string text) const;

  /// Like `Exec` and `QueryRow`, for a write whose text has been through `Filter`. Neither runs on a replica.
  Result<sql::ExecResult> ExecFiltered(std::string_view text, sql::Values args);
  Result<std::optional<Row>> WriteReturningRow(std::string_view text, sql::Values args);

  brelko::Statement Statement;

 private:
  Result<sql::Rows> QueryOn(sql::DB& pool, std::string_view text, sql::Values args);

  Session session;
};

}  // namespace lumeris::brelko
