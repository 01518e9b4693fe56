#include "base/http/server.h"

#include "base/http/server/connection.h"
#include "base/http/server/exchange.h"
#include "base/http/server/site.h"
#include "base/net/listener.h"

namespace lumeris::http {

Result<std::unique_ptr<Server>> Server::New(Handler handler, ServerOptions options) {
  std::optional<net::TLSContext> tls;
  if (options.TLS) {
    tls = TRY(net::TLSContext::ForServer(*options.TLS));
  }
  auto loops = TRY(net::EventLoops::Start(options.Loops));
  auto site = std::make_unique<server::Site>(std::move(handler), std::move(options), std::move(tls), std::move(loops));
  return std::unique_ptr<Server>(new Server(std::move(site)));
}

Server::Server(std::unique_ptr<server::Site> site) : site(std::move(site)) {}

Server::~Server() {
  Close();
  site->AwaitConnections(Context::Background()).Ignore();
}

Result<> Server::Serve(net::Listener& listener) {
  const Subscription closing = site->Accepting().OnDone([&listener] { listener.Close(); });
  for (;;) {
    Result<std::unique_ptr<net::Conn>> conn = listener.Accept(Context::Background());
    if (!conn) {
      listener.Close();
      return site->IsStopping() ? Error(ErrServerClosed) : conn.Err();
    }
    if (const Result<> admitted = site->Admit(std::move(*conn)); !admitted) {
      site->Log().Warn("Failed to take a connection", "error", admitted.Err());
    }
  }
}

Result<> Server::Shutdown(const Context& ctx) {
  for (const auto& connection : site->BeginToStop()) {
    connection->Wake();
  }
  return site->AwaitConnections(ctx);
}

void Server::Close() {
  site->EndDetachedWork();
  for (const auto& connection : site->BeginToStop()) {
    connection->Sever();
  }
}

DetachedScope::DetachedScope(const Context& request) : CancelScope(request.Detached().WithCancel()) {
  if (const Context* open = request.Value(server::OpenServerKey)) {
    closing = open->OnDone([this] { Cancel(); });
  }
}

Header& TrailerOf(ResponseWriter& writer) {
  return dynamic_cast<server::Exchange&>(writer).Trailer();
}

}  // namespace lumeris::http
