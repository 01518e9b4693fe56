#pragma once

#include "base/http/handler.h"

namespace lumeris::linelog {
class LineWriter;
}
namespace lumeris::net {
class Listener;
}

namespace lumeris::restapi {

/// Serves plain HTTP until the process is interrupted or terminated, which `os::CatchSignals` must have been told to
/// catch. Then it breaks off the requests that still run. Fails when the listener does.
Result<> ServeUntilInterrupted(net::Listener& listener, http::Handler handler, const linelog::LineWriter& log);

}  // namespace lumeris::restapi
