#include "base/sql/sqlite/sqlite.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <mutex>
#include <utility>

#include "base/sql/sqlite/checkpoints.h"
#include "base/sql/sqlite/letter_case.h"
#include "base/sql/sqlite/values.h"
#include "base/sql/sqlite/writer_queue.h"
#include "base/sql/statement_cache.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"

namespace lumeris::sql::sqlite {
namespace {

constexpr Duration BusyPauseStep = 250us;
constexpr Duration LongestBusyPause = 5ms;
constexpr int StepsBetweenContextChecks = 1000;
constexpr size_t MaxCachedStatements = 1024;

// A scan of wide rows spends its time in one system call for each page, and SQLite's own pages are 4 KiB: ours is the
// size that a database gets if this connection is the first to write to it. A log that has outgrown the limit is cut
// back when it starts over. The cache may grow to as many of our pages as SQLite's default holds of its own.
constexpr std::string_view ConnectionSetup =
    "PRAGMA page_size = 16384; PRAGMA cache_size = -8192; PRAGMA synchronous = FULL; PRAGMA journal_size_limit = "
    "20971520";

/// A compiled statement. Its handle is null for a text that holds none.
class CompiledStatement {
 public:
  explicit CompiledStatement(sqlite3_stmt* handle) : Handle(handle) {}
  CompiledStatement(const CompiledStatement&) = delete;
  CompiledStatement& operator=(const CompiledStatement&) = delete;
  ~CompiledStatement() { sqlite3_finalize(Handle); }

  /// Asked after the first step, in which SQLite compiles it anew if the schema has changed.
  std::shared_ptr<const std::vector<Column>> Columns() {
    const int recompiled = Handle != nullptr ? sqlite3_stmt_status(Handle, SQLITE_STMTSTATUS_REPREPARE, 0) : 0;
    if (std::exchange(describedAfter, recompiled) != recompiled) {
      columns = std::make_shared<const std::vector<Column>>(DescribeColumns(Handle));
    }
    return columns;
  }

  sqlite3_stmt* const Handle;

 private:
  std::shared_ptr<const std::vector<Column>> columns;
  int describedAfter = -1;
};

using Compiled = std::shared_ptr<CompiledStatement>;

/// What the connections of one pool share.
struct Database {
  const std::string DataSource;
  WriterQueue Writers{tasks::Clock::System()};
  sqlite::Checkpoints Checkpoints;
  std::atomic<int> ConnectionCount = 0;
};

std::string_view PathOf(std::string_view dataSource) {
  return text::ConsumePrefix(dataSource, "file:") ? text::Cut(dataSource, "?").Before : dataSource;
}

class Connection final : public driver::Connection {
 public:
  explicit Connection(Database& database) : database(database) { ++database.ConnectionCount; }

  ~Connection() override {
    --database.ConnectionCount;
    cache.Clear();
    sqlite3_close_v2(handle);
  }

  Result<> Open(const Context& ctx, std::string_view setup = ConnectionSetup) {
    constexpr int Flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX;
    if (const int code = sqlite3_open_v2(database.DataSource.c_str(), &handle, Flags, nullptr); code != SQLITE_OK) {
      return Failure(Context(), code);
    }
    sqlite3_extended_result_codes(handle, 1);
    sqlite3_busy_handler(handle, WaitForLock, this);
    sqlite3_progress_handler(handle, StepsBetweenContextChecks, ShouldInterrupt, this);
    sqlite3_wal_hook(handle, NoteCommit, this);
    if (const int code = ReplaceCaseFunctions(handle, &watched); code != SQLITE_OK) {
      return Failure(ctx, code);
    }
    return Exec(ctx, setup, {}).Status();
  }

  Result<ExecResult> Exec(const Context& ctx, std::string_view text, Args args) override {
    if (!args.empty()) {
      return Run(ctx, TRY(CompileOnce(ctx, text)), args);
    }
    ExecResult last;
    while (true) {
      const Compiled statement = TRY(CompileNext(ctx, text));
      if (statement->Handle == nullptr) {
        return last;
      }
      last = TRY(Run(ctx, statement, {}));
    }
  }

  Result<std::unique_ptr<driver::Cursor>> Query(const Context& ctx, std::string_view text, Args args) override {
    return Start(ctx, TRY(CompileOnce(ctx, text)), args);
  }

  Result<std::unique_ptr<driver::Statement>> Prepare(const Context& ctx, std::string_view text) override;

  Result<> Begin(const Context& ctx, const TxOptions& options) override {
    TRY(driver::RefuseIsolationLevels(options));
    TRY(Command(ctx, options.ReadOnly ? "BEGIN" : "BEGIN IMMEDIATE"));
    inTransaction = true;
    readOnly = options.ReadOnly;
    abortCause.reset();
    return {};
  }

