/*
 * Hijacks the connection and finds the server's outbox and event loops in it.
 */
#include "base/http/takeover.h"

#include "base/http/handler.h"
#include "base/http/server/surrendered_conn.h"

namespace lumeris::http {

Result<Surrendered> TakeOver(ResponseWriter& writer) {
  std::unique_ptr<net::Conn> conn = TRY(writer.Hijack());
  const auto* surrendered = dynamic_cast<const server::SurrenderedConn*>(conn.get());
  if (surrendered == nullptr) {
    return ErrNotHijackable;
  }
  surrendered->Outbox.SetKeeping(true);
  // Moving the owner leaves the object in place, so `surrendered` can still be read afterwards.
  return Surrendered{std::move(conn), surrendered->Outbox, surrendered->Loops};
}

}  // namespace lumeris::http
