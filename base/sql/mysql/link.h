#pragma once

#include <mysql.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/context/context.h"
#include "base/sql/mysql/data_source.h"
#include "base/sql/mysql/tls.h"
#include "base/sql/types.h"

namespace lumeris::sql::mysql {

/// Where to connect, and how.
struct Target {
  DataSource Source;
  std::optional<TLSSettings> TLS;
};

/// A connection of the client library whose every wait ends with a context. Only for the driver.
class Link {
 public:
  /// Logs in; the session's variables are the caller's business.
  static Result<std::unique_ptr<Link>> Connect(const Context& ctx, const Target& target);

  Link(const Link&) = delete;
  Link& operator=(const Link&) = delete;
  ~Link() { mysql_close(handle); }

  MYSQL* Handle() const { return handle; }

  /// Makes one of the library's calls, given as its _start and _cont halves, and returns what the call returns.
  template <class T, class Object, class... Parameters, class... Arguments>
  Result<T> Call(const Context& ctx, int (*start)(T*, Object*, Parameters...), int (*resume)(T*, Object*, int),
                 Object* object, Arguments... arguments) {
    T answer{};
    TRY(Drive(ctx, start(&answer, object, arguments...), [&](int events) { return resume(&answer, object, events); }));
    return answer;
  }

  /// Comes before reading on, for what has arrived already is read without a wait that would notice the end of the
  /// context. If that has ended, the connection is given up.
  Result<> CheckInTime(const Context& ctx);

  /// Ends all that the session has: variables, locks, temporary tables, and the statements that were prepared. Only its
  /// role stays, and its database where the connection text names none. A database that the text names is chosen anew,
  /// for the session has forgotten its collation. This is no login, for some accounts may log in only so often.
  Result<> ResetSession(const Context& ctx);

  /// Runs any number of statements without arguments, and drops their rows.
  Result<ExecResult> Run(const Context& ctx, std::string_view text);

  /// Why the last call on the connection, or on a statement, failed.
  Error Failure();
  Error Failure(MYSQL_STMT* statement);

  /// Told when a transaction has begun, and when it is about to end.
  void SetInTransaction(bool open) { transaction = open ? Transaction::Open : Transaction::None; }
  /// The loser of a deadlock is rolled back whole. What follows must not run outside of a transaction.
  Result<> CheckNotAborted() const;

  bool IsBroken() const { return broken; }
  bool IsStillConnected() const;

 private:
  enum class Transaction { None, Open, Aborted };

  Link(const Target& target, std::string address);

  /// `address` is an IP address, or empty for the Unix socket.
  static Result<std::unique_ptr<Link>> ConnectTo(const Context& ctx, const Target& target, std::string address);
  Result<> LogInWithTLS(const Context& ctx, const TLSSettings& settings);
  Result<> LogIn(const Context& ctx);

  Result<> Drive(const Context& ctx, int awaited, const std::function<int(int)>& resume);
  Result<int> Wait(const Context& ctx, int awaited) const;
  void GiveUp(const std::function<int(int)>& resume);
  void KillStatement(unsigned long connectionID) const;
  Error Failure(unsigned number, const char* message);

  const Target& target;
  const std::string address;
  MYSQL* handle;
  Transaction transaction = Transaction::None;
  bool broken = false;
  bool killWhenGivenUp = false;
};

}  // namespace lumeris::sql::mysql
