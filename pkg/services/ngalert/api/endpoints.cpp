/*
 * Registers routes as chains of a sign-in check, the route's guard and the measured handler. The
 * HTTP method is given twice, by the register's function and as text for Instrument, and the two
 * have to agree.
 */
#include "pkg/services/ngalert/api/endpoints.h"

#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/ngalert/metrics/instrument.h"

namespace lumeris::ngalert::api {

using metrics::Instrument;
using middleware::RequireSignedIn;

void Endpoints::Get(std::string_view path, const web::Handler& guard, Handler handler) const {
  // Only the handler is wrapped, so requests that the sign-in check or the guard refuses don't
  // reach the measured part.
  routes.Get(path, RequireSignedIn, guard, Instrument("GET", path, std::move(handler), metrics));
}

void Endpoints::Post(std::string_view path, const web::Handler& guard, Handler handler) const {
  routes.Post(path, RequireSignedIn, guard, Instrument("POST", path, std::move(handler), metrics));
}

void Endpoints::Put(std::string_view path, const web::Handler& guard, Handler handler) const {
  routes.Put(path, RequireSignedIn, guard, Instrument("PUT", path, std::move(handler), metrics));
}

void Endpoints::Delete(std::string_view path, const web::Handler& guard, Handler handler) const {
  routes.Delete(path, RequireSignedIn, guard, Instrument("DELETE", path, std::move(handler), metrics));
}

}  // namespace lumeris::ngalert::api
