/*
 * Sends statements, procedure calls and transaction requests over one TDS session and turns the
 * replies into counts, rows or errors. `Conn` prepares a `Stmt`, whose `Send` writes a batch or a
 * remote procedure call; `ReadToEnd` or the cursor `Rows` then takes the reply apart token by
 * token. They share the session's buffer, so a reply must be dealt with before the next request
 * goes out. `CheckReady` comes before each request sent here, and a session that was given up
 * answers with `ErrBadConnection` from then on.
 */
#include "pellow/conn.h"

#include <algorithm>

#include "base/io/io.h"
#include "base/net/errors.h"
#include "base/sql/assign.h"
#include "base/text/byte_order.h"
#include "base/text/strings.h"
#include "base/text/utf16.h"
#include "pellow/bulk.h"
#include "pellow/query_text.h"

namespace lumeris::pellow {
namespace {

// The size counts bytes, not characters: "ab" gives 4. The parameter has no name, so sp_executesql
// takes it by its position.
Param MakeStrParam(std::string_view text) {
  std::string value = text::ToUTF16LE(text);
  const auto size = static_cast<int64_t>(value.size());
  return {.Type = {.Id = TypeID::NVarChar, .Size = size}, .Value = std::move(value)};
}

// Builds the list that sp_executesql expects beside the text, such as "@p1 int,@p2 bigint output".
// The names must already start with @.
Result<std::string> Declare(std::span<const Param> params) {
  std::string declarations;
  for (const Param& param : params) {
    const std::string type = TRY(MakeDecl(param.Type));
    const bool isOutput = (param.Flags & Param::ByReference) != 0;
    declarations += text::Concat(declarations.empty() ? "" : ",", param.Name, " ", type, isOutput ? " output" : "");
  }
  return declarations;
}

Result<> AppendParam(std::string& out, const Param& param) {
  TRY(AppendBVarChar(out, param.Name));
  out += static_cast<char>(param.Flags);
  AppendTypeInfo(out, param.Type);
  AppendValue(out, param.Type, param.Value);
  return {};
}

/// A call of the procedure, or of sp_executesql when the name is empty.
Result<std::string> MakeCall(std::span<const HeaderStruct> headers, std::string_view procedure,
                             std::span<const Param> params) {
  // Stands where the length of a name would be and announces a procedure's number instead, here 10
  // for sp_executesql.
  constexpr uint16_t ByNumber = 0xFFFF;
  constexpr uint16_t ExecuteSQL = 10;
  constexpr uint16_t NoOptions = 0;
  std::string call;
  AppendAllHeaders(call, headers);
  if (procedure.empty()) {
    text::AppendLittleEndian(call, ByNumber);
    text::AppendLittleEndian(call, ExecuteSQL);
  } else {
    TRY(AppendUsVarChar(call, procedure));
  }
  text::AppendLittleEndian(call, NoOptions);
  for (const Param& param : params) {
    TRY(AppendParam(call, param));
  }
  return call;
}

Result<> SendMessage(const Context& ctx, TdsBuffer& buffer, PacketType type, std::string_view message, bool reset) {
  buffer.BeginPacket(type, reset);
  TRY(buffer.Write(ctx, message));
  return buffer.FinishPacket(ctx);
}

// A cursor over the reply to a statement that has already been sent. The columns of the next
// result turn up while the current one is being read, so `hasNextColumns` holds the cursor there
// until `NextResultSet` takes them over.
class Rows final : public sql::driver::Cursor {
 public:
  explicit Rows(Conn& conn) : conn(conn) {}

  /// Reads up to the first columns, past the statements that give none.
  Result<> Open(const Context& ctx) {
    reader.emplace(ctx, conn.Session(), &Destinations);
    // No row can come before the first columns, so an empty span is enough. An error of a
    // statement ahead of them is returned here and thus fails the query itself.
    TRY(Read({}));
    NextResultSet();
    return {};
  }

  std::shared_ptr<const std::vector<sql::Column>> Describe() override {
    auto described = std::make_shared<std::vector<sql::Column>>();
    if (columns) {
      described->reserve(columns->size());
      for (const ColumnStruct& column : *columns) {
        sql::Column& last = described->emplace_back(DescribeType(column.Type));
        last.Name = column.ColName;
        last.Nullable = column.IsNullable();
      }
    }
    return described;
  }

