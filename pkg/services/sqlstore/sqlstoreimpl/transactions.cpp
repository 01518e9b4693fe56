#include "pkg/bus/bus.h"
#include "pkg/services/sqlstore/retry.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/services/sqlstore/text_too_long.h"

namespace lumeris::sqlstore {
namespace {

log::Logger TransactionLogger(const Context& ctx) {
  static const log::Logger logger = log::New("sqlstore.transactions");
  return logger.FromContext(ctx);
}

/// An inner call's use of the session that its context carries. Statements run under the inner call's context, and
/// afterwards under the outer one again: the inner one has usually ended by then.
class JoinedSession {
 public:
  JoinedSession(const Context& ctx, DBSession& session) : session(session), outer(session.GetContext()) {
    static const log::Logger logger = log::New("sqlstore.session");
    logger.FromContext(ctx).Debug("reusing existing session", "transaction", session.InTransaction());
    session.Context(ctx);
  }

  JoinedSession(const JoinedSession&) = delete;
  JoinedSession& operator=(const JoinedSession&) = delete;
  ~JoinedSession() { session.Context(outer); }

 private:
  DBSession& session;
  const Context outer;
};

DBSession* CarriedSession(const Context& ctx) {
  DBSession* const* carried = ctx.Value(ContextSessionKey);
  return carried != nullptr ? *carried : nullptr;
}

Result<> JoinTransaction(const Context& ctx, DBSession& session, const DBTransactionFunc& work) {
  const JoinedSession joined(ctx, session);
  if (!session.InTransaction()) {
    return errors::New("cannot reuse existing session that did not start transaction");
  }
  Result<> done = work(session);
  TransactionLogger(ctx).Debug(
      "skip committing the transaction because it belongs to a session created in the outer scope");
  return done;
}

// Beginning is part of the attempt, because that is when SQLite takes its write lock. So is the commit, which fails if
// the work has passed over a deadlock.
Result<> Attempt(DBSession& session, const sql::TxOptions& options, const DBTransactionFunc& work) {
  TRY(session.Begin(options));
  TRY(work(session));
  // A commit that is cut short would leave it unknown whether the work was stored.
  return session.Context(session.GetContext().Detached()).Commit();
}

/// Work that first looks whether a row exists may add it just after somebody else has. The next attempt sees that row.
/// On SQLite nobody else writes meanwhile.
bool MayHaveLostRace(const migrator::Dialect& dialect, const Error& failure) {
  return dialect.DriverName() != migrator::SQLite && dialect.IsUniqueConstraintViolation(failure);
}

}  // namespace

DBSession SQLStore::NewSession(const Context& ctx) {
  DBSession session(*engine, *dialect);
  session.Context(ctx);
  return session;
}

Result<> SQLStore::WithDbSession(const Context& ctx, const DBTransactionFunc& work) {
  if (DBSession* carried = CarriedSession(ctx)) {
    const JoinedSession joined(ctx, *carried);
    return work(*carried);
  }
  DBSession session = NewSession(ctx);
  TRY_OR(work(session), ExplainLongText(error));
  return {};
}

Result<> SQLStore::WithTransactionalDbSession(const Context& ctx, const DBTransactionFunc& work) {
  return RunTransaction(ctx, {}, work);
}

Result<> SQLStore::WithReadTransaction(const Context& ctx, const DBTransactionFunc& work) {
  return RunTransaction(ctx, {.ReadOnly = true}, work);
}

Result<> SQLStore::RunTransaction(const Context& ctx, const sql::TxOptions& options, const DBTransactionFunc& work) {
  if (DBSession* carried = CarriedSession(ctx)) {
    return JoinTransaction(ctx, *carried, work);
  }
  bool lostRace = false;
  for (int retry = 0;; retry++) {
    DBSession session = NewSession(ctx);
    const Result<> done = Attempt(session, options, work);
    if (done) {
      AnnounceCommit(ctx, session);
      return {};
    }
    TRY_OR(session.Rollback(),
           errors::Format("rolling back transaction due to error failed: %s: %w", error, done.Err()));
    if (!lostRace && MayHaveLostRace(*dialect, done.Err())) {
      lostRace = true;
    } else if (!TRY(PauseForRetry(ctx, *dialect, done.Err(), retry))) {
      return ExplainLongText(done.Err());
    }
  }
}

Result<> SQLStore::InTransaction(const Context& ctx, const std::function<Result<>(const Context&)>& work) {
  return WithTransactionalDbSession(ctx,
                                    [&](DBSession& session) { return work(ctx.With(ContextSessionKey, &session)); });
}

void SQLStore::AnnounceCommit(const Context& ctx, DBSession& session) {
  for (const auto& hook : std::exchange(session.hooks, {})) {
    hook();
  }
  for (const records::Box& event : session.events) {
    if (const Result<> published = bus.Publish(ctx, records::ConstRef(event.Get())); !published) {
      TransactionLogger(ctx).Error("Failed to publish event after commit.", "error", published.Err());
    }
  }
}

}  // namespace lumeris::sqlstore
