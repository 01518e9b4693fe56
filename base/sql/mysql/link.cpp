#include "base/sql/mysql/link.h"

#include <errmsg.h>
#include <mysqld_error.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <mutex>
#include <utility>

#include "base/net/errors.h"
#include "base/net/network.h"
#include "base/net/resolver.h"
#include "base/sql/mysql/handshake.h"
#include "base/sql/mysql/mysql.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

namespace lumeris::sql::mysql {
namespace {

/// The library runs its calls, the TLS handshake among them, on a stack of their own.
constexpr size_t CallStackSize = size_t{256} * 1024;
/// How long a cancelled call may spend on stopping its statement, when the server itself may be what hangs.
constexpr Duration KillTimeout = 1s;

MYSQL* NewHandle() {
  static std::once_flag initialised;
  std::call_once(initialised, [] { mysql_library_init(0, nullptr, nullptr); });
  MYSQL* handle = mysql_init(nullptr);
  if (handle == nullptr) {
    throw std::bad_alloc();
  }
  return handle;
}

// A server may ask for any method; left alone, the library would hand it the password in the clear.
std::string AllowedAuthentication(const DataSource& source) {
  return text::Format("caching_sha2_password,sha256_password,client_ed25519%s%s",
                      source.AllowNativePasswords ? ",mysql_native_password" : "",
                      source.AllowCleartextPasswords ? ",mysql_clear_password" : "");
}

bool IsLibraryError(unsigned number) {
  return number == 0 || (number >= CR_MIN_ERROR && number <= CR_MAX_ERROR) ||
         (number >= CER_MIN_ERROR && number <= CER_MAX_ERROR);
}

/// Whether a login was refused that may succeed once other connections have gone.
bool IsServerFull(MYSQL* handle) {
  const unsigned number = mysql_errno(handle);
  // Of an error that comes in place of the TLS handshake, the library tells the number only in its message.
  return number == ER_CON_COUNT_ERROR || number == ER_TOO_MANY_USER_CONNECTIONS || number == ER_USER_LIMIT_REACHED ||
         std::string_view(mysql_error(handle)).contains(text::Format(": %d - ", ER_CON_COUNT_ERROR));
}

/// Empty for any other failure, a refused certificate among them.
std::string_view FailedNetworkOperation(unsigned number) {
  switch (number) {
    case CR_CONNECTION_ERROR:
    case CR_CONN_HOST_ERROR:
      return "dial";
    case CR_SERVER_GONE_ERROR:
    case CR_SERVER_LOST:
    case CR_SERVER_LOST_EXTENDED:
      return "read";
    default:
      return "";
  }
}

}  // namespace

Link::Link(const Target& target, std::string address)
    : target(target), address(std::move(address)), handle(NewHandle()) {
  const DataSource& source = target.Source;
  const unsigned off = 0;
  const unsigned protocol = source.Socket.empty() ? MYSQL_PROTOCOL_TCP : MYSQL_PROTOCOL_SOCKET;
  if (mysql_options(handle, MYSQL_OPT_NONBLOCK, &CallStackSize) != 0 ||
      mysql_options(handle, MYSQL_OPT_LOCAL_INFILE, &off) != 0 ||
      mysql_options(handle, MYSQL_OPT_PROTOCOL, &protocol) != 0 ||
      mysql_options(handle, MYSQL_SET_CHARSET_NAME, source.Charset.c_str()) != 0 ||
      mysql_options(handle, MARIADB_OPT_RESTRICTED_AUTH, AllowedAuthentication(source).c_str()) != 0) {
    mysql_close(handle);
    errors::Fail("mysql: the client library refuses its options");
  }
}

Result<std::unique_ptr<Link>> Link::Connect(const Context& ctx, const Target& target) {
  const DataSource& source = target.Source;
  const CancelScope connecting = ctx.WithDeadline(source.Timeout > 0s ? tasks::DeadlineAfter(source.Timeout) : Never);
  if (!source.Socket.empty()) {
    return ConnectTo(connecting, target, "");
  }
  std::optional<Error> failure;
  for (const net::IP& address :
       TRY_OR(net::LookupIP(connecting, source.Host), net::NewOpError("dial", "tcp", "", error))) {
    auto link = ConnectTo(connecting, target, address.String());
    if (link || link.Err().As<ServerError>() != nullptr) {
      return link;
    }
    TRY(connecting.Check());
    // The first failure counts, unless a server is full: its callers may share the connections that they have.
    if (!failure || link.Is(ErrServerFull)) {
      failure = link.Err();
    }
  }
  return *failure;
}

Result<std::unique_ptr<Link>> Link::ConnectTo(const Context& ctx, const Target& target, std::string address) {
  std::unique_ptr<Link> link(new Link(target, std::move(address)));
  TRY(target.TLS ? link->LogInWithTLS(ctx, *target.TLS) : link->LogIn(ctx));
  link->killWhenGivenUp = true;
  return link;
}

Result<> Link::LogInWithTLS(const Context& ctx, const TLSSettings& settings) {
  net::TLSConfig config = settings.Config;
  Result<> loaded;
  if (settings.LoadClientCertificate) {
    const Result<net::KeyPair> pair = settings.LoadClientCertificate();
    loaded = pair.Status();
    if (pair) {
      config.Certificate = *pair;
    }
  }
  const net::TLSContext ready = TRY(net::TLSContext::ForClient(config));
  const HandshakeTakeover takeover(ctx, handle, ready, target.Source.Host);
  Result<> outcome = LogIn(ctx);
  if (const std::string_view reason = takeover.WhyCertificateIsRefused(); !outcome && !reason.empty()) {
    // Not every version of the library tells it.
    outcome = errors::Format("mysql: TLS/SSL error: %s", reason);
  }
  if (!outcome && !loaded) {
    return errors::Format("%w (the client certificate could not be loaded: %w)", outcome.Err(), loaded.Err());
  }
  return outcome;
}

Result<> Link::LogIn(const Context& ctx) {
  const DataSource& source = target.Source;
  const bool local = address.empty();
  const MYSQL* connected = TRY(Call(ctx, mysql_real_connect_start, mysql_real_connect_cont, handle,
                                    local ? nullptr : address.c_str(), source.User.c_str(), source.Password.c_str(),
                                    source.Database.empty() ? nullptr : source.Database.c_str(), source.Port,
                                    local ? source.Socket.c_str() : nullptr, CLIENT_MULTI_STATEMENTS));
  if (connected == nullptr) {
    TRY(ctx.Check());
    const Error failure = Failure();
    return IsServerFull(handle) ? errors::Format("%w: %w", Error(ErrServerFull), failure) : failure;
  }
  if (!local) {
    // The library asks for probes, but the system would send the first one only after two hours.
    const int seconds = net::DefaultKeepAlive / 1s;
    setsockopt(mysql_get_socket(handle), IPPROTO_TCP, TCP_KEEPIDLE, &seconds, sizeof(seconds));
  }
  return {};
}

Result<> Link::ResetSession(const Context& ctx) {
  int failed = TRY(Call(ctx, mysql_reset_connection_start, mysql_reset_connection_cont, handle));
  const std::string& database = target.Source.Database;
  if (failed == 0 && !database.empty()) {
    failed = TRY(Call(ctx, mysql_select_db_start, mysql_select_db_cont, handle, database.c_str()));
  }
  return failed != 0 ? Result<>(Failure()) : Result<>();
}

Result<ExecResult> Link::Run(const Context& ctx, std::string_view text) {
  TRY(CheckNotAborted());
  ExecResult last{.LastInsertId = 0};
  if (text.empty()) {
    return last;
  }
  int failed = TRY(Call(ctx, mysql_real_query_start, mysql_real_query_cont, handle, text.data(), text.size()));
  while (failed == 0) {
    if (mysql_field_count(handle) == 0) {
      last = {static_cast<int64_t>(mysql_affected_rows(handle)), static_cast<int64_t>(mysql_insert_id(handle))};
    } else if (MYSQL_RES* rows = TRY(Call(ctx, mysql_store_result_start, mysql_store_result_cont, handle))) {
      mysql_free_result(rows);
    } else {
      break;
    }
    if (mysql_more_results(handle) == 0) {
      return last;
    }
    failed = TRY(Call(ctx, mysql_next_result_start, mysql_next_result_cont, handle));
  }
  return Failure();
}

Error Link::Failure() {
  return Failure(mysql_errno(handle), mysql_error(handle));
}

Error Link::Failure(MYSQL_STMT* statement) {
  const unsigned number = mysql_stmt_errno(statement);
  // The library keeps an error that comes in place of a row with the connection, not with the statement.
  return number != 0 ? Failure(number, mysql_stmt_error(statement)) : Failure();
}

Error Link::Failure(unsigned number, const char* message) {
  if (IsLibraryError(number)) {
    broken = true;
    Error failure = errors::Format("mysql: %s", message);
    const std::string_view operation = FailedNetworkOperation(number);
    return operation.empty() ? failure : net::NewOpError(operation, address.empty() ? "unix" : "tcp", "", failure);
  }
  if (number == ER_LOCK_DEADLOCK && transaction == Transaction::Open) {
    transaction = Transaction::Aborted;
  }
  return errors::Of(ServerError{static_cast<int>(number), message});
}

Result<> Link::CheckNotAborted() const {
  return transaction == Transaction::Aborted ? ErrTxAborted : Result<>();
}

bool Link::IsStillConnected() const {
  // The server never speaks first, except to say that it leaves.
  pollfd socket{mysql_get_socket(handle), POLLIN, 0};
  return !broken && poll(&socket, 1, 0) == 0;
}

Result<> Link::CheckInTime(const Context& ctx) {
  Result<> inTime = ctx.Check();
  if (!inTime && !broken) {
    GiveUp([](int) { return 0; });
  }
  return inTime;
}

Result<> Link::Drive(const Context& ctx, int awaited, const std::function<int(int)>& resume) {
  while (awaited != 0) {
    const Result<int> occurred = Wait(ctx, awaited);
    if (!occurred) {
      GiveUp(resume);
      return occurred.Err();
    }
    awaited = resume(*occurred);
  }
  return {};
}

Result<int> Link::Wait(const Context& ctx, int awaited) const {
  TRY(ctx.Check());
  const int reading = (awaited & MYSQL_WAIT_READ) != 0 ? POLLIN : 0;
  const int writing = (awaited & MYSQL_WAIT_WRITE) != 0 ? POLLOUT : 0;
  TRY(tasks::WaitForDescriptor(ctx, mysql_get_socket(handle), static_cast<short>(reading | writing)));
  return awaited & (MYSQL_WAIT_READ | MYSQL_WAIT_WRITE);
}

void Link::GiveUp(const std::function<int(int)>& resume) {
  broken = true;
  const unsigned long connectionID = mysql_thread_id(handle);
  // A call of the library cannot be left half done; on a socket that has ended it fails at once.
  shutdown(mysql_get_socket(handle), SHUT_RDWR);
  while (resume(MYSQL_WAIT_READ | MYSQL_WAIT_WRITE | MYSQL_WAIT_TIMEOUT) != 0) {
  }
  if (killWhenGivenUp) {
    KillStatement(connectionID);
  }
}

// The server does not notice that a client has left until it has something to send.
void Link::KillStatement(unsigned long connectionID) const {
  const CancelScope killing = Context().WithTimeout(KillTimeout);
  if (const auto other = ConnectTo(killing, target, address)) {
    (*other)->killWhenGivenUp = false;
    (*other)->Run(killing, text::Format("KILL %d", connectionID)).Ignore();
  }
}

}  // namespace lumeris::sql::mysql