  // At further columns this reads nothing more, however often it is called; otherwise rows of the
  // next result would pass for rows of this one.
  Result<bool> Next(std::span<sql::Value> row) override { return hasNextColumns ? false : Read(row); }
  bool HasNextResultSet() const override { return hasNextColumns; }

  void NextResultSet() override {
    columns = reader->Columns();
    hasNextColumns = false;
  }

  Result<> Close() override {
    reader.reset();
    return {};
  }

  // `Stmt::Send` fills this before `Open`. The variables are set as their tokens are read, so they
  // are complete only when the cursor has reached the end of the reply.
  pellow::Destinations Destinations;

 private:
  /// True when it has filled the row, false at the end or at further columns.
  Result<bool> Read(std::span<sql::Value> row) {
    while (true) {
      switch (TRY_OR(reader->Next(), conn.CheckBadConn(error))) {
        case Token::End:
          return false;
        case Token::Columns:
          hasNextColumns = true;
          return false;
        case Token::Row:
          TRY_OR(reader->ReadRow(row), conn.CheckBadConn(error));
          return true;
        case Token::Done:
          // A failed statement ends the reading with its error even when it has already given
          // rows.
          if (reader->Done().IsError()) {
            return reader->Done().GetError();
          }
          break;
        case Token::ReturnStatus:
          if (Destinations.ReturnStatus != nullptr) {
            *Destinations.ReturnStatus = reader->ReturnStatus();
          }
          break;
        default:
          break;
      }
    }
  }

