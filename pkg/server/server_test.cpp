#include "pkg/server/server.h"

#include <unistd.h>

#include "base/net/listener.h"
#include "base/os/file.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/provisioning/provisioning.h"
#include "pkg/setting/cfg.h"

namespace lumeris::server {
namespace {

constexpr errors::Named ErrBroken{"broken"};

class Worker : public registry::BackgroundService, public registry::CanBeDisabled {
 public:
  explicit Worker(std::function<Result<>(const Context&)> work = tasks::WaitForEnd) : work(std::move(work)) {}

  Result<> Run(const Context& ctx) override {
    started.Set();
    return work(ctx);
  }

  bool IsDisabled() const override { return disabled; }

  bool disabled = false;
  tasks::Signal started;

 private:
  std::function<Result<>(const Context&)> work;
};

class ServerTest : public testing::Test {
 protected:
  std::unique_ptr<Server> Make(std::vector<registry::BackgroundService*> services, const Options& options = {}) {
    return MUST(Server::New(options, {cfg, catalogue, {std::move(services)}}));
  }

  setting::Cfg cfg;
  prom::Registry registry;
  metrics::Catalogue catalogue{registry};
};

TEST_F(ServerTest, RunsUntilItIsShutDownAndTellsTheServiceManager) {
  const testkit::TempFolder folder;
  const auto manager = MUST(net::ListenPacket({}, net::Network::UnixDatagram, folder / "notify"));
  const testkit::ScopedEnv socket("NOTIFY_SOCKET", folder / "notify");
  Worker lasting;
  Worker brief([](const Context&) -> Result<> { return {}; });
  Worker off;
  off.disabled = true;

  const auto server = Make({&off, &brief, &lasting}, {.PidFile = folder / "run/pid"});
  EXPECT_EQ(MUST(os::ReadFile(folder / "run/pid")), std::to_string(getpid()));
  EXPECT_EQ(MUST(os::Stat(folder / "run")).Permissions, 0700);

  tasks::Group running;
  running.Start([&](const Context&) { return server->Run(); });
  char message[16];
  EXPECT_EQ(std::string_view(message, MUST(manager->Read({}, message))), "READY=1");
  MUST(lasting.started.Wait({}));

  EXPECT_OK(server->Shutdown({}, "test"));
  EXPECT_OK(running.Wait());
  EXPECT_FALSE(off.started.IsSet());
}

TEST_F(ServerTest, OneFailureStopsAllAndNamesItsService) {
  Worker lasting;
  Worker failing([](const Context&) -> Result<> { return ErrBroken; });
  const auto server = Make({&lasting, &failing});

  const Result<> outcome = server->Run();
  EXPECT_FAILS(outcome, ErrBroken);
  EXPECT_FAILS(outcome, "server::Worker run error: broken");
  EXPECT_EQ(server->ExitCode(outcome), 1);
}

TEST_F(ServerTest, PluginProcessesLastUntilAllOthersHaveEnded) {
  Context lasting;
  tasks::Signal known;
  Worker processes([&](const Context& ctx) {
    lasting = ctx;
    known.Set();
    return tasks::WaitForEnd(ctx);
  });
  Worker busy([&](const Context& ctx) -> Result<> {
    MUST(known.Wait({}));
    std::ignore = tasks::WaitForEnd(ctx);
    EXPECT_FALSE(lasting.IsDone());
    return {};
  });
  Worker failing([&](const Context&) -> Result<> {
    MUST(busy.started.Wait({}));
    return ErrBroken;
  });
  const auto server = MUST(Server::New(
      {}, {.Cfg = cfg, .Metrics = catalogue, .Background = {{&busy, &failing}}, .PluginProcesses = &processes}));
  EXPECT_FAILS(server->Run(), ErrBroken);
  EXPECT_TRUE(lasting.IsDone());
}

TEST_F(ServerTest, AStopBeforeTheStartIsClean) {
  Worker worker;
  const auto server = Make({&worker});

  EXPECT_FAILS(server->Shutdown(Context().WithTimeout(0s), "first"), "timeout waiting for shutdown");
  EXPECT_OK(server->Shutdown({}, "second"));
  EXPECT_OK(server->Run());
  EXPECT_FALSE(worker.started.IsSet());
}

TEST_F(ServerTest, RolesComeBeforeProvisioningAndEitherStopsTheStart) {
  struct Steps : accesscontrol::RoleRegistry, provisioning::ProvisioningService {
    MOCK_METHOD(Result<>, RegisterFixedRoles, (const Context&), (override));
    MOCK_METHOD(Result<>, RunInitProvisioners, (const Context&), (override));
  } steps;
  const testing::InSequence order;
  EXPECT_CALL(steps, RegisterFixedRoles)
      .WillOnce(testing::Return(errors::New("roles")))
      .WillOnce(testing::Return(Result<>()));
  EXPECT_CALL(steps, RunInitProvisioners).WillOnce(testing::Return(errors::New("provisioning")));

  EXPECT_FAILS(Server::New({}, {cfg, catalogue, {}, nullptr, &steps, &steps}), "roles");
  EXPECT_FAILS(Server::New({}, {cfg, catalogue, {}, nullptr, &steps, &steps}), "provisioning");
}

}  // namespace
}  // namespace lumeris::server
