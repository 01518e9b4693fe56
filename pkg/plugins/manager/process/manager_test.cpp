/*
 * Runs the manager on real processes, which are shell scripts that the fixture writes and
 * registers as gRPC back ends. The tests kill them by signal and advance a manual clock, since the
 * manager looks for ended processes on its ticks. A starting process writes its id to a file,
 * which tells a new process from the old one.
 */
#include "pkg/plugins/manager/process/manager.h"

#include <csignal>

#include "base/net/listener.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/plugins/backendplugin/grpcplugin/grpc_plugin.h"
#include "pkg/plugins/testkit/process.h"

namespace lumeris::plugins::process {
namespace {

class ProcessManagerTest : public testing::Test {
 protected:
  /// Registers a plug-in whose process only writes down its id and seems to listen.
  std::shared_ptr<Plugin> Register(const std::string& id) {
    JSONData manifest;
    manifest.ID = id;
    manifest.Backend = true;
    auto plugin = std::make_shared<Plugin>(std::move(manifest));
    // `exec` lets `sleep` keep the shell's process id, so the id written down is that of the
    // process to kill. It is written before the line with the listener's address, and so is there
    // once the start has succeeded.
    const std::string executable =
        plugins::testkit::WriteExecutable(folder, id,
                                          text::Format("echo $$ >%s/%s.pid; echo '1|2|tcp|%s|grpc'; exec sleep 1000",
                                                       folder.Path(), id, listener->Addr().String()));
    const auto factory = grpcplugin::NewFactory({.ExecutablePath = executable}, tracer);
    plugin->RegisterClient(MUST(factory(id, plugin->Logger(), {})));
    // Needed for `Run`, which stops what it finds in the registry.
    MUST(registry.Add(plugin));
    return plugin;
  }

  pid_t ProcessOf(const std::string& id) const {
    const std::string text = MUST(os::ReadFile(folder / (id + ".pid")));
    return static_cast<pid_t>(MUST(text::ParseInt(text::TrimSpace(text))));
  }

  // Signal 0 isn't delivered and just checks that the process exists. One that has ended but
  // wasn't waited for still exists, so false also means that it was reaped.
  static bool Runs(pid_t process) { return kill(process, 0) == 0; }

  const Context ctx;
  const lumeris::testkit::TempFolder folder;
  const std::unique_ptr<net::Listener> listener = MUST(net::Listen(ctx, net::Network::TCP, "127.0.0.1:0"));
  tracing::testkit::RecordingTracer tracer;
  lumeris::testkit::ManualClock clock;
  registry::InMemory registry;
  Manager manager{registry, clock};
};

TEST_F(ProcessManagerTest, StartsAProcessAgainUntilThePluginIsRemoved) {
  const auto plugin = Register("a");
  ASSERT_OK(manager.Start(ctx, plugin));
  // The second round shows that the watching goes on after a restart.
  for (int round = 0; round < 2; ++round) {
    const pid_t process = ProcessOf("a");
    kill(process, SIGKILL);
    // The exit has to be noticed before the clock moves, or the tick would find the process alive
    // and do nothing.
    EXPECT_SOON(plugin->Client()->Exited(), true);
    // The ticker has to be waiting already, or it could miss the advance.
    clock.AwaitTimers(1);
    clock.Advance(1s);
    EXPECT_SOON(plugin->Client()->Exited(), false);
    EXPECT_NE(ProcessOf("a"), process);
    EXPECT_FALSE(Runs(process));
  }

  ASSERT_OK(manager.Stop(*plugin));
  EXPECT_TRUE(plugin->IsDecommissioned());
  EXPECT_FALSE(Runs(ProcessOf("a")));
  EXPECT_FAILS(plugin->Start(ctx), std::string("plugin is being removed"));
}

TEST_F(ProcessManagerTest, LeavesNoProcessBehind) {
  const auto killed = Register("a");
  const auto running = Register("b");
  ASSERT_OK(manager.Start(ctx, killed));
  ASSERT_OK(manager.Start(ctx, running));
  kill(ProcessOf("a"), SIGKILL);

  const CancelScope server = ctx.WithCancel();
  // Cancelled beforehand, so that `Run` goes straight on to stopping.
  server.Cancel();
  EXPECT_FAILS(manager.Run(server), ErrCanceled);
  // Time for ten ticks, in which a supervision that was still running would start `a` again and
  // write a new id.
  clock.Advance(10s);
  EXPECT_FALSE(Runs(ProcessOf("a")));
  EXPECT_FALSE(Runs(ProcessOf("b")));
  EXPECT_FAILS(manager.Start(ctx, Register("late")), ErrCanceled);
}

}  // namespace
}  // namespace lumeris::plugins::process
