#include "base/sql/mysql/mysql.h"

#include <errmsg.h>
#include <mysqld_error.h>

#include <limits>
#include <utility>

#include "base/sql/mysql/link.h"
#include "base/sql/mysql/values.h"
#include "base/sql/statement_cache.h"
#include "base/text/strings.h"

namespace lumeris::sql::mysql {
namespace {

/// For one connection. As it is shipped, a server takes 151 connections, and 16,382 statements from all of them.
constexpr size_t MaxCachedStatements = 100;

constexpr errors::Named ErrColumnsChanged{"mysql: the columns of a statement have changed since it was prepared"};

bool IsSelect(std::string_view statement) {
  constexpr std::string_view Verb = "SELECT";
  return text::AsciiEqualFold(text::TrimSpace(statement).substr(0, Verb.size()), Verb);
}

const Zone& ZoneOf(const DataSource& source) {
  return source.Location != nullptr ? *source.Location : Zone::Local();
}

std::string SessionSetup(const DataSource& source) {
  std::string setup = "SET NAMES " + source.Charset;
  if (!source.Collation.empty()) {
    setup += " COLLATE " + source.Collation;
  }
  // Otherwise MariaDB refuses to lock a row that has changed since the transaction's first reading. Versions without
  // that, and MySQL, skip the comment.
  setup += " /*M!110602 , innodb_snapshot_isolation=0 */";
  for (const auto& [name, expression] : source.Variables) {
    setup += text::Format(", %s=%s", name, expression);
  }
  return setup;
}

/// The session's database and role, in letters that need no quoting. Each server skips the comments for the others.
constexpr std::string_view Whereabouts =
    "CONCAT(IFNULL(HEX(DATABASE()), '-') /*!80000 , '/', HEX(CURRENT_ROLE()) */"
    " /*M!100005 , '/', IFNULL(HEX(CURRENT_ROLE()), '-') */)";

/// The time limit for statements that MariaDB gives the session because of its account; null where it is the server's,
/// which a reset session takes over by itself. MySQL skips the comments.
constexpr std::string_view OwnStatementTime =
    "NULLIF(0e0 /*M!100101 + @@max_statement_time */, 0e0 /*M!100101 + @@GLOBAL.max_statement_time */)";

/// Shared between a prepared statement and its cursor, either of which may go first.
using Prepared = std::shared_ptr<MYSQL_STMT>;

/// Reads past all that the server still has to send. A stored procedure answers with several results.
Result<> DropResults(const Context& ctx, Link& link, MYSQL_STMT* statement) {
  while (!link.IsBroken()) {
    // Some versions of the library refuse to free a result that has no columns.
    if (mysql_stmt_field_count(statement) != 0 &&
        TRY(link.Call(ctx, mysql_stmt_free_result_start, mysql_stmt_free_result_cont, statement)) != 0) {
      return link.Failure(statement);
    }
    if (mysql_stmt_more_results(statement) == 0) {
      return {};
    }
    if (TRY(link.Call(ctx, mysql_stmt_next_result_start, mysql_stmt_next_result_cont, statement)) > 0) {
      return link.Failure(statement);
    }
  }
  return ErrBadConnection;
}

/// Takes the rows one at a time, so that a large result is never in memory as a whole.
class Cursor final : public driver::Cursor {
 public:
  Cursor(Link& link, Context ctx, Prepared statement, bool parseTime)
      : link(link), ctx(std::move(ctx)), statement(std::move(statement)), buffer(this->statement.get(), parseTime) {}

  Result<> Open() {
    if (!buffer.Bind()) {
      return link.Failure(statement.get());
    }
    firstFetch = !buffer.Columns()->empty() && TRY(Fetch());
    return {};
  }

  std::shared_ptr<const std::vector<Column>> Describe() override { return buffer.Columns(); }

  Result<bool> Next(std::span<Value> row) override {
    const bool found = firstFetch ? *firstFetch : TRY(Fetch());
    firstFetch.reset();
    if (found && !buffer.Read(row)) {
      return link.Failure(statement.get());
    }
    return found;
  }

  Result<> Close() override { return DropResults(ctx, link, statement.get()); }

 private:
  Result<bool> Fetch() {
    TRY(link.CheckInTime(ctx));
    const int outcome = TRY(link.Call(ctx, mysql_stmt_fetch_start, mysql_stmt_fetch_cont, statement.get()));
    if (outcome == 1) {
      return link.Failure(statement.get());
    }
    return outcome != MYSQL_NO_DATA;
  }