  Result<> Commit(const Context& ctx) override {
    TRY(Command(ctx, "COMMIT"));
    inTransaction = false;
    return {};
  }

  Result<> Rollback(const Context& ctx) override {
    inTransaction = false;
    return sqlite3_get_autocommit(handle) != 0 ? Result<>() : Command(ctx, "ROLLBACK");
  }

  bool IsBroken() const override { return false; }
  bool IsStillConnected() override { return true; }

  Result<ExecResult> Run(const Context& ctx, const Compiled& statement, Args args) {
    TRY(MakeReady(ctx, statement, args, SQLITE_STATIC));
    const int64_t changesBefore = sqlite3_total_changes64(handle);
    while (TRY(Step(ctx, statement))) {
    }
    TRY(Reset(ctx, statement));
    // The count of the last change stays as it is through statements of other kinds.
    const bool changed = sqlite3_total_changes64(handle) != changesBefore;
    return ExecResult{changed ? sqlite3_changes64(handle) : 0, sqlite3_last_insert_rowid(handle)};
  }

  Result<std::unique_ptr<driver::Cursor>> Start(const Context& ctx, const Compiled& statement, Args args);

  /// True when the statement has produced a row. A statement that fails is reset.
  Result<bool> Step(const Context& ctx, const Compiled& statement) {
    if (statement->Handle == nullptr) {
      return false;
    }
    const int code = Watching(ctx, [&] { return sqlite3_step(statement->Handle); });
    if (code == SQLITE_ROW || code == SQLITE_DONE) {
      return code == SQLITE_ROW;
    }
    const Error failure = Failure(ctx, code);
    Reset(ctx, statement).Ignore();
    if (WasAborted()) {
      abortCause = failure;
    }
    return failure;
  }

  /// Releases the statement's locks and arguments. Outside a transaction this commits one that was left half read.
  Result<> Reset(const Context& ctx, const Compiled& statement) {
    if (statement->Handle == nullptr) {
      return {};
    }
    const int code = Watching(ctx, [&] { return sqlite3_reset(statement->Handle); });
    Result<> outcome = code == SQLITE_OK ? Result<>() : Failure(ctx, code);
    sqlite3_clear_bindings(statement->Handle);
    if (turn && sqlite3_txn_state(handle, nullptr) != SQLITE_TXN_WRITE) {
      EndTurn(ctx);
    }
    return outcome;
  }

 private:
  /// Makes a call into SQLite during which the two callbacks below see the context.
  template <class Call>
  int Watching(const Context& ctx, const Call& call) {
    watched = &ctx;
    const int code = call();
    watched = nullptr;
    return code;
  }

  static int ShouldInterrupt(void* self) {
    const Context* ctx = static_cast<Connection*>(self)->watched;
    return ctx != nullptr && ctx->IsDone() ? 1 : 0;
  }

  // In place of SQLite's own checkpoints.
  static int NoteCommit(void* self, sqlite3*, const char*, int logPages) {
    static_cast<Connection*>(self)->committedLogPages = logPages;
    return SQLITE_OK;
  }

  // For locks that the queue knows nothing of. In place of SQLite's own busy time-out, whose sleep no context can end.
  static int WaitForLock(void* self, int earlierAttempts) {
    auto& connection = *static_cast<Connection*>(self);
    if (earlierAttempts == 0) {
      connection.lockDeadline = tasks::DeadlineAfter(BusyTimeout);
    }
    if (connection.watched == nullptr || tasks::Clock::System().Monotonic() >= connection.lockDeadline) {
      return 0;
    }
    const Duration pause = std::min(BusyPauseStep * (earlierAttempts + 1), LongestBusyPause);
    return tasks::Sleep(*connection.watched, pause).Ok() ? 1 : 0;
  }

  Error Failure(const Context& ctx, int extendedCode) const {
    const int code = extendedCode & 0xFF;
    if ((code == SQLITE_INTERRUPT || code == SQLITE_BUSY) && ctx.IsDone()) {
      return ctx.Check().Err();
    }
    const Error failure = errors::Of(EngineError{code, extendedCode, sqlite3_errmsg(handle)});
    return code == SQLITE_CANTOPEN ? errors::Format("%s: %w", PathOf(database.DataSource), failure) : failure;
  }

