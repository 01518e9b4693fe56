#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/sql/driver.h"
#include "pellow/arguments.h"
#include "pellow/requests.h"
#include "pellow/session.h"
#include "pellow/tokens.h"

namespace lumeris::pellow {

/// The caller's variables that the answer to one request writes.
class Destinations final : public Outputs {
 public:
  Result<> Assign(std::string_view name, const sql::Value& value) override;

  std::map<std::string, records::Ref, std::less<>> Variables;
  int32_t* ReturnStatus = nullptr;
};

/// What the answer to a request has told, apart from its rows.
struct Summary {
  int64_t RowsAffected = 0;
  int64_t LastCount = 0;  ///< Of the last statement, without what triggers and procedures have counted.
  std::shared_ptr<const Columns> FirstColumns;  ///< Null when there was no result.
};

/// One connection. What a request needs beyond the pool's contract is here: statements with a notification, and bulk
/// loads (bulk.h).
class Conn final : public sql::driver::Connection {
 public:
  /// `sessionInitSQL` runs at each reset. With `processQueryText` the placeholders ?, $1, :1 and :name are rewritten as
  /// the server's own.
  Conn(std::unique_ptr<pellow::Session> session, std::string sessionInitSQL, bool processQueryText);

  Result<sql::ExecResult> Exec(const Context& ctx, std::string_view text, sql::Args args) override;
  Result<std::unique_ptr<sql::driver::Cursor>> Query(const Context& ctx, std::string_view text,
                                                     sql::Args args) override;
  /// Sends nothing: the server keeps no statements.
  Result<std::unique_ptr<sql::driver::Statement>> Prepare(const Context& ctx, std::string_view text) override;

  Result<> Begin(const Context& ctx, const sql::TxOptions& options) override;
  Result<> Commit(const Context& ctx) override;
  Result<> Rollback(const Context& ctx) override;

  Result<> Ping(const Context& ctx) override;

  bool IsBroken() const override { return session->Broken; }
  bool IsStillConnected() override;
  Result<> ResetSession(const Context& ctx) override;
  /// True also in the middle of a bulk load, which nobody can end any more.
  bool HasOpenTransaction() const override { return session->Transaction != 0 || isLoading; }

  // For the classes that send requests on this connection.

  pellow::Session& Session() { return *session; }
  bool IsInTransaction() const { return inTransaction; }
  /// Until `EndLoad`, the connection belongs to a bulk load and refuses requests.
  void BeginLoad() { isLoading = true; }
  void EndLoad() { isLoading = false; }
  /// Whether a request can be sent.
  Result<> CheckReady() const;
  /// The descriptor of the open transaction, which begins every request.
  HeaderStruct TransactionHeader() const;
  /// Whether the next request must reset the session. Asked right before it is sent.
  bool TakeReset() { return std::exchange(resetSession, false); }
  /// Gives the connection up when a request could not be sent; `failure` begins the error.
  Result<> CheckSent(const Result<>& sent, std::string_view request, std::string_view failure);
  /// Reads an answer to its end, and drops its rows.
  Result<Summary> ReadToEnd(const Context& ctx, Destinations* destinations = nullptr);
  /// For every error of reading an answer: gives the connection up unless it can still be used.
  Error CheckBadConn(const Error& error);

 private:
  enum class TransactionRequest : uint16_t { Begin = 5, Commit = 7, Rollback = 8 };

  /// `body` follows the type of the request.
  Result<> RunTransactionRequest(const Context& ctx, TransactionRequest type, std::string_view body,
                                 std::string_view name, std::string_view failure);

  const std::unique_ptr<pellow::Session> session;
  const std::string sessionInitSQL;
  const bool processQueryText;
  bool resetSession = false;
  bool isLoading = false;
  bool inTransaction = false;  ///< Between `Begin` and the end, whatever the server has done to the transaction.
};

/// A text that is sent anew with each call: as a batch without arguments, else with sp_executesql, or as a call of the
/// procedure whose name it is.
class Stmt final : public sql::driver::Statement {
 public:
  /// Without a count of parameters any number is taken.
  Stmt(Conn& conn, std::string text, std::optional<int64_t> paramCount = std::nullopt)
      : conn(conn), text(std::move(text)), paramCount(paramCount) {}

  /// Executes it without arguments.
  Result<Summary> Run(const Context& ctx);
  Result<sql::ExecResult> Exec(const Context& ctx, sql::Args args) override;
  Result<std::unique_ptr<sql::driver::Cursor>> Query(const Context& ctx, sql::Args args) override;

  /// Has the server tell when what the statement reads changes.
  void SetQueryNotification(std::string id, std::string options, Duration timeout);

 private:
  Result<> Send(const Context& ctx, sql::Args args, Destinations& destinations);
  void Log(sql::Args args) const;
  Result<std::vector<Param>> MakeParams(sql::Args args, bool isProc, Destinations& destinations) const;

  Conn& conn;
  const std::string text;
  const std::optional<int64_t> paramCount;
  std::optional<QueryNotifHdr> notification;
};

}  // namespace lumeris::pellow
