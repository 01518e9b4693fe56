#pragma once

#include <functional>
#include <string>

namespace lumeris::http {
struct Request;
class ResponseWriter;
}  // namespace lumeris::http

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::api {

/// Makes the request a WebSocket that hands each message to `take`, one after the other. Once that returns false, the
/// connection is closed. At rest it costs no thread.
void ServePushes(http::ResponseWriter& writer, const http::Request& request, tasks::Clock& clock,
                 std::function<bool(const std::string& message)> take);

}  // namespace lumeris::api
