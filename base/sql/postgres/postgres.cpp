/*
 * Runs statements on a libpq connection without blocking calls: a text goes out through one of the
 * PQsend functions, the link flushes it, and the replies are then received until none is left. A
 * connection shares its single link with its cursors and prepared statements, so a cursor has to
 * be read to its end or closed before anything else is sent. The connector parses the data source
 * once and opens connections from the stored options. Prepared statements are freed late: the
 * destructor hands the name to the connection, and the next `Prepare` deallocates it.
 */
#include "base/sql/postgres/postgres.h"

#include <utility>

#include "base/net/network.h"
#include "base/sql/postgres/link.h"
#include "base/sql/postgres/values.h"
#include "base/text/numbers.h"

namespace lumeris::sql::postgres {
namespace {

// The copy gives libpq the terminated string it needs. A zero byte within would end the statement
// early, and the server would run only the part before it.
Result<std::string> Terminated(std::string_view text) {
  if (text.contains('\0')) {
    return errors::New("postgres: a statement cannot hold a zero byte");
  }
  return std::string(text);
}

Result<> SendWithArguments(const Context& ctx, Link& link, std::string_view text, Args args) {
  const std::string statement = TRY(Terminated(text));
  const Parameters parameters = TRY(EncodeArguments(link.Handle(), text, args));
  // The last 0 asks for results as text, which `ReadRow` relies on. The parameters point into
  // `args` and into themselves, so both must live until the PQsend call has put them into libpq's
  // buffer.
  return link.Flush(
      ctx, PQsendQueryParams(link.Handle(), statement.c_str(), static_cast<int>(args.size()), parameters.Types.data(),
                             parameters.Pointers.data(), parameters.Lengths.data(), parameters.Formats.data(), 0));
}

/// The only way of sending that takes several statements at once.
Result<> SendPlain(const Context& ctx, Link& link, std::string_view text) {
  const std::string statements = TRY(Terminated(text));
  return link.Flush(ctx, PQsendQuery(link.Handle(), statements.c_str()));
}

Result<ExecResult> FinishExec(const Context& ctx, Link& link) {
  const Reply last = TRY(link.ReceiveLast(ctx));
  // After several statements in one text, the count is that of the last one alone.
  return ExecResult{.RowsAffected = text::ParseIntClamped(PQcmdTuples(last.get()))};
}

/// Takes the rows one at a time, so that a large result is never in memory as a whole.
class Cursor final : public driver::Cursor {
 public:
  // Must follow the sending directly: libpq accepts single-row mode only before the first reply is
  // fetched. Fetching that reply here makes a refused query fail at once rather than at the first
  // `Next`, and gives `Describe` its columns.
  static Result<std::unique_ptr<driver::Cursor>> Open(const Context& ctx, Link& link) {
    PQsetSingleRowMode(link.Handle());
    Reply first = TRY(link.Receive(ctx));
    return std::make_unique<Cursor>(link, ctx, std::move(first));
  }

  Cursor(Link& link, Context ctx, Reply first) : link(link), ctx(std::move(ctx)), first(std::move(first)) {}

  // Works only before the first `Next`, which takes `first` away. A result without rows still has
  // its columns, for its closing reply carries them.
  std::shared_ptr<const std::vector<Column>> Describe() override {
    return std::make_shared<const std::vector<Column>>(DescribeColumns(first.get()));
  }

  // The first call uses the reply that `Open` fetched, later ones ask the link. Two rows come as
  // two replies with PGRES_SINGLE_TUPLE and an empty closing one, so the calls give true, true,
  // false.
  Result<bool> Next(std::span<Value> row) override {
    Reply reply = std::move(first);
    if (!reply) {
      reply = TRY(link.Receive(ctx));
    }
    if (PQresultStatus(reply.get()) != PGRES_SINGLE_TUPLE) {
      return false;
    }
    ReadRow(reply.get(), row);
    return true;
  }

  // Receives whatever rows are left, so that the link is free for the next statement. An error
  // that the server reports after the last row read surfaces here.
  Result<> Close() override { return link.ReceiveLast(ctx).Status(); }

 private:
  // Belongs to the connection, which must outlive the cursor.
  Link& link;
  const Context ctx;
  Reply first;
};

class Connection final : public driver::Connection {
 public:
  Result<> Open(const Context& ctx, const Options& options) {
    TRY(link.Connect(ctx, options));
    const char* dateStyle = PQparameterStatus(link.Handle(), "DateStyle");
    // Dates arrive as text and are parsed from the ISO form. The setting also names the field
    // order, as in "ISO, MDY", hence the comparison of the beginning only.
    if (dateStyle != nullptr && !std::string_view(dateStyle).starts_with("ISO")) {
      TRY(Exec(ctx, "SET DateStyle TO ISO", {}));
    }
    // Behind a pooler these settings are the client's own, and DISCARD brings back the server's.
    for (const char* setting : {"client_encoding", "DateStyle"}) {
      // Read after the SET above, so the new DateStyle is the one recorded. The text then becomes,
      // for example, "RESET ROLE; SET client_encoding TO 'UTF8'; SET DateStyle TO 'ISO, MDY'".
      if (const char* value = PQparameterStatus(link.Handle(), setting)) {
        afterDiscard += text::Format("; SET %s TO '%s'", setting, value);
      }
    }
    return {};
  }

  Result<ExecResult> Exec(const Context& ctx, std::string_view text, Args args) override {
    // Without arguments the text may hold several statements; with arguments the server accepts
    // just one.
    TRY(args.empty() ? SendPlain(ctx, link, text) : SendWithArguments(ctx, link, text, args));
    return FinishExec(ctx, link);
  }