  Conn& conn;
  std::optional<ResponseReader> reader;
  std::shared_ptr<const Columns> columns;  ///< Null when the statements have given no result.
  bool hasNextColumns = false;
};

Result<uint8_t> LevelByte(sql::IsolationLevel level) {
  using Level = sql::IsolationLevel;
  switch (level) {
    case Level::Default:
      return 0;
    case Level::ReadUncommitted:
      return 1;
    case Level::ReadCommitted:
      return 2;
    case Level::RepeatableRead:
      return 3;
    case Level::Serializable:
      return 4;
    case Level::Snapshot:
      return 5;
    case Level::WriteCommitted:
      return errors::New("the isolation level write committed is not supported");
    case Level::Linearizable:
      return errors::New("the isolation level linearizable is not supported");
  }
  // Reached only when a number that is none of the levels was cast to the enumeration.
  return errors::New("Isolation level is not supported or unknown");
}

}  // namespace

// A returned value that no argument asked for is dropped without an error. The names here are
// without @.
Result<> Destinations::Assign(std::string_view name, const sql::Value& value) {
  const auto found = Variables.find(name);
  return found != Variables.end() ? sql::ConvertAssign(found->second, value) : Result<>();
}

Conn::Conn(std::unique_ptr<pellow::Session> session, std::string sessionInitSQL, bool processQueryText)
    : session(std::move(session)), sessionInitSQL(std::move(sessionInitSQL)), processQueryText(processQueryText) {}

Result<sql::ExecResult> Conn::Exec(const Context& ctx, std::string_view text, sql::Args args) {
  return TRY(Prepare(ctx, text))->Exec(ctx, args);
}

// The statement is destroyed on return while the cursor lives on, which is why `Rows` refers to
// the connection and not to the statement.
Result<std::unique_ptr<sql::driver::Cursor>> Conn::Query(const Context& ctx, std::string_view text, sql::Args args) {
  return TRY(Prepare(ctx, text))->Query(ctx, args);
}

// Sends nothing to the server, so mistakes in the SQL show only when the statement runs. Without
// query processing the number of parameters is unknown and `Stmt` skips the check of the argument
// count.
Result<std::unique_ptr<sql::driver::Statement>> Conn::Prepare(const Context& /*ctx*/, std::string_view text) {
  TRY(CheckReady());
  if (IsCopyIn(text)) {
    return PrepareCopyIn(*this, text);
  }
  if (!processQueryText) {
    return std::make_unique<Stmt>(*this, std::string(text));
  }
  ParsedQuery parsed = ParseParams(text);
  return std::make_unique<Stmt>(*this, std::move(parsed.Text), parsed.ParameterCount);
}

Result<> Conn::Begin(const Context& ctx, const sql::TxOptions& options) {
  TRY(CheckReady());
  if (options.ReadOnly) {
    return errors::New("Read-only transactions are not supported");
  }
  const uint8_t level = TRY(LevelByte(options.Isolation));
  const char body[] = {static_cast<char>(level), '\0'};  // With an empty name.
  TRY(RunTransactionRequest(ctx, TransactionRequest::Begin, {body, sizeof(body)}, "BeginXact",
                            "Failed to send BeginXact"));
  // Set only once the server has agreed. From here on `CheckReady` takes a transaction number of 0
  // as a sign that the server has ended the transaction.
  inTransaction = true;
  return {};
}

Result<> Conn::Commit(const Context& ctx) {
  constexpr std::string_view NoNameNoFlags("\0\0", 2);
  // If the server has already ended the transaction, this fails with `ErrTxAborted` and
  // `inTransaction` stays set, so that statements are refused until the caller rolls back.
  TRY(RunTransactionRequest(ctx, TransactionRequest::Commit, NoNameNoFlags, "CommitXact", "Faild to send CommitXact"));
  inTransaction = false;
  return {};
}

Result<> Conn::Rollback(const Context& ctx) {
  constexpr std::string_view NoNameNoFlags("\0\0", 2);
  // Cleared before anything can fail. When the server has rolled back on its own, the number is
  // already 0: there is nothing to send, and the connection takes statements again.
  inTransaction = false;
  if (session->Transaction == 0) {
    return {};
  }
  return RunTransactionRequest(ctx, TransactionRequest::Rollback, NoNameNoFlags, "RollbackXact",
                               "Failed to send RollbackXact");
}

// Sends the headers, the two bytes of the request's type and its body, then reads the whole reply,
// which brings the session's transaction number up to date before the caller goes on.
Result<> Conn::RunTransactionRequest(const Context& ctx, TransactionRequest type, std::string_view body,
                                     std::string_view name, std::string_view failure) {
  TRY(CheckReady());
  std::string message;
  AppendAllHeaders(message, std::array{TransactionHeader()});
  text::AppendLittleEndian(message, static_cast<uint16_t>(type));
  message += body;
  TRY(CheckSent(SendMessage(ctx, session->Buffer, PacketType::TransactionManager, message, TakeReset()), name,
                failure));
  return ReadToEnd(ctx).Status();
}

Result<> Conn::Ping(const Context& ctx) {
  return Stmt(*this, "select 1;").Run(ctx).Status();
}

bool Conn::IsStillConnected() {
  // Between requests a server has nothing to say.
  char unexpected = 0;
  // Looks for a byte without waiting. Only "would block" counts as connected; data, the end of the
  // stream and other errors do not. A byte that was there is consumed, so the connection must not
  // be used after a false.
  const Result<size_t> read = session->Stream->ReadNow({&unexpected, 1});
  return !read && read.Err().Is(net::ErrWouldBlock);
}

Result<> Conn::ResetSession(const Context& ctx) {
  // Else the next request would take what came unasked for its own answer.
  if (session->Buffer.HasReadAhead()) {
    return sql::ErrBadConnection;
  }
  // Only noted here: the next request carries the reset, which saves a round trip. It is set ahead
  // of the initial SQL so that this SQL runs in the session already reset.
  resetSession = true;
  if (!sessionInitSQL.empty() && !Stmt(*this, sessionInitSQL).Run(ctx)) {
    return sql::ErrBadConnection;
  }
  return CheckReady();
}

// `inTransaction` is what the caller believes and `session->Transaction` what the server last
// said. They disagree when the server has rolled back by itself, for instance after a deadlock.
Result<> Conn::CheckReady() const {
  if (session->Broken) {
    return sql::ErrBadConnection;
  }
  if (isLoading) {
    return errors::New("mssql: a bulk load is under way on this connection");
  }
  // Further statements would be committed at once, although their caller may still roll back.
  return inTransaction && session->Transaction == 0 ? sql::ErrTxAborted : Result<>();
}

// The data are twelve bytes: eight for the transaction's number, 0 outside of one, and four for
// the count of requests.
HeaderStruct Conn::TransactionHeader() const {
  constexpr uint32_t OutstandingRequests = 1;
  HeaderStruct header{.HdrType = HeaderStruct::TransactionDescriptor};
  text::AppendLittleEndian(header.Data, session->Transaction);
  text::AppendLittleEndian(header.Data, OutstandingRequests);
  return header;
}

Result<> Conn::CheckSent(const Result<>& sent, std::string_view request, std::string_view failure) {
  if (sent) {
    return {};
  }
  if (session->Logs(LogErrors)) {
    session->Log.Printf("Failed to send %s with %v", request, sent.Err());
  }
  // Part of the message may have gone out, and the server would take the next request for its
  // continuation.
  session->GiveUp();
  return errors::Format("%s: %w", failure, sent.Err());
}

// Reads on after a failure, so that nothing of this reply is left for the next request. With a
// failure the caller gets the first error and no counts.
Result<Summary> Conn::ReadToEnd(const Context& ctx, Destinations* destinations) {
  ResponseReader reader(ctx, *session, destinations);
  Summary summary;
  std::optional<Error> failure;  // The first one. Statements that follow a failed one run nevertheless.
  while (true) {
    const Result<Token> token = reader.Next();
    if (!token) {
      // The loop is left only at `End`, so the reader has to arrive there after an error too.
      failure = failure ? failure : CheckBadConn(token.Err());
    } else if (*token == Token::End) {
      break;
    } else if (*token == Token::Done || *token == Token::DoneInProc) {
      const Done& done = reader.Done();
      // The error flag of a `DoneInProc` is passed over; only `Done` makes the request fail.
      if (done.IsError() && *token == Token::Done) {
        failure = failure ? failure : done.GetError();
      } else if ((done.Status & Done::Count) != 0) {
        // All counts are added, but `LastCount` takes those of `Done` alone: 5 in a `DoneInProc`
        // and then 1 in a `Done` give 6 rows affected and a last count of 1.
        summary.RowsAffected += static_cast<int64_t>(done.RowCount);
        summary.LastCount = *token == Token::Done ? static_cast<int64_t>(done.RowCount) : summary.LastCount;
      }
    } else if (*token == Token::Columns && !summary.FirstColumns) {
      summary.FirstColumns = reader.Columns();
    } else if (*token == Token::ReturnStatus && destinations != nullptr && destinations->ReturnStatus != nullptr) {
      *destinations->ReturnStatus = reader.ReturnStatus();
    }
  }
  if (failure) {
    return *failure;
  }
  return summary;
}

// The end of the stream means the server has closed the connection. After a timeout the reply may
// still arrive and would be taken for the answer to the next request, so the session is given up
// as well, but the caller still sees the timeout.
Error Conn::CheckBadConn(const Error& error) {
  if (error.Is(io::ErrEOF)) {
    session->GiveUp();
    return sql::ErrBadConnection;
  }
  if (net::IsTimeout(error)) {
    session->GiveUp();
  }
  return error;
}

Result<sql::ExecResult> Stmt::Exec(const Context& ctx, sql::Args args) {
  // Has to outlive the reading, which writes output values and the return status through it.
  Destinations destinations;
  TRY(Send(ctx, args, destinations));
  const Summary summary = TRY(conn.ReadToEnd(ctx, &destinations));
  return sql::ExecResult{.RowsAffected = summary.RowsAffected};
}

Result<Summary> Stmt::Run(const Context& ctx) {
  Destinations none;
  TRY(Send(ctx, {}, none));
  return conn.ReadToEnd(ctx);
}

Result<std::unique_ptr<sql::driver::Cursor>> Stmt::Query(const Context& ctx, sql::Args args) {
  // Created before sending, because `Send` stores the targets of output arguments in it.
  auto rows = std::make_unique<Rows>(conn);
  TRY(Send(ctx, args, rows->Destinations));
  TRY(rows->Open(ctx));
  return rows;
}

void Stmt::SetQueryNotification(std::string id, std::string options, Duration timeout) {
  const auto milliseconds = static_cast<uint32_t>(timeout / 1ms);
  // Fractions are cut off, but the result is at least 1: 0.4 ms would otherwise become 0.
  notification = {std::move(id), std::move(options), std::max(milliseconds, 1U)};
}

// Without parameters the text goes out as a batch. With them it becomes a call, either of the
// procedure it names or of sp_executesql with the text as its first argument.
Result<> Stmt::Send(const Context& ctx, sql::Args args, Destinations& destinations) {
  TRY(conn.CheckReady());
  TdsBuffer& buffer = conn.Session().Buffer;
  std::vector<HeaderStruct> headers{conn.TransactionHeader()};
  if (notification) {
    std::string data = TRY(notification->Pack());
    headers.push_back({HeaderStruct::QueryNotification, std::move(data)});
  }
  // Logged before the conversion, so an argument that is refused below still appears in the log.
  Log(args);
  const bool isProc = IsProc(text);
  std::vector<Param> params = TRY(MakeParams(args, isProc, destinations));
  // An argument that only receives the return status is no parameter, so a call with nothing else
  // goes out as a batch.
  if (params.empty()) {
    return conn.CheckSent(SendSqlBatch72(ctx, buffer, text, headers, conn.TakeReset()), "SqlBatch",
                          "failed to send SQL Batch");
  }
  if (!isProc) {
    // Has to come before the insertion, as the text and the declarations must not be declared
    // themselves. The call then carries the text, the declarations and the values, in this order.
    const std::string declarations = TRY(Declare(params));
    params.insert(params.begin(), {MakeStrParam(text), MakeStrParam(declarations)});
  }
  const std::string call = TRY(MakeCall(headers, isProc ? text : "", params));
  return conn.CheckSent(SendMessage(ctx, buffer, PacketType::RPC, call, conn.TakeReset()), "Rpc", "Failed to send RPC");
}

void Stmt::Log(sql::Args args) const {
  const pellow::Session& session = conn.Session();
  if (session.Logs(LogSQL)) {
    session.Log.Println(text);
  }
  if (!session.Logs(LogParams)) {
    return;
  }
  for (size_t i = 0; i < args.size(); i++) {
    const auto* named =
        args[i].Kind() == sql::Kind::Special ? dynamic_cast<const sql::Named*>(&args[i].Special()) : nullptr;
    if (named != nullptr) {
      session.Log.Printf("\t@%s\t%v\n", named->Name, named->Value);
    } else {
      session.Log.Printf("\t@p%d\t%v\n", i + 1, args[i]);
    }
  }
}

Result<std::vector<Param>> Stmt::MakeParams(sql::Args args, bool isProc, Destinations& destinations) const {
  const std::optional<LoginAck>& login = conn.Session().Login;
  const uint32_t tdsVersion = login ? login->TDSVersion : 0;
  std::vector<Param> params;
  // Two more for the text and the declarations that `Send` puts in front.
  params.reserve(args.size() + 2);
  for (const sql::Value& arg : args) {
    const sql::Value* value = &arg;
    std::string name;
    // Evaluated anew at each use, since `value` moves on to the inner value of a named argument,
    // which may itself be an output or a return status.
    const auto special = [&] { return value->Kind() == sql::Kind::Special ? &value->Special() : nullptr; };
    if (const auto* named = dynamic_cast<const sql::Named*>(special())) {
      name = named->Name;
      value = &named->Value;
    }
    if (const auto* status = dynamic_cast<const ReturnStatus*>(special())) {
      // A reply without a status thus leaves 0 and not the value of an earlier call.
      status->Variable = 0;
      destinations.ReturnStatus = &status->Variable;
      continue;
    }
    Param param = TRY(MakeParam(*value, tdsVersion));
    if (name.empty() && !isProc) {
      // Counts the parameters so far, named ones included: after a named x, a plain value becomes
      // p2. Unnamed arguments of a procedure stay nameless and go by position.
      name = text::Format("p%d", params.size() + 1);
    }
    if (const auto* output = dynamic_cast<const Output*>(special())) {
      // Stored without the @, which is added only to the name that is sent. A repeated name
      // replaces the earlier target.
      destinations.Variables.insert_or_assign(name, output->Variable);
    }
    param.Name = name.empty() ? "" : "@" + name;
    params.push_back(std::move(param));
  }
  if (paramCount) {
    // Only the length of the span matters: it leaves out arguments for the return status, which
    // have no placeholder in the text.
    TRY(sql::driver::CheckArgumentCount(*paramCount, args.first(params.size())));
  }
  return params;
}

}  // namespace lumeris::pellow