  /// Compiles the first statement of `text` and removes it from there.
  Result<Compiled> CompileNext(const Context& ctx, std::string_view& text) {
    if (text.empty()) {
      return std::make_shared<CompiledStatement>(nullptr);
    }
    if (text.size() > INT_MAX) {
      return errors::New("sql: the statement is too long");
    }
    sqlite3_stmt* statement = nullptr;
    const char* rest = nullptr;
    const int code = Watching(
        ctx, [&] { return sqlite3_prepare_v2(handle, text.data(), static_cast<int>(text.size()), &statement, &rest); });
    if (code != SQLITE_OK) {
      return Failure(ctx, code);
    }
    text.remove_prefix(rest - text.data());
    return std::make_shared<CompiledStatement>(statement);
  }

  /// The one statement of `text`, kept for the next time: compiling costs more than running most of them.
  Result<Compiled> CompileOnce(const Context& ctx, std::string_view text) {
    if (const Compiled* known = cache.Find(text)) {
      return *known;
    }
    std::string_view rest = text;
    Compiled statement = TRY(CompileNext(ctx, rest));
    if (TRY(CompileNext(ctx, rest))->Handle != nullptr) {
      return errors::New("sql: a query, or a text with arguments, must be a single statement");
    }
    cache.Add(text, statement);
    return statement;
  }

  /// A write that is interrupted, or finds the disk full, takes its whole transaction with it.
  bool WasAborted() const { return inTransaction && sqlite3_get_autocommit(handle) != 0; }

  /// All that comes before a statement's first step.
  Result<> MakeReady(const Context& ctx, const Compiled& statement, Args args, sqlite3_destructor_type ownership) {
    if (WasAborted()) {
      return abortCause ? errors::Format("%w: %w", Error(ErrTxAborted), *abortCause) : ErrTxAborted;
    }
    TRY(driver::CheckArgumentCount(sqlite3_bind_parameter_count(statement->Handle), args));
    TRY(driver::RefuseSpecialArguments(args));
    if (const int code = Bind(statement->Handle, args, ownership); code != SQLITE_OK) {
      return Failure(ctx, code);
    }
    // BEGIN IMMEDIATE counts as a write.
    return sqlite3_stmt_readonly(statement->Handle) != 0 ? Result<>() : BeginTurn(ctx);
  }

  Result<> BeginTurn(const Context& ctx) {
    if (inTransaction && readOnly) {
      return errors::New("sql: cannot write in a read-only transaction");
    }
    // One who is reading already must not wait: the writer ahead would outdate what it has read, or wait for it in
    // turn.
    if (!turn && sqlite3_txn_state(handle, nullptr) == SQLITE_TXN_NONE) {
      turn = TRY(database.Writers.Enter(ctx));
    }
    return {};
  }

  void EndTurn(const Context& ctx) {
    const WriterQueue::Turn ending = std::move(turn);
    if (const int logPages = std::exchange(committedLogPages, 0); logPages > 0) {
      database.Checkpoints.AfterCommit(ctx, handle, logPages);
    }
  }

  Result<> Command(const Context& ctx, std::string_view text) {
    return Run(ctx, TRY(CompileOnce(ctx, text)), {}).Status();
  }

  Database& database;
  sqlite3* handle = nullptr;
  driver::StatementCache<Compiled> cache{MaxCachedStatements};
  WriterQueue::Turn turn;  ///< Held for as long as SQLite's write lock is.
  int committedLogPages = 0;
  const Context* watched = nullptr;
  Instant lockDeadline;
  bool inTransaction = false;
  bool readOnly = false;
  std::optional<Error> abortCause;
};

class Cursor final : public driver::Cursor {
 public:
  Cursor(Connection& connection, Context ctx, Compiled statement, bool hasFirstRow)
      : connection(connection),
        ctx(std::move(ctx)),
        statement(std::move(statement)),
        columns(this->statement->Columns()),
        firstStep(hasFirstRow) {}

  std::shared_ptr<const std::vector<Column>> Describe() override { return columns; }

  Result<bool> Next(std::span<Value> row) override {
    const bool found = firstStep ? *firstStep : TRY(connection.Step(ctx, statement));
    firstStep.reset();
    if (found) {
      ReadRow(statement->Handle, *columns, row);
    }
    return found;
  }

  Result<> Close() override { return connection.Reset(ctx, statement); }

 private:
  Connection& connection;
  const Context ctx;
  const Compiled statement;
  const std::shared_ptr<const std::vector<Column>> columns;
  std::optional<bool> firstStep;
};

class Statement final : public driver::Statement {
 public:
  Statement(Connection& connection, Compiled statement) : connection(connection), statement(std::move(statement)) {}

  Result<ExecResult> Exec(const Context& ctx, Args args) override { return connection.Run(ctx, statement, args); }

