#pragma once

#include <cstdint>

namespace lumeris::models {
class ReqContext;
}

namespace lumeris::contexthandler {

/// One way to learn who is calling. The context handler tries its methods in their order, on the request's task and
/// for many requests at once. A new one is a class in a file of its own and a line in pkg/server/wiring/signin.cpp.
class IdentityMethod {
 public:
  virtual ~IdentityMethod() = default;

  /// True ends the search: the method has filled in the caller (`c.User()`, `c.IsSignedIn`), or has answered the
  /// request with a refusal. False leaves the request to the next method.
  ///
  /// Before a failure is logged or counts, ask `c.AnswerIfClientLeft(error)`, and return true when it has answered.
  ///
  /// `orgID` is the organisation that the request asks for; 0 means the user's current one. A method that takes
  /// credentials from a header field says so: `c.Req().Context = WithAuthHTTPHeader(c.Ctx(), name)`.
  virtual bool Identify(models::ReqContext& c, int64_t orgID) = 0;
};

}  // namespace lumeris::contexthandler