  Link& link;
  const Context ctx;
  const Prepared statement;
  RowBuffer buffer;
  std::optional<bool> firstFetch;
};

class Statement final : public driver::Statement {
 public:
  Statement(Link& link, const DataSource& source, Prepared statement)
      : link(link), source(source), statement(std::move(statement)) {}

  Result<ExecResult> Exec(const Context& ctx, Args args) override {
    TRY(Execute(ctx, args));
    ExecResult result{.LastInsertId = static_cast<int64_t>(mysql_stmt_insert_id(statement.get()))};
    if (mysql_stmt_field_count(statement.get()) == 0) {
      result.RowsAffected = static_cast<int64_t>(mysql_stmt_affected_rows(statement.get()));
    } else if (TRY(link.Call(ctx, mysql_stmt_store_result_start, mysql_stmt_store_result_cont, statement.get())) != 0) {
      return link.Failure(statement.get());
    }
    TRY(DropResults(ctx, link, statement.get()));
    return result;
  }

  Result<std::unique_ptr<driver::Cursor>> Query(const Context& ctx, Args args) override {
    TRY(Execute(ctx, args));
    auto cursor = std::make_unique<Cursor>(link, ctx, statement, source.ParseTime);
    TRY(cursor->Open());
    return cursor;
  }

 private:
  Result<> Execute(const Context& ctx, Args args) {
    TRY(link.CheckNotAborted());
    TRY(driver::CheckArgumentCount(mysql_stmt_param_count(statement.get()), args));
    TRY(driver::RefuseSpecialArguments(args));
    Parameters parameters(args, ZoneOf(source));
    if ((!args.empty() && mysql_stmt_bind_param(statement.get(), parameters.Bindings()) != 0) ||
        TRY(link.Call(ctx, mysql_stmt_execute_start, mysql_stmt_execute_cont, statement.get())) != 0) {
      if (mysql_stmt_errno(statement.get()) == CR_NEW_STMT_METADATA) {
        TRY(DropResults(ctx, link, statement.get()));
        return ErrColumnsChanged;
      }
      return link.Failure(statement.get());
    }
    return {};
  }

  Link& link;
  const DataSource& source;
  const Prepared statement;
};

class Connection final : public driver::Connection {
 public:
  Connection(std::unique_ptr<Link> link, const DataSource& source) : link(std::move(link)), source(source) {}

  Result<ExecResult> Exec(const Context& ctx, std::string_view text, Args args) override {
    if (args.empty()) {
      // It may change the default database or the SQL mode, and a prepared statement would keep the old ones.
      cache.Clear();
      return link->Run(ctx, text);
    }
    return RunPrepared(ctx, text, args, &driver::Statement::Exec);
  }

  // Prepared even without arguments, for only such statements answer with typed values.
  Result<std::unique_ptr<driver::Cursor>> Query(const Context& ctx, std::string_view text, Args args) override {
    auto cursor = RunPrepared(ctx, text, args, &driver::Statement::Query);
    // Somebody else has altered a table. The statement has run by then, so only a reading can be repeated.
    if (cursor.Is(ErrColumnsChanged) && IsSelect(text)) {
      return RunPrepared(ctx, text, args, &driver::Statement::Query);
    }
    return cursor;
  }

  Result<std::unique_ptr<driver::Statement>> Prepare(const Context& ctx, std::string_view text) override {
    MYSQL_STMT* handle = mysql_stmt_init(link->Handle());
    if (handle == nullptr) {
      return link->Failure();
    }
    Prepared statement(handle, mysql_stmt_close);
    const char* start = text.empty() ? "" : text.data();
    if (TRY(link->Call(ctx, mysql_stmt_prepare_start, mysql_stmt_prepare_cont, handle, start, text.size())) != 0) {
      return link->Failure(handle);
    }
    return std::make_unique<Statement>(*link, source, std::move(statement));
  }

  Result<> Begin(const Context& ctx, const TxOptions& options) override {
    TRY(driver::RefuseIsolationLevels(options));
    TRY(link->Run(ctx, options.ReadOnly ? "START TRANSACTION READ ONLY" : "START TRANSACTION"));
    link->SetInTransaction(true);
    return {};
  }

  Result<> Commit(const Context& ctx) override {
    TRY(link->Run(ctx, "COMMIT"));
    link->SetInTransaction(false);
    return {};
  }

  Result<> Rollback(const Context& ctx) override {
    link->SetInTransaction(false);
    return link->Run(ctx, "ROLLBACK").Status();
  }