  Result<std::unique_ptr<driver::Cursor>> Query(const Context& ctx, Args args) override {
    return connection.Start(ctx, statement, args);
  }

 private:
  Connection& connection;
  const Compiled statement;
};

Result<std::unique_ptr<driver::Statement>> Connection::Prepare(const Context& ctx, std::string_view text) {
  Compiled statement = TRY(CompileOnce(ctx, text));
  return std::make_unique<Statement>(*this, std::move(statement));
}

Result<std::unique_ptr<driver::Cursor>> Connection::Start(const Context& ctx, const Compiled& statement, Args args) {
  TRY(MakeReady(ctx, statement, args, SQLITE_TRANSIENT));
  const bool hasFirstRow = TRY(Step(ctx, statement));
  return std::make_unique<Cursor>(*this, ctx, statement, hasFirstRow);
}

class Connector final : public driver::Connector {
 public:
  explicit Connector(std::string_view dataSource) : database(new Database{std::string(dataSource)}) {}

  Result<std::unique_ptr<driver::Connection>> Connect(const Context& ctx) const override {
    // With large caches, many connections would hold the same pages many times over.
    constexpr int MaxWithLargeCache = 8;
    auto connection = std::make_unique<Connection>(*database);
    TRY(connection->Open(ctx));
    if (database->ConnectionCount > MaxWithLargeCache) {
      TRY(connection->Exec(ctx, "PRAGMA cache_size = -1024", {}));
    }
    return connection;
  }

  const Zone& TimeZone() const override { return Zone::UTC(); }

 private:
  const std::unique_ptr<Database> database;
};

/// Runs a pragma that asks for the journal's mode or sets it, and returns the mode.
Result<std::string> JournalMode(const Context& ctx, driver::Connection& connection, std::string_view pragma) {
  const auto cursor = TRY(connection.Query(ctx, pragma, {}));
  Values row(cursor->Describe()->size());
  const Result<bool> found = cursor->Next(row);
  TRY(cursor->Close());
  TRY(found);
  return row.at(0).Text();
}

/// Returns whether the file has changed over.
Result<bool> SwitchToLog(const Context& ctx, Database& database) {
  Connection connection(database);
  TRY(connection.Open(ctx));
  const std::string before = TRY(JournalMode(ctx, connection, "PRAGMA journal_mode"));
  if (before == "wal" || before == "memory") {
    return false;
  }
  const std::string after = TRY(JournalMode(ctx, connection, "PRAGMA journal_mode = WAL"));
  if (after != "wal") {
    return errors::Format("the journal mode stays %q", after);
  }
  return true;
}

void Initialise() {
  static std::once_flag initialised;
  std::call_once(initialised, [] {
    // Counting memory takes one lock, shared by all connections, around every allocation.
    sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    sqlite3_initialize();
  });
}

}  // namespace

bool IsBusyOrLocked(const Error& error) {
  const auto* failure = error.As<EngineError>();
  return failure != nullptr && (failure->Code == Busy || failure->Code == Locked);
}

Result<> UseWriteAheadLog(const Context& ctx, std::string_view dataSource) {
  Initialise();
  Database database{std::string(dataSource)};
  if (!TRY(SwitchToLog(ctx, database))) {
    return {};
  }
  // Only now does it show whether the file system gives the log its shared memory. If not, the way back is open just
  // to a connection that has the file to itself from the start, and so needs none.
  const Result<> usable = Connection(database).Open(ctx, "BEGIN IMMEDIATE; ROLLBACK");
  if (usable || IsBusyOrLocked(usable.Err())) {
    return {};
  }
  TRY(Connection(database).Open(ctx, "PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = DELETE"));
  return usable;
}

void EnsureTemporaryFiles(const Context& ctx, std::string_view folder) {
  constexpr std::string_view WriteMegabyte =
      "PRAGMA cache_size = 1; CREATE TABLE filler (content); INSERT INTO filler VALUES (zeroblob(1048576))";
  Initialise();
  Database nameless{""};  // Such a database is a temporary file.
  if (!Connection(nameless).Open(ctx, WriteMegabyte) && !ctx.IsDone()) {
    // This sets `sqlite3_temp_directory` under the lock with which SQLite reads it. It fails if nobody may write there.
    const std::string quoted = text::ReplaceAll(folder, "'", "''");
    Connection(nameless).Open(ctx, text::Concat("PRAGMA temp_store_directory = '", quoted, "'")).Ignore();
  }
}

Result<std::unique_ptr<driver::Connector>> NewConnector(std::string_view dataSource) {
  Initialise();
  return std::make_unique<Connector>(dataSource);
}

}  // namespace lumeris::sql::sqlite
