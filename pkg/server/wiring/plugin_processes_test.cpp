#include <csignal>

#include "base/http/testkit/raw_client.h"
#include "base/net/dial.h"
#include "base/os/executable.h"
#include "base/tasks/group.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/plugins/client.h"
#include "pkg/plugins/testkit/process.h"
#include "pkg/server/server.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/secrets/kvstore/kvstore.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {
namespace {

using plugins::testkit::PeerScript;
using plugins::testkit::WriteExecutable;

class PluginProcesses : public testing::Test {
 protected:
  PluginProcesses() {
    folder.Write("plugins/a/plugin.json",
                 R"({"id": "ext", "type": "datasource", "backend": true, "executable": "run"})");
    WriteExecutable(folder, text::Concat("plugins/a/run_linux_", os::Architecture), PeerScript("Data Diagnostics"));
    folder.Write("plugins/b/plugin.json", R"({"id": "vault", "type": "secretsmanager", "backend": true})");
    WriteExecutable(folder, text::Concat("plugins/b/secrets_plugin_start_linux_", os::Architecture),
                    PeerScript("Diagnostics SecretsManager"));
    folder.Write("plugins/c/plugin.json", R"({"id": "press", "type": "renderer", "backend": true})");
    WriteExecutable(folder, text::Concat("plugins/c/plugin_start_linux_", os::Architecture),
                    PeerScript("Diagnostics Renderer"));
    console.emplace(testkit::Console::Options{
        .Settings =
            "[paths]\nplugins = " + folder.Path() +
            "/plugins\n[plugins]\nallow_loading_unsigned_plugins = ext,vault,press\n[secrets]\nuse_plugin = true",
        .RealTime = true});
    console->Start();
  }

  Result<pid_t> ProcessOf(const std::string& id) const {
    const backend::CheckHealthResult health =
        TRY(console->Services().PluginClient->CheckHealth({}, {.PluginContext = {.PluginID = id}}));
    return static_cast<pid_t>(MUST(text::ParseInt(health.JSONDetails)));
  }

  const testkit::TempFolder folder;
  std::optional<testkit::Console> console;
};

TEST_F(PluginProcesses, ComeBackWhenKilledAndGoWithTheServer) {
  const auto next = [&](const std::string& id, pid_t former) {
    pid_t process = former;
    EXPECT_SOON(process = ProcessOf(id).Or(former), testing::Ne(former)) << id;
    return process;
  };
  std::vector<pid_t> processes;
  for (const std::string id : {"ext", "vault", "press"}) {
    const pid_t first = next(id, 0);
    kill(first, SIGKILL);
    processes.push_back(next(id, first));
  }
  EXPECT_OK(console->Services().SecretsStore->Set({}, 1, "rain", "datasource", "{}"));
  console.reset();
  for (const pid_t process : processes) {
    EXPECT_EQ(kill(process, 0), -1);
  }
}

TEST_F(PluginProcesses, KeepTheServersSecrets) {
  ASSERT_THAT(console->As(console->Admin()).Post("/api/datasources", R"({"name": "rain", "type": "ext",
      "access": "proxy", "secureJsonData": {"password": "geheim"}})"),
              testkit::Answered(200));
  const wiring::Graph& graph = console->Services();
  EXPECT_EQ(MUST(graph.SecretsStore->Get({}, 1, "rain", "datasource")), R"({"password":"geheim"})");
  EXPECT_EQ(
      MUST(graph.SQLStore->FromSession(
          {}, [](db::DBSession& session) { return session.Table("secrets").Where("type = ?", "datasource").Count(); })),
      0);
}

TEST_F(PluginProcesses, ServeTheRequestsThatAStopWaitsFor) {
  constexpr std::string_view Body =
      R"({"name": "rain", "type": "ext", "access": "proxy", "secureJsonData": {"password": "geheim"}})";
  http::testkit::RawClient client(console->Address());
  client.Send(
      text::Format("POST /api/datasources HTTP/1.1\r\nHost: localhost\r\nContent-Type: application/json\r\n"
                   "Cookie: zephrin_session=%s\r\nExpect: 100-continue\r\nContent-Length: %d\r\n\r\n",
                   console->As(console->Admin()).Cookies.at("zephrin_session"), Body.size()));
  client.ReadThrough("100 Continue\r\n\r\n");

  tasks::Group stopping;
  stopping.Start([&](const Context& ctx) { return console->Services().Server->Shutdown(ctx, "test"); });
  EXPECT_SOON(net::Dial({}, net::Network::TCP, console->Address()).Ok(), false);
  for (int i = 0; i < 100; ++i) {  // Time enough for processes to end that were told to.
    ASSERT_OK(ProcessOf("vault").Status());
  }
  client.Send(Body);
  EXPECT_THAT(client.ReadThrough("\r\n"), testing::HasSubstr("200 OK"));
  EXPECT_OK(stopping.Wait());
}

}  // namespace
}  // namespace lumeris::wiring
