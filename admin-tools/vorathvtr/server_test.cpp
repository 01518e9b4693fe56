#include "admin-tools/vorathvtr/server.h"

#include "base/tasks/clock.h"
#include "base/testkit/expect.h"

namespace lumeris::vorathvtr {
namespace {

TEST(Server, SilenceEndsWhatTimersRun) {
  // Stands in for a server that never answers: only the request's own deadline ends the wait.
  const auto staySilent = [](const http::Request& request) -> Result<http::Response> {
    EXPECT_LE(request.Context.Deadline(), tasks::DeadlineAfter(30s)) << request.URL.Path;
    return ErrDeadlineExceeded;
  };
  const Server server({.Transport = http::RoundTripperFunc(staySilent)}, "https://vtr.example/");
  EXPECT_TRUE(server.GetSessionSettings({}).Is(ErrDeadlineExceeded));
  EXPECT_TRUE(server.UpdateStatus({}, "a", {}).Is(ErrDeadlineExceeded));
}

}  // namespace
}  // namespace lumeris::vorathvtr
