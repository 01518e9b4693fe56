/*
 * Keeps a session's settings and its transaction, which clones can share through one
 * OpenTransaction object. Begin, Commit and Rollback do nothing and succeed when there is nothing
 * to start or end. Work that has to wait for the outcome is queued in the transaction as steps,
 * and Commit runs it after the database has answered.
 */
#include "brelko/session/session_state.h"

#include "brelko/engine.h"

namespace lumeris::brelko {
namespace {

void RunAll(const OpenTransaction::Steps& steps) {
  for (const auto& step : steps) {
    step();
  }
}

}  // namespace

SessionState::SessionState(brelko::Engine& engine, SessionKind kind)
    : Engine(engine), Kind(kind), Ctx(engine.DefaultContext()), Statement(engine), ShowSQL(engine.IsShowSQL()) {}

SessionState::~SessionState() {
  // A transaction that a clone still uses goes on.
  if (Transaction.use_count() == 1) {
    Rollback().Ignore();
  }
}

Result<> SessionState::Begin(const sql::TxOptions& options) {
  if (InTransaction()) {
    return {};
  }
  IsBound = true;
  auto begun = std::make_shared<OpenTransaction>();
  // On failure TRY returns before the member is set, so the session does not appear to be in a
  // transaction.
  begun->Tx = TRY(Engine.DB().Begin(Ctx, options));
  Transaction = std::move(begun);
  Mark("BEGIN TRANSACTION");
  return {};
}

Result<> SessionState::Commit() {
  if (!InTransaction()) {
    return {};
  }
  Mark("COMMIT");
  const OpenTransaction ended = EndTransaction();
  const Result<> committed = ended.Tx->Commit(Ctx);
  // The cache is cleared whether or not the commit succeeded, but the after steps run only on
  // success.
  RunAll(ended.CacheClearings);
  TRY(committed);
  RunAll(ended.AfterInserts);
  RunAll(ended.AfterUpdates);
  RunAll(ended.AfterDeletes);
  return {};
}

Result<> SessionState::Rollback() {
  if (!InTransaction()) {
    return {};
  }
  Mark(Engine.Dialect().RollBackStr());
  return EndTransaction().Tx->Rollback();
}

Result<> SessionState::InSavepoint(const std::function<Result<>()>& step) {
  if (!InTransaction()) {
    return errors::New("a savepoint needs an open transaction");
  }
  const std::shared_ptr<OpenTransaction> open = Transaction;
  const size_t inserts = open->AfterInserts.size();
  const size_t updates = open->AfterUpdates.size();
  const size_t deletes = open->AfterDeletes.size();
  Result<> done = open->Tx->InSavepoint(Ctx, step);
  // Steps queued inside the failed part are cut off: with 2 queued before and 3 added, 2 remain.
  // The cache clearings stay queued.
  if (!done) {
    open->AfterInserts.resize(inserts);
    open->AfterUpdates.resize(updates);
    open->AfterDeletes.resize(deletes);
  }
  return done;
}

void SessionState::Close() {
  StmtCache.clear();
  Rollback().Ignore();
  IsBound = false;
}

void SessionState::Mark(std::string_view marker) {
  LastSQL = {std::string(marker), {}};
  if (ShowSQL && !Engine.IsShowExecTime()) {
    LogStatement(Engine.Logger(), marker, {});
  }
}

OpenTransaction SessionState::EndTransaction() {
  // Emptying the shared object, not just dropping this pointer, ends the transaction for clones
  // that hold it too.
  OpenTransaction ended = std::exchange(*Transaction, {});
  Transaction.reset();
  return ended;
}

}  // namespace lumeris::brelko
