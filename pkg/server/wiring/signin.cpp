#include "pkg/server/wiring/blocks.h"
#include "pkg/services/auth/authimpl/active_tokens.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/userauth/userauthimpl/service.h"

namespace lumeris::wiring {

void WireSignInRecords(Graph& graph) {
  graph.ActiveTokens = graph.Keep(auth::ProvideActiveAuthTokenService(*graph.Cfg, *graph.SQLStore, *graph.Clock));
  graph.UserAuth = graph.Keep(userauth::ProvideService(*graph.SQLStore));
}

}  // namespace lumeris::wiring
