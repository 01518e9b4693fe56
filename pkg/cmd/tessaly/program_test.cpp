// The built program, started and asked as its users would.

#include <csignal>
#include <deque>

#include "base/http/testkit/raw_client.h"
#include "base/json/json.h"
#include "base/net/dial.h"
#include "base/net/listener.h"
#include "base/net/testkit/certificates.h"
#include "base/os/executable.h"
#include "base/os/file.h"
#include "base/regex/regex.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/installation.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::tessaly {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Words = std::vector<std::string>;

Words operator+(Words first, const Words& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

std::string Curl(const Words& arguments) {
  return testkit::Run({.Arguments = Words{"curl", "--silent", "--show-error", "--noproxy", "*"} + arguments}).Output;
}

class Program : public testing::Test, public testkit::Installation {
 protected:
  static void ExpectAnswers(const std::string& url, const Words& options = {}) {
    EXPECT_EQ(Curl(options + Words{url + "/healthz"}), "Ok");
    EXPECT_THAT(Curl(options + Words{url + "/api/health"}), HasSubstr(R"("database": "ok")"));
    EXPECT_THAT(Curl(options + Words{url + "/robots.txt"}), StartsWith("User-agent"));

    const std::string metrics = Curl(options + Words{url + "/metrics"});
    EXPECT_THAT(metrics, HasSubstr("\nardentix_lumeris_tessaly_build_info{"));
    const testkit::Outcome checked = testkit::Run({.Arguments = {"promtool", "check", "metrics"}, .Input = metrics});
    EXPECT_THAT(checked.Status, testing::AnyOf(0, 3)) << checked.Output;  // 3: it only dislikes names, which must stay.
  }
};

TEST_F(Program, StartsOnItsEmbeddedDatabaseAnswersAndStops) {
  auto server = Start(Server({"--pidfile", home / "run/pid"}));
  ExpectAnswers("http://" + address);
  EXPECT_EQ(MUST(os::ReadFile(home / "run/pid")), std::to_string(server->ID()));
  EXPECT_EQ(MUST(os::Stat(home / "data/zephrin.db")).Permissions, 0640);

  const std::string first = Stop(*server);
  EXPECT_THAT(first, HasSubstr("address=" + address + " protocol=http"));
  EXPECT_THAT(first, HasSubstr("Created default admin"));
  EXPECT_THAT(first, HasSubstr("System signal: terminated"));
  EXPECT_THAT(first, Not(HasSubstr("elevated privileges")));

  const std::string second = Stop(*Start(Server()), SIGINT);
  EXPECT_THAT(second, HasSubstr("performed=0"));
  EXPECT_THAT(second, Not(HasSubstr("Created default admin")));
  EXPECT_THAT(second, HasSubstr("System signal: interrupt"));
}

TEST_F(Program, ArgumentsPrevailOverTheEnvironmentAndThatOverTheFile) {
  home.Write("conf/custom.ini", "[metrics.environment_info]\nfile = file\nvariable = file\nargument = file\n");
  testkit::Command command = Server({"--configOverrides", "cfg:metrics.environment_info.argument=argument"});
  command.Environment = {{"ZQ_METRICS_ENVIRONMENT_INFO_VARIABLE", "variable"},
                         {"ZQ_METRICS_ENVIRONMENT_INFO_ARGUMENT", "variable"}};
  const auto server = Start(command);
  EXPECT_THAT(Curl({address + "/metrics"}),
              HasSubstr(R"(_environment_info{argument="argument",file="file",variable="variable"} 1)"));
  Stop(*server);
}

TEST_F(Program, SpeaksHTTP2OnlyWhenToldTo) {
  const net::testkit::Authority authority;
  const net::testkit::Credentials credentials = authority.Issue();
  const Words trusting{"--cacert", home.Write("root.pem", authority.Root())};
  const Words certificate{"cfg:server.cert_file=" + home.Write("cert.pem", credentials.Certificate),
                          "cfg:server.cert_key=" + home.Write("key.pem", credentials.Key)};

  for (const auto& [protocol, version] : {std::pair("h2", "Ok2"), std::pair("https", "Ok1.1")}) {
    const auto server = Start(Server(certificate + Words{std::string("cfg:server.protocol=") + protocol}));
    EXPECT_EQ(Curl(trusting + Words{"--write-out", "%{http_version}", "https://" + address + "/healthz"}), version);
    ExpectAnswers("https://" + address, trusting);
    Stop(*server);
  }
}

TEST_F(Program, AUnixSocketGoesWithACleanStopAndBlocksTheStartAfterACrash) {
  const std::string socket = home / "tessaly.sock";
  const Words settings{"cfg:server.protocol=socket", "cfg:server.socket=" + socket};
  auto server = Start(Server(settings));
  EXPECT_EQ(MUST(os::Stat(socket)).Permissions, 0660);
  ExpectAnswers("http://localhost", {"--unix-socket", socket});
  Stop(*server);

  server = Start(Server(settings));
  server.reset();
  const testkit::Outcome blocked = testkit::Run(Server(settings));
  EXPECT_EQ(blocked.Status, 1);
  EXPECT_THAT(blocked.Output,
              HasSubstr("api::HTTPServer run error: failed to open listener for socket " + socket + ": "));
}

TEST_F(Program, AStopClosesIdleConnectionsAndFinishesTheRequestsInFlight) {
  const std::string large(32 << 20, 'x');  // More than the sockets hold, so the answer waits for its reader.
  home.Write("public/large.bin", large);
  const auto server = Start(Server());

  http::testkit::RawClient idle(address);
  idle.Send("GET /healthz HTTP/1.1\r\nHost: localhost\r\n\r\n");
  idle.ReadThrough("\r\n\r\nOk");
  http::testkit::RawClient busy(address);
  busy.Send("GET /public/large.bin HTTP/1.1\r\nHost: localhost\r\n\r\n");
  busy.ReadThrough("\r\n\r\n");

  server->Signal(SIGTERM);
  EXPECT_EQ(MUST(idle.ReadToEnd()), "");
  server->Signal(SIGTERM);
  EXPECT_EQ(MUST(busy.ReadToEnd()).size(), large.size());
  EXPECT_EQ(server->Wait().Status, 0);
}

TEST_F(Program, AHangUpOpensTheLogFileAgain) {
  const auto server = Start(Server({"cfg:log.mode=console file", "cfg:log.file.format=json"}));
  const std::string file = home / "data/log/" + MUST(os::ReadDirectory(home / "data/log")).at(0).Name;
  MUST(os::Rename(file, file + ".1"));

  server->Signal(SIGHUP);
  Stop(*server);
  EXPECT_THAT(MUST(os::ReadFile(file + ".1")), HasSubstr(R"("logger":"settings")"));
  EXPECT_THAT(MUST(os::ReadFile(file)), HasSubstr(R"("msg":"Shutdown started")"));
}

TEST_F(Program, IsReadyOnlyOnceItListens) {
  const auto manager = MUST(net::ListenPacket({}, net::Network::UnixDatagram, "@ready-" + port));
  testkit::Command command = Server();
  command.Environment = {{"NOTIFY_SOCKET", "@ready-" + port}};
  char message[16];
  {
    const auto rival = MUST(net::Listen({}, net::Network::TCP, address));
    EXPECT_EQ(testkit::Run(command).Status, 1);
    MUST(MUST(net::Dial({}, net::Network::UnixDatagram, "@ready-" + port))->Write({}, "nothing"));
    EXPECT_EQ(std::string_view(message, MUST(manager->Read({}, message))), "nothing");
  }
  testkit::Process server(command);
  EXPECT_EQ(std::string_view(message, MUST(manager->Read({}, message))), "READY=1");
  EXPECT_OK(net::Dial({}, net::Network::TCP, address));
  Stop(server);
}

TEST_F(Program, TakesAllDescriptorsThatItMayAndSaysWhenTheyRunOut) {
  testkit::Command command = Server();
  command.Arguments = Words{"prlimit", "--nofile=64:256"} + command.Arguments;
  const auto server = Start(command);
  std::deque<http::testkit::RawClient> clients;
  const auto ask = [](http::testkit::RawClient& client, std::string_view path) {
    client.Send(text::Format("HEAD %s HTTP/1.1\r\nHost: localhost\r\n\r\n", path));
    return client.ReadThrough("\r\n\r\n");
  };
  while (clients.size() < 100) {
    ASSERT_THAT(ask(clients.emplace_back(address), "/robots.txt"), StartsWith("HTTP/1.1 200"));
  }
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer's check of dynamic types needs descriptors of its own, and fails without";
#endif
  while (clients.size() < 300) {
    clients.emplace_back(address);
  }
  server->AwaitOutput("Cannot take new connections");
  EXPECT_THAT(ask(clients.front(), "/robots.txt"), StartsWith("HTTP/1.1 500"));
  EXPECT_THAT(server->AwaitOutput("Cannot open static file"), HasSubstr("too many open files"));

  clients.clear();
  EXPECT_EQ(Curl({address + "/healthz"}), "Ok");
  Stop(*server);
}

TEST_F(Program, OffersProfilesAndWritesATrace) {
  const std::string profilingPort = std::to_string(testkit::FreePort());
  const std::string traceFile = home.Write("trace.json", "from an earlier run");
  testkit::Command command = Server({"--profile", "--profile-port", profilingPort, "--tracing-file", traceFile});
  command.Environment = {{"ZQ_DIAGNOSTICS_TRACING_ENABLED", "true"}};
  const auto server = Start(command);
  EXPECT_THAT(Curl({"localhost:" + profilingPort + "/debug/pprof/threads?debug=1"}),
              HasSubstr("server::Server::Run\n"));

  EXPECT_THAT(Stop(*server), StartsWith("diagnostics: pprof profiling enabled addr localhost port " + profilingPort +
                                        "\ndiagnostics: tracing enabled file " + traceFile + "\n"));
  const std::string trace = MUST(os::ReadFile(traceFile));
  EXPECT_OK(json::Parse(trace));
  EXPECT_THAT(trace, HasSubstr("wait: lumeris::server::Server::"));
}

TEST_F(Program, RunsOnWhenTheProfilingAddressCannotBeOpened) {
  const auto server = Start(Server({"--profile", "--profile-port", "65536"}));
  EXPECT_THAT(Stop(*server), HasSubstr("diagnostics: going on without profiling: listen tcp"));
}

TEST_F(Program, RunsOnDatabaseServers) {
  for (const char* driver : {"postgres", "mysql"}) {
    const sql::testkit::TestDatabase database(driver);
    const auto server =
        Start(Server({"--config", home.Write("other.ini", sqlstore::testkit::DatabaseSettings(database))}));
    ExpectAnswers("http://" + address);
    EXPECT_EQ(MUST(database.Open()->QueryValue({}, "SELECT name FROM org")).Text(), "Main Org.");
    Stop(*server);
  }
}

TEST_F(Program, ASignalDuringTheStartLeavesNoPluginBehind) {
  home.Write("data/plugins/a/plugin.json", R"({"id": "a", "type": "app", "backend": true, "executable": "run"})");
  const std::string script = "#!/bin/sh\necho \"I am $$.\" >&2\nexec sleep 1000\n";
  MUST(os::ChangePermissions(home.Write(text::Concat("data/plugins/a/run_linux_", os::Architecture), script), 0755));
  testkit::Process server(Server({"cfg:plugins.allow_loading_unsigned_plugins=a"}));
  const std::string output = server.AwaitOutput("I am ");
  const auto plugin = regex::Regex::MustCompile(R"(I am (\d+)\.)").Find(output);
  Stop(server);
  ASSERT_TRUE(plugin);
  EXPECT_EQ(kill(std::stoi(std::string((*plugin)[1])), 0), -1);
}

TEST_F(Program, AFailedStartSaysWhyAndKeepsSecrets) {
  const std::pair<Words, const char*> cases[] = {
      {{"--config", "/missing.ini"}, "/missing.ini"},
      {{"--pidfile", "/proc/version/pid", "cfg:log.enabled=false"}, "Failed to verify pid directory"},
      {{"--pidfile", "/proc/version/pid", "cfg:log.mode=file", "cfg:log.file.file_name=/dev/full",
        "cfg:log.file.log_rotate=false"},
       "Failed to verify pid directory"},
      {{"cfg:database.url=postgres://admin:hunter2@" + address + "/db"}, "Failed to start Lumeris. error: "},
      {{"--tracing", "--tracing-file", "/missing/trace.out"}, "Critical error"},
      {{"cfg:server.protocol=https"}, "cert_file cannot be empty when using HTTPS"},
  };
  for (const auto& [arguments, message] : cases) {
    const testkit::Outcome outcome = testkit::Run(Server(arguments));
    EXPECT_EQ(outcome.Status, 1) << message;
    EXPECT_THAT(outcome.Output, HasSubstr(message));
    EXPECT_THAT(outcome.Output, Not(HasSubstr("hunter2")));
  }
}

TEST(CommandLine, AnswersWithoutStartingAnything) {
  const struct {
    Words arguments;
    int status;
    const char* pattern;
  } cases[] = {
      {{}, 0, "server +server <server options>"},
      {{"--version"}, 0, "^lumeris version [0-9.]+\n$"},
      {{"--other"}, 1, "^Error: ✗ flag provided but not defined: -other\n$"},
      {{"serve"}, 1, "^lumeris: 'serve' is not a lumeris command. See '/.*/tessaly --help'.\n$"},
      {{"server", "-v"}, 0, "^Version [0-9.]+ \\(commit: [^,]+, branch: [^)]+\\)\n$"},
      {{"server", "-vv"}, 0, "\nDependencies:\n.*sqlite3 3\\."},
      {{"server", "-h"}, 1, "^Usage of server:\n  -config string\n.*help requested\n$"},
      {{"server"}, 1, "^failed to parse ZQ_DIAGNOSTICS_PROFILING_PORT environment variable to unsigned integer\n$"},
  };
  for (const auto& [arguments, status, pattern] : cases) {
    const testkit::Outcome outcome = testkit::Run({.Arguments = Words{testkit::BuiltProgram("tessaly")} + arguments,
                                                   .Environment = {{"ZQ_DIAGNOSTICS_PROFILING_PORT", "-1"}}});
    EXPECT_EQ(outcome.Status, status) << pattern;
    EXPECT_THAT(outcome.Output, ContainsRegex(pattern));
  }
}

}  // namespace
}  // namespace lumeris::tessaly
