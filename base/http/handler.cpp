/*
 * Supplies the refusal that a writer without its own `Hijack` returns, and the throw behind the
 * abort signal.
 */
#include "base/http/handler.h"

#include "base/net/conn.h"

namespace lumeris::http {

Result<std::unique_ptr<net::Conn>> ResponseWriter::Hijack() {
  return ErrNotHijackable;
}

void Abort() {
  errors::Fail(ErrAbortHandler);
}

}  // namespace lumeris::http
