#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "brelko/session.h"
#include "brelko/statement/statement.h"

namespace lumeris::brelko {

/// A transaction with the work that waits for its end. A session shares it with its clones.
struct OpenTransaction {
  using Steps = std::vector<std::function<void()>>;

  /// Null once it has ended.
  std::unique_ptr<sql::Tx> Tx;
  /// Run after a failed commit too, since nobody knows what the database has kept.
  Steps CacheClearings;
  Steps AfterInserts;
  Steps AfterUpdates;
  Steps AfterDeletes;
};

/// The text of the last plain INSERT, after the dialect's filters, kept for the next bean with the same columns.
struct InsertMemo {
  TablePtr Table;
  std::string TableName;
  std::vector<const Column*> Columns;
  std::string Text;
};

/// Everything that stands behind a `Session`.
struct SessionState {
  SessionState(brelko::Engine& engine, SessionKind kind);
  SessionState(const SessionState&) = default;
  ~SessionState();

  bool InTransaction() const { return Transaction != nullptr && Transaction->Tx != nullptr; }

  Result<> Begin(const sql::TxOptions& options = {});
  Result<> Commit();
  Result<> Rollback();
  Result<> InSavepoint(const std::function<Result<>()>& step);
  void Close();

  brelko::Engine& Engine;
  const SessionKind Kind;
  Context Ctx;
  brelko::Statement Statement;
  std::shared_ptr<OpenTransaction> Transaction;

  std::vector<BeanClosure> BeforeClosures;
  std::vector<BeanClosure> AfterClosures;

  bool IsBound = false;
  bool IsAutoClose = false;
  bool ShowSQL;
  bool PrepareStmt = false;
  /// Loading a related bean and `AfterLoad` run operations inside an operation.
  int RunningOperations = 0;

  std::map<std::pair<const sql::DB*, std::string>, sql::Stmt> StmtCache;
  InsertMemo LastInsert;
  builder::Fragment LastSQL;

 private:
  /// Notes and logs the beginning or the end of a transaction.
  void Mark(std::string_view marker);

  /// Takes the open transaction out of this session and its clones.
  OpenTransaction EndTransaction();
};

}  // namespace lumeris::brelko
