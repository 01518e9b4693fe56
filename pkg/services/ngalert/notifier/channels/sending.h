#pragma once

#include <string>
#include <string_view>

#include "base/http/client.h"

namespace lumeris::logging {
class Logger;
}

// For the kinds of contact points that don't send through the notification service. What is secret in a URL shows in no
// error or record of the log, which have its scheme and host alone.
namespace lumeris::ngalert::channels {

/// The client that all contact points share. Each request has a connection of its own, and 30 seconds.
http::Client NewClient();

struct Answer {
  int StatusCode = 0;
  std::string Status;  ///< "200 OK"
  std::string Body;
};

/// Sends a request and reads the whole answer, whatever its status.
Result<Answer> Send(const http::Client& client, http::Request request);

/// Posts a JSON text, with basic credentials if there are both. Returns the body of a 2xx answer; any other status is a
/// failure.
Result<std::string> PostJSON(const Context& ctx, const http::Client& client, std::string_view url, std::string body,
                             std::string_view user, std::string_view password, const logging::Logger& logger);

}  // namespace lumeris::ngalert::channels
