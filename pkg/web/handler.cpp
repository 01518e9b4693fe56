#include "pkg/web/handler.h"

#include "pkg/services/contexthandler/from_context.h"

namespace lumeris::web {

models::ReqContext& ReqContextOf(const http::Request& request) {
  models::ReqContext* reqContext = contexthandler::FromContext(request.Context);
  if (reqContext == nullptr) {
    errors::Fail("no *models.ReqContext found");
  }
  return *reqContext;
}

Middleware Handler::Link(std::function<void(Context&)> step) {
  return [step = std::move(step)](http::Handler next) -> http::Handler {
    return [step, next = std::move(next)](http::ResponseWriter& writer, http::Request& request) {
      Context& context = ContextOf(request);
      const Context::Binding binding(context, writer, request);
      ResponseWriter& response = context.Resp();
      // A middleware may have refused the request and still have called on.
      if (!response.Written()) {
        step(context);
      }
      if (!response.Written()) {
        next(response, request);
      }
    };
  };
}

http::Handler Chain(std::span<const Handler> links, http::Handler last) {
  http::Handler chain = std::move(last);
  for (auto link = links.rbegin(); link != links.rend(); ++link) {
    chain = link->Then(std::move(chain));
  }
  return chain;
}

}  // namespace lumeris::web
