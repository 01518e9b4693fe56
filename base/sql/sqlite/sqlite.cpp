#include "base/sql/sqlite/sqlite.h"

#include <algorithm>
#include <climits>
#include <map>
#include <mutex>
#include <utility>

#include "base/sql/sqlite/values.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

namespace lumeris::sql::sqlite {
namespace {

constexpr Duration BusyTimeout = 5s;
constexpr Duration BusyPauseStep = 250us;
constexpr Duration LongestBusyPause = 5ms;
constexpr int StepsBetweenContextChecks = 1000;
constexpr size_t MostCachedStatements = 64;
constexpr size_t LongestCachedText = 8192;

/// Null stands for a text without a statement.
using Compiled = std::shared_ptr<sqlite3_stmt>;

class Connection final : public driver::Connection {
 public:
  ~Connection() override { sqlite3_close_v2(handle); }

  Result<> Open(const std::string& dataSource) {
    constexpr int Flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX;
    if (const int code = sqlite3_open_v2(dataSource.c_str(), &handle, Flags, nullptr); code != SQLITE_OK) {
      return Failure(Context(), code);
    }
    sqlite3_extended_result_codes(handle, 1);
    sqlite3_busy_handler(handle, WaitForLock, this);
    sqlite3_progress_handler(handle, StepsBetweenContextChecks, ShouldInterrupt, this);
    // A scan of wide rows spends its time in one system call for each page, and SQLite's own pages are 4 KiB. This
    // touches no file: it is the size that a database gets if this connection is the first to write to it.
    return Exec(Context(), "PRAGMA page_size = 16384", {}).Status();
  }

  Result<ExecResult> Exec(const Context& ctx, std::string_view text, Args args) override {
    if (!args.empty()) {
      return Run(ctx, TRY(CompileOnce(ctx, text)), args);
    }
    ExecResult last;
    while (const Compiled statement = TRY(CompileNext(ctx, text))) {
      last = TRY(Run(ctx, statement, {}));
    }
    return last;
  }

  Result<std::unique_ptr<driver::Cursor>> Query(const Context& ctx, std::string_view text, Args args) override {
    return Start(ctx, TRY(CompileOnce(ctx, text)), args);
  }

  Result<std::unique_ptr<driver::Statement>> Prepare(const Context& ctx, std::string_view text) override;

  Result<> Begin(const Context& ctx, const TxOptions& options) override {
    TRY(Command(ctx, options.ReadOnly ? "BEGIN" : "BEGIN IMMEDIATE"));
    inTransaction = true;
    readOnly = options.ReadOnly;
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
    TRY(BindArguments(ctx, statement, args, SQLITE_STATIC));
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
    if (!statement) {
      return false;
    }
    const int code = Watching(ctx, [&] { return sqlite3_step(statement.get()); });
    if (code == SQLITE_ROW || code == SQLITE_DONE) {
      return code == SQLITE_ROW;
    }
    const Error failure = Failure(ctx, code);
    Reset(ctx, statement).Ignore();
    return failure;
  }

  /// Releases the statement's locks and arguments. Outside a transaction this commits one that was left half read.
  Result<> Reset(const Context& ctx, const Compiled& statement) {
    if (!statement) {
      return {};
    }
    const int code = Watching(ctx, [&] { return sqlite3_reset(statement.get()); });
    Result<> outcome = code == SQLITE_OK ? Result<>() : Failure(ctx, code);
    sqlite3_clear_bindings(statement.get());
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

  // In place of SQLite's own busy time-out, whose sleep no context can end.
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
    return errors::Of(EngineError{code, extendedCode, sqlite3_errmsg(handle)});
  }

