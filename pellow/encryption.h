#pragma once

#include <functional>

#include "pellow/connect_params.h"
#include "pellow/session.h"

namespace lumeris::pellow {

/// Encrypts the session for good.
Result<> StartTLS(const Context& ctx, Session& session, const ConnectParams& params);

/// The first packet that `send` sends travels in TLS. The stream is plain again after it.
Result<> SendWithTLS(const Context& ctx, Session& session, const ConnectParams& params,
                     const std::function<Result<>()>& send);

}  // namespace lumeris::pellow