  Result<std::unique_ptr<driver::Cursor>> Query(const Context& ctx, std::string_view text, Args args) override {
    // Sent this way even without arguments, so a query is limited to a single statement.
    TRY(SendWithArguments(ctx, link, text, args));
    return Cursor::Open(ctx, link);
  }

  Result<std::unique_ptr<driver::Statement>> Prepare(const Context& ctx, std::string_view text) override;

  Result<> Begin(const Context& ctx, const TxOptions& options) override {
    TRY(driver::RefuseIsolationLevels(options));
    // REPEATABLE READ lets all queries of a read-only transaction see the same snapshot.
    return Exec(ctx, options.ReadOnly ? "BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY" : "BEGIN", {}).Status();
  }

  Result<> Commit(const Context& ctx) override {
    // The server would take a COMMIT, roll back, and report no error.
    if (PQtransactionStatus(link.Handle()) == PQTRANS_INERROR) {
      // Nothing is sent, so the failed transaction stays open until `Rollback`.
      return ErrTxAborted;
    }
    return Exec(ctx, "COMMIT", {}).Status();
  }

  Result<> Rollback(const Context& ctx) override { return Exec(ctx, "ROLLBACK", {}).Status(); }

  bool IsBroken() const override { return link.IsBroken(); }
  bool IsStillConnected() override { return link.IsStillConnected(); }
  Result<> ClearSession(const Context& ctx) override {
    // Alone, for several statements at once are a transaction, in which it is refused.
    TRY(Exec(ctx, "DISCARD ALL", {}));
    // DISCARD ALL has already dropped the prepared statements. Were the names kept, the next
    // `Prepare` would try to deallocate statements that no longer exist, and fail.
    abandonedNames.clear();
    return Exec(ctx, afterDiscard, {}).Status();
  }
  // A failed transaction counts as open, and so does the unknown state of a lost connection.
  bool HasOpenTransaction() const override { return PQtransactionStatus(link.Handle()) != PQTRANS_IDLE; }

 private:
  friend class Statement;

  /// A statement's destructor must not wait for the server, so it only leaves its name here.
  Result<> DeallocateAbandoned(const Context& ctx) {
    // A name is removed only after its DEALLOCATE has succeeded, so after a failure the next
    // `Prepare` tries it again.
    for (; !abandonedNames.empty(); abandonedNames.pop_back()) {
      TRY(Exec(ctx, "DEALLOCATE " + abandonedNames.back(), {}));
    }
    return {};
  }

  Link link;
  std::string afterDiscard = "RESET ROLE";
  int64_t statementsPrepared = 0;
  std::vector<std::string> abandonedNames;
};

// Must not outlive its connection, since even the destructor writes to it.
class Statement final : public driver::Statement {
 public:
  Statement(Connection& connection, std::string name, std::string_view text)
      : connection(connection), name(std::move(name)), text(text) {}
  ~Statement() override { connection.abandonedNames.push_back(name); }

  Result<ExecResult> Exec(const Context& ctx, Args args) override {
    TRY(Send(ctx, args));
    return FinishExec(ctx, connection.link);
  }

  Result<std::unique_ptr<driver::Cursor>> Query(const Context& ctx, Args args) override {
    TRY(Send(ctx, args));
    return Cursor::Open(ctx, connection.link);
  }

 private:
  Result<> Send(const Context& ctx, Args args) {
    Link& link = connection.link;
    // The types in `parameters` go unused, because the server settled them when the statement was
    // prepared. A large number is therefore not declared as INT8 here, as it is in a statement
    // without a name.
    const Parameters parameters = TRY(EncodeArguments(link.Handle(), text, args));
    return link.Flush(
        ctx, PQsendQueryPrepared(link.Handle(), name.c_str(), static_cast<int>(args.size()), parameters.Pointers.data(),
                                 parameters.Lengths.data(), parameters.Formats.data(), 0));
  }

  Connection& connection;
  const std::string name;
  const std::string text;
};

Result<std::unique_ptr<driver::Statement>> Connection::Prepare(const Context& ctx, std::string_view text) {
  TRY(DeallocateAbandoned(ctx));
  const std::string statement = TRY(Terminated(text));
  // The counter only rises, so a name is not reused within the connection, even after a failed
  // attempt. The first is "statement_1".
  std::string name = text::Format("statement_%d", ++statementsPrepared);
  // No types are declared, which leaves the server to infer each from its place in the statement.
  TRY(link.Flush(ctx, PQsendPrepare(link.Handle(), name.c_str(), statement.c_str(), 0, nullptr)));
  TRY(link.ReceiveLast(ctx));
  return std::make_unique<Statement>(*this, std::move(name), text);
}

class Connector final : public driver::Connector {
 public:
  explicit Connector(Options options) : options(std::move(options)) {}

  Result<std::unique_ptr<driver::Connection>> Connect(const Context& ctx) const override {
    auto connection = std::make_unique<Connection>();
    TRY(connection->Open(ctx, options));
    return connection;
  }

  // The same zone in which `EncodeArguments` writes times.
  const Zone& TimeZone() const override { return Zone::Local(); }

 private:
  const Options options;
};

}  // namespace

Result<std::unique_ptr<driver::Connector>> NewConnector(std::string_view dataSource) {
  Options options = TRY(ParseOptions(dataSource));
  // try_emplace keeps what the data source sets itself. An encoding other than UTF8 also relaxes
  // the check in `ServerTakes`.
  options.try_emplace("client_encoding", "UTF8");
  options.try_emplace("keepalives_idle", text::FormatInt(net::DefaultKeepAlive / 1s));
  return std::make_unique<Connector>(std::move(options));
}

}  // namespace lumeris::sql::postgres
