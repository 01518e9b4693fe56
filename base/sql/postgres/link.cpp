#include "base/sql/postgres/link.h"

#include <poll.h>

#include <algorithm>
#include <array>
#include <thread>
#include <vector>

#include "base/net/errors.h"
#include "base/sql/postgres/postgres.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"

namespace lumeris::sql::postgres {
namespace {

constexpr std::string_view TooManyConnections = "53300";

// PQcancel blocks for as long as the server does not answer, and nothing can interrupt it. So it gets a thread
// that owns all it touches and that nobody waits for; there is at most one for each connection.
void CancelInBackground(PGconn* handle) {
  std::unique_ptr<PGcancel, decltype(&PQfreeCancel)> request(PQgetCancel(handle), PQfreeCancel);
  if (request) {
    std::thread([request = std::move(request)] {
      std::array<char, 256> complaint{};
      PQcancel(request.get(), complaint.data(), complaint.size());
    }).detach();
  }
}

PGconn* StartConnecting(const Options& options) {
  std::vector<const char*> keys;
  std::vector<const char*> values;
  for (const auto& [key, value] : options) {
    keys.push_back(key.c_str());
    values.push_back(value.c_str());
  }
  keys.push_back(nullptr);
  values.push_back(nullptr);
  return PQconnectStartParams(keys.data(), values.data(), 0);
}

/// What libpq has to say of its last attempt to connect, or of anything else.
std::string_view LastComplaint(const PGconn* handle) {
  const std::string_view all = PQerrorMessage(handle);
  const size_t attempt = all.rfind("connection to server ");
  return attempt != std::string_view::npos ? all.substr(attempt) : all;
}

// libpq tells only in words whether it was the network that failed or the server that refused.
bool IsNetworkFailure(std::string_view complaint) {
  return std::ranges::any_of(
      std::array{"Is the server running", "server closed the connection", "could not receive data from server",
                 "could not send data to server", "SSL SYSCALL error", "SSL connection has been closed"},
      [&](const char* phrase) { return complaint.contains(phrase); });
}

/// Takes the SQLSTATE out of "FATAL:  53300: sorry, too many clients already", which is what libpq makes of a refused
/// connection when it is told to be verbose. It keeps the code in no other place.
std::string TakeCode(std::string& complaint) {
  constexpr size_t CodeLength = 5;
  const size_t severityEnd = complaint.find(":  ");
  if (severityEnd == std::string::npos || complaint.find(": ", severityEnd + 3) != severityEnd + 3 + CodeLength) {
    return "";
  }
  std::string code = complaint.substr(severityEnd + 3, CodeLength);
  complaint.erase(severityEnd + 3, CodeLength + 2);
  return code;
}

}  // namespace

Result<> Link::Connect(const Context& ctx, const Options& options) {
  const CancelScope connecting = ctx.WithDeadline(ConnectDeadline(options));
  handle = StartConnecting(TRY(WithHostAddresses(connecting, options)));
  if (PQstatus(handle) == CONNECTION_BAD) {
    return LibraryFailure("dial");
  }
  // Unless it is told otherwise, libpq prints the server's notices on standard error.
  PQsetNoticeProcessor(handle, [](void*, const char*) {}, nullptr);
  PQsetErrorVerbosity(handle, PQERRORS_VERBOSE);
  for (auto state = PGRES_POLLING_WRITING; state != PGRES_POLLING_OK; state = PQconnectPoll(handle)) {
    if (state == PGRES_POLLING_FAILED) {
      return LibraryFailure("dial");
    }
    TRY(tasks::WaitForDescriptor(connecting, PQsocket(handle), state == PGRES_POLLING_READING ? POLLIN : POLLOUT));
  }
  return PQsetnonblocking(handle, 1) == 0 ? Result<>() : LibraryFailure("dial");
}

Result<> Link::Flush(const Context& ctx, int sent) {
  if (sent == 0) {
    return LibraryFailure("write");
  }
  while (const int pending = PQflush(handle)) {
    if (pending < 0) {
      givenUp = true;
      return LibraryFailure("write");
    }
    TRY(Wait(ctx, POLLIN | POLLOUT));
  }
  return {};
}

Result<Reply> Link::Receive(const Context& ctx) {
  Reply reply = TRY(ReceiveAny(ctx));
  if (!reply) {
    return reply;
  }
  switch (PQresultStatus(reply.get())) {
    case PGRES_EMPTY_QUERY:
    case PGRES_COMMAND_OK:
    case PGRES_TUPLES_OK:
    case PGRES_SINGLE_TUPLE:
      return reply;
    case PGRES_FATAL_ERROR:
      while (ReceiveAny(ctx).Or(nullptr)) {
      }
      return RefusalIn(reply.get());
    default:
      givenUp = true;
      return errors::Format("postgres: unsupported reply %s", PQresStatus(PQresultStatus(reply.get())));
  }
}

Result<Reply> Link::ReceiveLast(const Context& ctx) {
  Reply last;
  while (Reply reply = TRY(Receive(ctx))) {
    last = std::move(reply);
  }
  return last;
}

bool Link::IsStillConnected() {
  // A server that leaves says so first, and then closes: two reads see both.
  pollfd socket{PQsocket(handle), POLLIN, 0};
  for (int read = 0; read < 2 && poll(&socket, 1, 0) > 0; read++) {
    if (PQconsumeInput(handle) == 0) {
      return false;
    }
  }
  return !IsBroken();
}

Result<Reply> Link::ReceiveAny(const Context& ctx) {
  if (givenUp) {
    return ErrBadConnection;
  }
  while (PQisBusy(handle) != 0) {
    TRY(Wait(ctx, POLLIN));
  }
  return Reply(PQgetResult(handle));
}

Result<> Link::Wait(const Context& ctx, short events) {
  Result<> ready = ctx.Check();
  if (ready) {
    ready = tasks::WaitForDescriptor(ctx, PQsocket(handle), events).Status();
  }
  if (!ready) {
    // Waiting for the statement to stop would hang with a server that hangs, so the connection is left behind.
    givenUp = true;
    CancelInBackground(handle);
    return ready;
  }
  if (PQconsumeInput(handle) == 0) {
    givenUp = true;
    return LibraryFailure("read");
  }
  return {};
}

Error Link::RefusalIn(const PGresult* reply) const {
  const char* code = PQresultErrorField(reply, PG_DIAG_SQLSTATE);
  const char* message = PQresultErrorField(reply, PG_DIAG_MESSAGE_PRIMARY);
  return code != nullptr && message != nullptr ? errors::Of(ServerError{code, message}) : LibraryFailure("read");
}

Error Link::LibraryFailure(std::string_view operation) const {
  const std::string_view complaint = LastComplaint(handle);
  // Further lines hold hints for people at a terminal.
  std::string firstLine(text::Cut(complaint, "\n").Before);
  const std::string code = TakeCode(firstLine);
  Error failure = errors::Format("postgres: %s", firstLine);
  if (code == TooManyConnections) {
    return errors::Format("%w: %w", Error(ErrServerFull), failure);
  }
  if (IsNetworkFailure(complaint)) {
    return net::NewOpError(operation, std::string_view(PQhost(handle)).starts_with('/') ? "unix" : "tcp", "", failure);
  }
  return failure;
}

}  // namespace lumeris::sql::postgres
