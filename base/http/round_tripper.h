#pragma once

#include <functional>
#include <memory>

#include "base/errors/result.h"
#include "base/http/request.h"
#include "base/http/response.h"

namespace lumeris::http {

/// Sends one request and returns the head of its response, whatever the status; it follows no redirect. The
/// transport is one, and so is each middleware around it. Called from many tasks at once.
///
/// The request is the round tripper's own, to change and to pass on. The response may outlive the round tripper.
class RoundTripper {
 public:
  virtual ~RoundTripper() = default;

  virtual Result<Response> RoundTrip(Request request) = 0;
};

/// A round tripper as its users hold it: clients, proxies and chains of middlewares share theirs.
using Sender = std::shared_ptr<RoundTripper>;

/// A function as a round tripper:
///
///   return http::RoundTripperFunc([next](http::Request request) {
///     request.Header.Set("X-Tenant", "1");
///     return next->RoundTrip(std::move(request));
///   });
Sender RoundTripperFunc(std::function<Result<Response>(Request)> send);

}  // namespace lumeris::http
