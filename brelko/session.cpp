/*
 * Implements the session as a thin handle on a SessionState. Settings are written into that state
 * and the session is returned for chaining, while transaction calls go straight to it. DB hands
 * out the database and marks the session as in use, and TakeStatement hands over the statement
 * built so far.
 */
#include "brelko/session.h"

#include "brelko/engine.h"
#include "brelko/session/operation.h"

namespace lumeris::brelko {

Session::Session(Engine& engine, SessionKind kind) : state(std::make_shared<SessionState>(engine, kind)) {}
Session::Session(std::shared_ptr<SessionState> state) : state(std::move(state)) {}
Session::Session(Session&&) noexcept = default;
Session& Session::operator=(Session&&) noexcept = default;
Session::~Session() = default;

// Carries over only the engine and the kind; statement, context and switches start afresh.
void Session::Init() {
  *this = Session(state->Engine, state->Kind);
}

void Session::Close() {
  state->Close();
}

bool Session::IsClosed() const {
  return !state->IsBound;
}

Session& Session::AutoClose() {
  state->IsAutoClose = true;
  return *this;
}

Session Session::Clone() const {
  auto copy = std::make_shared<SessionState>(*state);
  // Operations under way belong to the original, so the copy starts with none.
  copy->RunningOperations = 0;
  return Session(std::move(copy));
}

Engine& Session::GetEngine() const {
  return state->Engine;
}

sql::DB& Session::DB() {
  // Merely asking for the database makes IsClosed return false.
  state->IsBound = true;
  return state->Engine.DB();
}

Session& Session::Context(lumeris::Context ctx) {
  state->Ctx = std::move(ctx);
  return *this;
}

const Context& Session::GetContext() const {
  return state->Ctx;
}

Session& Session::Prepare() {
  state->PrepareStmt = true;
  return *this;
}

Session& Session::MustLogSQL(bool log) {
  state->ShowSQL = log;
  return *this;
}

const builder::Fragment& Session::LastSQL() const {
  return state->LastSQL;
}

Result<> Session::Ping() {
  return PingContext(state->Ctx);
}

Result<> Session::PingContext(const lumeris::Context& ctx) {
  // Has to be a named local, so that it lasts until the ping has returned.
  const Operation closesIfAsked(*this, Statement(state->Engine));
  state->Engine.Logger().Infof("PING DATABASE %v", state->Engine.DriverName());
  return DB().Ping(ctx);
}

Result<> Session::Begin(const sql::TxOptions& options) {
  return state->Begin(options);
}

Result<> Session::Commit() {
  return state->Commit();
}

Result<> Session::Rollback() {
  return state->Rollback();
}

bool Session::InTransaction() const {
  return state->InTransaction();
}

Result<> Session::InSavepoint(const std::function<Result<>()>& step) {
  return state->InSavepoint(step);
}

Session& Session::Before(BeanClosure closure) {
  // An empty function is skipped, since calling it later would throw.
  if (closure) {
    state->BeforeClosures.push_back(std::move(closure));
  }
  return *this;
}

Session& Session::After(BeanClosure closure) {
  if (closure) {
    state->AfterClosures.push_back(std::move(closure));
  }
  return *this;
}

Statement Session::TakeStatement() {
  Statement taken = std::move(state->Statement);
  // Constructed in place: assigning a fresh statement would slow down a run of inserts measurably.
  std::destroy_at(&state->Statement);
  // Nothing may read the state's statement before this line has run, as the old object is already
  // destroyed.
  Statement& fresh = *std::construct_at(&state->Statement, state->Engine);
  // These two last for the whole session. They are copied, not moved, because the returned
  // statement still needs them.
  fresh.StoreEngine = taken.StoreEngine;
  fresh.Charset = taken.Charset;
  return taken;
}

}  // namespace lumeris::brelko
