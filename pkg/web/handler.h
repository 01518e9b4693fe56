#pragma once

#include <concepts>
#include <functional>
#include <span>
#include <type_traits>
#include <vector>

#include "pkg/web/context.h"

namespace lumeris::models {
class ReqContext;
}

namespace lumeris::web {

/// Makes a handler around the rest of a chain, which it calls or doesn't. It is called while the server is set up,
/// perhaps more than once; what it returns serves all requests.
using Middleware = std::function<http::Handler(http::Handler next)>;

/// The `ReqContext` of a request. Throws when the context handler has not run before.
models::ReqContext& ReqContextOf(const http::Request& request);

/// A middleware of a request's chain, made implicitly from a function of one of these shapes:
///
///   http::Handler (http::Handler next)                       a `Middleware`
///   void (http::ResponseWriter&, http::Request&)
///   void (http::ResponseWriter&, http::Request&, web::Context&)
///   void (web::Context&)
///   void (models::ReqContext&)
///   response::Response (models::ReqContext&)                 written unless it is empty
///   void (http::ResponseWriter&, http::Request&, models::ReqContext&)
///
/// Any other does not compile. After all but a middleware, the chain goes on only while nothing is written. The
/// function is called from many tasks at once.
class Handler {
 public:
  template <class Function>
    requires(!std::same_as<Function, Handler>)
  Handler(Function function) {
    if constexpr (std::is_invocable_r_v<http::Handler, const Function&, http::Handler>) {
      middleware = std::move(function);
    } else {
      middleware = Link([function = std::move(function)](Context& context) { Call(function, context); });
    }
  }

  /// This middleware in front of the rest of a chain.
  http::Handler Then(http::Handler next) const { return middleware(std::move(next)); }

 private:
  static Middleware Link(std::function<void(Context&)> step);

  template <class Function>
  static void Call(const Function& function, Context& context) {
    using Writer = http::ResponseWriter;
    using models::ReqContext;
    if constexpr (std::invocable<const Function&, Writer&, http::Request&>) {
      function(context.Resp(), context.Req());
    } else if constexpr (std::invocable<const Function&, Writer&, http::Request&, Context&>) {
      function(context.Resp(), context.Req(), context);
    } else if constexpr (std::invocable<const Function&, Writer&, http::Request&, ReqContext&>) {
      function(context.Resp(), context.Req(), ReqContextOf(context.Req()));
    } else if constexpr (std::invocable<const Function&, Context&>) {
      static_assert(std::is_void_v<decltype(function(context))>,
                    "a handler that returns a response takes a ReqContext");
      function(context);
    } else {
      static_assert(std::invocable<const Function&, ReqContext&>, "unexpected handler type");
      ReqContext& reqContext = ReqContextOf(context.Req());
      if constexpr (std::is_void_v<decltype(function(reqContext))>) {
        function(reqContext);
      } else {
        function(reqContext).WriteTo(reqContext);
      }
    }
  }

  Middleware middleware;
};

using Handlers = std::vector<Handler>;

/// The handlers, first to last, in front of `last`.
http::Handler Chain(std::span<const Handler> links, http::Handler last);

}  // namespace lumeris::web
