/*
 * Serves one request through a handler that runs two login hooks, and reads their order off the
 * user name that both extend.
 */
#include "pkg/services/hooks/hooks.h"

#include "base/testkit/expect.h"
#include "pkg/models/login_info.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::hooks {
namespace {

using namespace web::testkit;

TEST(HooksService, LoginHooksRunInOrderOnTheSameAttemptAndRequest) {
  const auto hooks = ProvideService();
  hooks->AddLoginHook([](models::LoginInfo& info, models::ReqContext&) { info.LoginUsername += " first"; });
  hooks->AddLoginHook(
      [](models::LoginInfo& info, models::ReqContext& c) { info.LoginUsername += " " + c.Query("then"); });

  // Declared outside the handler, so that it can be read after the request: "ann" becomes "ann
  // first", then the query adds "second".
  models::LoginInfo attempt{.LoginUsername = "ann"};
  const auto signIn = [&](models::ReqContext& c) { hooks->RunLoginHook(attempt, c); };
  ServeThrough({WithReqContext(), signIn, Says("done")}, "/login?then=second");
  EXPECT_EQ(attempt.LoginUsername, "ann first second");
}

}  // namespace
}  // namespace lumeris::hooks