  /// Compiles the first statement of `text` and removes it from there.
  Result<Compiled> CompileNext(const Context& ctx, std::string_view& text) {
    if (text.empty()) {
      return nullptr;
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
    return statement != nullptr ? Compiled(statement, sqlite3_finalize) : nullptr;
  }

  /// The one statement of `text`, kept for the next time: compiling costs more than running most of them.
  Result<Compiled> CompileOnce(const Context& ctx, std::string_view text) {
    if (const auto known = cache.find(text); known != cache.end()) {
      return known->second;
    }
    std::string_view rest = text;
    Compiled statement = TRY(CompileNext(ctx, rest));
    if (TRY(CompileNext(ctx, rest))) {
      return errors::New("sql: a query, or a text with arguments, must be a single statement");
    }
    if (text.size() <= LongestCachedText) {
      if (cache.size() >= MostCachedStatements) {
        cache.clear();
      }
      cache.emplace(text, statement);
    }
    return statement;
  }

  Result<> BindArguments(const Context& ctx, const Compiled& statement, Args args, sqlite3_destructor_type ownership) {
    // An interrupted write takes its whole transaction with it. What follows must not run outside of one.
    if (inTransaction && sqlite3_get_autocommit(handle) != 0) {
      return ErrTxAborted;
    }
    if (inTransaction && readOnly && sqlite3_stmt_readonly(statement.get()) == 0) {
      return errors::New("sql: cannot write in a read-only transaction");
    }
    TRY(driver::CheckArgumentCount(sqlite3_bind_parameter_count(statement.get()), args));
    if (const int code = Bind(statement.get(), args, ownership); code != SQLITE_OK) {
      return Failure(ctx, code);
    }
    return {};
  }

  Result<> Command(const Context& ctx, std::string_view text) {
    return Run(ctx, TRY(CompileOnce(ctx, text)), {}).Status();
  }

  sqlite3* handle = nullptr;
  std::map<std::string, Compiled, std::less<>> cache;
  const Context* watched = nullptr;
  Instant lockDeadline;
  bool inTransaction = false;
  bool readOnly = false;
};

class Cursor final : public driver::Cursor {
 public:
  Cursor(Connection& connection, Context ctx, Compiled statement, bool hasFirstRow)
      : connection(connection), ctx(std::move(ctx)), statement(std::move(statement)), firstStep(hasFirstRow) {}

  std::vector<Column> Describe() override {
    std::vector<Column> columns = DescribeColumns(statement.get());
    types.reserve(columns.size());
    for (const Column& column : columns) {
      types.push_back(column.Scan);
    }
    return columns;
  }

  Result<bool> Next(std::span<Value> row) override {
    const bool found = firstStep ? *firstStep : TRY(connection.Step(ctx, statement));
    firstStep.reset();
    if (found) {
      ReadRow(statement.get(), types, row);
    }
    return found;
  }

  Result<> Close() override { return connection.Reset(ctx, statement); }

 private:
  Connection& connection;
  const Context ctx;
  const Compiled statement;
  std::optional<bool> firstStep;
  std::vector<ScanType> types;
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
  TRY(BindArguments(ctx, statement, args, SQLITE_TRANSIENT));
  const bool hasFirstRow = TRY(Step(ctx, statement));
  return std::make_unique<Cursor>(*this, ctx, statement, hasFirstRow);
}

class Connector final : public driver::Connector {
 public:
  explicit Connector(std::string_view dataSource) : dataSource(dataSource) {}

  Result<std::unique_ptr<driver::Connection>> Connect(const Context&) const override {
    auto connection = std::make_unique<Connection>();
    TRY(connection->Open(dataSource));
    return connection;
  }

  const Zone& TimeZone() const override { return Zone::UTC(); }

 private:
  const std::string dataSource;
};

}  // namespace

bool IsBusyOrLocked(const Error& error) {
  const auto* failure = error.As<EngineError>();
  return failure != nullptr && (failure->Code == Busy || failure->Code == Locked);
}

Result<std::unique_ptr<driver::Connector>> NewConnector(std::string_view dataSource) {
  static std::once_flag initialised;
  std::call_once(initialised, [] {
    // Counting memory takes one lock, shared by all connections, around every allocation.
    sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    sqlite3_initialize();
  });
  return std::make_unique<Connector>(dataSource);
}

}  // namespace lumeris::sql::sqlite
