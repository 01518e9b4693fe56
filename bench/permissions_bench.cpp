// A guarded request through the whole server on SQLite with the shipped settings: for a user with 10,000 permissions it
// takes at most twice as long as for one with 100. All are on one action, and the one that is needed sorts last.

#include <cstdio>

#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/output.h"
#include "pkg/middleware/guards.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/web/testkit/app.h"

namespace lumeris {
namespace {

constexpr int Rounds = 5;
constexpr int RequestsPerRound = 1000;
constexpr int LastTeamID = 99'999;

testkit::Account UserWith(const testkit::Console& console, int permissionCount) {
  const testkit::Account account = console.NewUser(text::Format("holder%d", permissionCount));
  std::vector<accesscontrol::Permission> permissions;
  for (int index = permissionCount - 1; index >= 0; --index) {
    permissions.push_back({.Action = "teams:read", .Scope = text::Format("teams:id:%d", LastTeamID - index)});
  }
  accesscontrol::testkit::Grant(*console.Services().SQLStore, {.UserID = account.ID}, permissions);
  return account;
}

double MicrosecondsPerRequest(testkit::Caller& browser) {
  const std::string target = text::Format("/api/guarded/%d", LastTeamID);
  const tasks::Clock& clock = tasks::Clock::System();
  const Instant start = clock.Monotonic();
  for (int request = 0; request < RequestsPerRound; ++request) {
    if (const int status = browser.Get(target).Status; status != http::StatusOK) {
      errors::Fail("the guard answered %d", status);
    }
  }
  return clock.Since(start) / 1.0us / RequestsPerRound;
}

void Run() {
  testkit::Console console({.RealTime = true});
  log::SetOutputs({});
  const accesscontrol::Middleware authorize(*console.Services().AccessControl);
  console.Services().RouteRegister->Get(
      "/api/guarded/:teamId",
      authorize(middleware::RequireOrgAdmin, {accesscontrol::ActionTeamsRead, accesscontrol::TeamByURLParamScope}),
      web::testkit::Says("{}"));

  testkit::Caller few = console.As(UserWith(console, 100));
  testkit::Caller many = console.As(UserWith(console, 10'000));
  // In turns, so that both meet the same machine. The sums include the filling of the cache.
  double withFew = 0;
  double withMany = 0;
  for (int round = 0; round < Rounds; ++round) {
    withFew += MicrosecondsPerRequest(few) / Rounds;
    withMany += MicrosecondsPerRequest(many) / Rounds;
  }
  std::printf(
      "A guarded request, 10,000 permissions against 100: %.1f us against %.1f us, ratio %.2f (target: 2 or less)\n",
      withMany, withFew, withMany / withFew);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::Run();
}
