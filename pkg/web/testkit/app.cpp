/*
 * Lets a test send requests through a chain of handlers and look at the answers, with no server
 * between them. The handlers made here go into an App, and each way of serving comes down to the
 * one that records what the framework answers to a finished request.
 */
#include "pkg/web/testkit/app.h"

#include "pkg/services/contexthandler/ctxkey/ctxkey.h"

namespace lumeris::web::testkit {

Handler WithReqContext(Identify identify) {
  return [identify = std::move(identify), logger = log::New("context")](Context& context) {
    // Each request gets a ReqContext of its own, while the logger is made once and shared.
    // `identify` has to run before the pointer is moved into the request's context.
    auto reqContext = std::make_shared<models::ReqContext>(context, logger);
    if (identify) {
      identify(*reqContext);
    }
    context.Req().Context = context.Ctx().With(ctxkey::Key, std::move(reqContext));
  };
}

Identify SignedInAs(const roletype::RoleType& role) {
  return [role](models::ReqContext& context) {
    context.IsSignedIn = true;
    context.UserID = 7;
    context.OrgID = 1;
    context.OrgRole = role;
  };
}

Handler Says(std::string text) {
  return [text = std::move(text)](Context& context) { context.Resp().Write(text).Ignore(); };
}

App::App(std::string_view mode) {
  settings->Env = mode;
}

Recorder App::Serve(http::Request request) const {
  return http::testkit::Record(AsHandler(), std::move(request));
}

Recorder App::Serve(std::string_view method, std::string_view target, http::Header header, std::string body) const {
  return Serve(http::testkit::IncomingRequest(method, target, std::move(header), std::move(body)));
}

Recorder ServeThrough(const Handlers& links, std::string_view target, http::Header header, std::string_view mode) {
  App app(mode);
  // No route is registered, so any path ends at these handlers.
  app.NotFound(links);
  return app.Serve("GET", target, std::move(header));
}

}  // namespace lumeris::web::testkit