  bool IsBroken() const override { return link->IsBroken(); }
  bool IsStillConnected() override { return link->IsStillConnected(); }

  // If the server refuses this query, the connection can't be cleared and is closed after its first use.
  Result<> RememberSession(const Context& ctx) override {
    const Result<Values> answer = FirstRow(
        ctx, text::Format("SELECT IFNULL(@@GLOBAL.init_connect, '') <> '', %s, %s", OwnStatementTime, Whereabouts));
    if (answer) {
      renewal = RenewalOf(*answer);
    }
    return answer || !link->IsBroken() ? Result<>() : answer.Err();
  }

  Result<> ClearSession(const Context& ctx) override {
    if (!renewal) {
      return errors::New("mysql: a cleared session would not be like a new one");
    }
    TRY(link->ResetSession(ctx));
    cache.Clear();
    return link->Run(ctx, *renewal).Status();
  }

  bool HasOpenTransaction() const override { return (link->Handle()->server_status & SERVER_STATUS_IN_TRANS) != 0; }

 private:
  using Kept = std::shared_ptr<driver::Statement>;

  template <class T>
  Result<T> RunPrepared(const Context& ctx, std::string_view text, Args args,
                        Result<T> (driver::Statement::*run)(const Context&, Args)) {
    const Kept statement = TRY(PrepareOnce(ctx, text));
    Result<T> outcome = (*statement.*run)(ctx, args);
    if (!outcome.Ok()) {
      cache.Remove(text);  // Some refusals last until it is prepared anew.
    }
    return outcome;
  }

  /// Preparing costs a round trip of its own.
  Result<Kept> PrepareOnce(const Context& ctx, std::string_view text) {
    if (const Kept* known = cache.Find(text)) {
      return *known;
    }
    auto prepared = Prepare(ctx, text);
    if (!prepared && IsOutOfStatements(prepared.Err())) {
      cache.Clear();
      prepared = Prepare(ctx, text);
    }
    Kept statement = TRY(std::move(prepared));
    cache.Add(text, statement);
    return statement;
  }

  Result<Values> FirstRow(const Context& ctx, std::string_view query) {
    const auto cursor = TRY(Query(ctx, query, {}));
    Values row(cursor->Describe()->size());
    TRY(cursor->Next(row));
    TRY(cursor->Close());
    return row;
  }

  /// The statement that makes a reset session like the new one that gave these answers, and fails if its database or
  /// role is another. Nothing if the server runs statements of its own in new sessions.
  std::optional<std::string> RenewalOf(const Values& answers) const {
    if (answers[0] != Value(0)) {
      return std::nullopt;
    }
    std::string setup = SessionSetup(source);
    if (!answers[1].IsNull()) {
      setup += text::Format(", max_statement_time=%s", answers[1].String());
    }
    // The sum is out of range, and the statement fails, if the database or role is another. A query of its own would
    // cost accounts that may run only so many statements in an hour.
    constexpr int64_t Most = std::numeric_limits<int64_t>::max();
    return setup + text::Format(", @moved=NULLIF(%d + (%s <> '%s'), %d)", Most, Whereabouts, answers[2].Text(), Most);
  }

  static bool IsOutOfStatements(const Error& error) {
    const auto* refusal = error.As<ServerError>();
    return refusal != nullptr && refusal->Number == ER_MAX_PREPARED_STMT_COUNT_REACHED;
  }

  const std::unique_ptr<Link> link;
  const DataSource& source;
  driver::StatementCache<Kept> cache{MaxCachedStatements};
  std::optional<std::string> renewal;
};

class Connector final : public driver::Connector {
 public:
  explicit Connector(Target target) : target(std::move(target)) {}

  Result<std::unique_ptr<driver::Connection>> Connect(const Context& ctx) const override {
    auto link = TRY(Link::Connect(ctx, target));
    TRY(link->Run(ctx, SessionSetup(target.Source)));
    return std::make_unique<Connection>(std::move(link), target.Source);
  }

  const Zone& TimeZone() const override { return ZoneOf(target.Source); }

 private:
  const Target target;
};

}  // namespace

Result<std::unique_ptr<driver::Connector>> NewConnector(std::string_view dataSource) {
  Target target;
  target.Source = TRY(ParseDataSource(dataSource));
  target.TLS = TRY(FindTLS(target.Source.TLS));
  return std::make_unique<Connector>(std::move(target));
}

}  // namespace lumeris::sql::mysql
