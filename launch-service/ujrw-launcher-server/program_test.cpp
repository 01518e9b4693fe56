#include <sys/stat.h>

#include <csignal>

#include "base/http/client.h"
#include "base/http/testkit/test_server.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "launch-service/testkit/installed_launcher.h"

namespace lumeris {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;

/// The inventory, and the Ardentix servers of three data centres, behind TLS. All take only the caller's own token.
class Suite {
 public:
  std::string Port() const { return PortOf(server); }
  const std::string& Root() const { return server.Root(); }

 private:
  static std::string PortOf(const http::testkit::TestServer& server) {
    return std::string(text::CutLast(server.Address(), ":").After);
  }

  std::string ListServers() const {
    const std::pair<std::string_view, std::string> dataCenters[] = {
        {"good", server.URL()},
        {"stranger", stranger.URL()},  // Nobody trusted vouches for it.
        {"misnamed", "https://127.1:" + Port()},
    };
    return text::Concat("[",
                        text::Join(dataCenters, ",",
                                   [](const auto& entry) {
                                     return text::Format(R"({"datacenter":{"display_name":"%s"},"url":"%s/"})",
                                                         entry.first, entry.second);
                                   }),
                        "]");
  }

  void Serve(http::ResponseWriter& writer, http::Request& request) const {
    if (request.Header.Get("Authorization") != "Bearer mine") {
      return writer.WriteHeader(http::StatusUnauthorized);
    }
    writer.Header().Set("Content-Type", "application/json");
    MUST(writer.Write(request.Method == "GET" ? ListServers()
                                              : R"({"result":[{"signature":"vm#7"}],"status":{"matched":1}})"));
  }

  const http::Handler handler = [this](http::ResponseWriter& writer, http::Request& request) {
    Serve(writer, request);
  };
  const http::testkit::TestServer stranger = http::testkit::TestServer::WithTLS(handler);
  const http::testkit::TestServer server = http::testkit::TestServer::WithTLS(handler);
};

/// A launcher that is installed beside the servers of the `Suite`.
class Installation : public launch_service::testkit::InstalledLauncher {
 public:
  /// `root` is what the launcher calls the root of this machine's files.
  explicit Installation(const std::string& source, std::string_view root = "") : InstalledLauncher(source) {
    certificates.Write("root.pem", suite.Root());
    WriteProperties(".system_environment",
                    text::Concat("QZT_QJ_INVENTORY_ACCESS_HOST=127.0.0.1\nQZT_QJ_INVENTORY_ACCESS_PORT=", suite.Port(),
                                 "\nQZT_QJ_CA_CERT_DIR=", root, certificates.Path(), "\n"));
    WriteProperties(".lumeris_host_info", "[host]\nLUMERIS_LAUNCHER_PORT=0\n");
  }

 private:
  const Suite suite;
  const testkit::TempFolder certificates;
};

/// "STATUS LOCATION BODY"
std::string Get(std::string_view url) {
  http::Request request = MUST(http::NewRequest({}, "GET", url));
  request.Header.Set("X-Access-Token", "mine");
  const http::Response answer = MUST(http::Client{.FollowRedirects = false}.Do(std::move(request)));
  return text::Format("%d %s %s", answer.StatusCode, answer.Header.Get("Location"), MUST(io::ReadAll(*answer.Body)));
}

/// Asks for an object that all servers know, and expects to be led only to one that proves who it is.
void ExpectToLaunch(const std::string& address) {
  const std::string question = address + "/v1/vm?var-signatures=vm%237&var-data_centers=";
  EXPECT_THAT(Get(question + "good"), AllOf(testing::StartsWith("307 https://127.0.0.1:"), HasSubstr("vm%237")));
  for (const std::string dataCenter : {"stranger", "misnamed"}) {
    EXPECT_THAT(Get(question + dataCenter), testing::StartsWith("500 ")) << dataCenter;
  }
}

class LauncherTest : public testing::Test {
 protected:
  testkit::Outcome Run(const std::vector<std::string>& arguments = {}) const {
    testkit::Command command{.Arguments = {launcher.Program}};
    command.Arguments.insert(command.Arguments.end(), arguments.begin(), arguments.end());
    return testkit::Run(command);
  }

  const Installation launcher{testkit::BuiltProgram("ujrw-launcher-server")};
};

TEST_F(LauncherTest, ServesUntilItIsInterrupted) {
  testkit::Process process({.Arguments = {launcher.Program}});
  EXPECT_THAT(process.AwaitOutput("\n"), EndsWith(" [INFO]  Server started\n"));
  const std::string address = launcher.AwaitServer();
  EXPECT_THAT(address, testing::StartsWith("http://[::]:"));
  ExpectToLaunch(address);
  EXPECT_THAT(Get(address + "/v1/vm?var-signatures=a%0Ab"), testing::StartsWith("400 "));
  process.Signal(SIGINT);
  const testkit::Outcome outcome = process.Wait();
  EXPECT_EQ(outcome.Status, 0);
  EXPECT_THAT(outcome.Output, EndsWith(" [INFO]  Server stopped\n"));
  EXPECT_THAT(launcher.Log(), AllOf(HasSubstr(" [INFO]  Added root.pem to Root CAs.\n"),
                                    HasSubstr(", signature id: a%0Ab}\n"), HasSubstr(" Shutting down... \n"),
                                    HasSubstr(text::Concat(" Stopped serving ujrw launcher at ", address, "\n"))));
}

TEST_F(LauncherTest, FailsToStartWithoutItsProperties) {
  const struct {
    std::string_view File;
    std::string_view Content;
    std::string_view Output;
    std::string_view Log;
  } cases[] = {
      {".vtr_customize", "word", "[ERROR] Error loading .vtr_customize file: Can't separate key from value\n",
       "Failed to load environment file: .vtr_customize Can't separate key from value\n"},
      {".vtr_customize", "", "[INFO]  Server started\n", "[FATAL] loading inventory manager port failed\n"},
      {".system_environment", "QZT_QJ_SKIP_CA_CERT_VERIFICATION=false\n",
       "[ERROR] certificate verification is enable but no certificate is loaded\n",
       "[WARN]  Environment variable: QZT_QJ_CA_CERT_DIR is not set.\n"},
  };
  launcher.WriteProperties(".system_environment", "QZT_QJ_SKIP_CA_CERT_VERIFICATION=true\n");
  for (const auto& [file, content, output, log] : cases) {
    launcher.WriteProperties(file, content);
    const testkit::Outcome outcome = Run();
    EXPECT_EQ(outcome.Status, 1) << output;
    EXPECT_THAT(outcome.Output, EndsWith(output));
    EXPECT_THAT(launcher.Log(), EndsWith(log));
  }
  launcher.WriteProperties(".system_environment", "QZT_QJ_SKIP_CA_CERT_VERIFICATION=true\n");
  launcher.WriteProperties(".lumeris_host_info", "LUMERIS_LAUNCHER_PORT=25 081\n");
  EXPECT_THAT(Run().Output, HasSubstr("[ERROR] Unexpected error occurred: "));
  EXPECT_OK(os::Remove(launcher.Home / "data/system/.lumeris_host_info"));
  EXPECT_THAT(Run().Output, HasSubstr("[ERROR] Error loading .lumeris_host_info file: "));
}

TEST_F(LauncherTest, EndsWhenItCannotListen) {
  const testkit::Process first({.Arguments = {launcher.Program}});
  const std::string port(text::CutLast(launcher.AwaitServer(), ":").After);
  launcher.WriteProperties(".lumeris_host_info", "LUMERIS_LAUNCHER_PORT=" + port);
  const testkit::Outcome outcome = Run();
  EXPECT_EQ(outcome.Status, 1);
  EXPECT_THAT(outcome.Output, EndsWith("[INFO]  Server started\n"));
  const auto tellsWhy = AllOf(HasSubstr(" Failed to serve: listen tcp "), EndsWith("address already in use\n"));
  EXPECT_THAT(launcher.Log(), tellsWhy);

  // A file in place of the folder refuses the log, also to root.
  MUST(os::Rename(launcher.Home / "log", launcher.Home / "log.away"));
  launcher.Home.Write("log", "");
  EXPECT_THAT(Run().Output, tellsWhy);
}

TEST_F(LauncherTest, GoesOnWhenNobodyReadsItsEvents) {
  launcher.WriteProperties(".system_environment", "QZT_QJ_SKIP_CA_CERT_VERIFICATION=true\n");
  constexpr auto WithoutReader = R"(mkfifo pipe && exec 3<>pipe 4>pipe 3<&- && exec "$0" 2>&4)";
  testkit::Run({.Arguments = {"sh", "-c", WithoutReader, launcher.Program}, .Directory = launcher.Home.Path()});
  EXPECT_THAT(launcher.Log(), EndsWith("[FATAL] loading inventory manager port failed\n"));
}

TEST_F(LauncherTest, NamesItsCommitWhenItCrashes) {
  testkit::Process process({.Arguments = {launcher.Program}});
  launcher.AwaitServer();
  process.Signal(SIGABRT);
  EXPECT_THAT(process.Wait().Output,
              testing::ContainsRegex("\nujrw-launcher-server \\(\\w+\\) has crashed: Aborted\n"));
}

TEST_F(LauncherTest, HasNoVerbsOnLinux) {
  const std::pair<std::string, std::string> cases[] = {{"install", "this system has no service manager"},
                                                       {"Start", "Unknown action Start"}};
  for (const auto& [verb, reason] : cases) {
    const testkit::Outcome outcome = Run({verb, "ignored"});
    EXPECT_EQ(outcome.Status, 1);
    EXPECT_THAT(outcome.Output,
                EndsWith(text::Format("[ERROR] Failed (%s) : Failed to %s Lumeris Launcher Service: %s\n", verb, verb,
                                      reason)));
  }
  EXPECT_EQ(launcher.Log(), "");
}

/// Windows, as far as its services need it. Making it takes ten seconds.
class Wine {
 public:
  Wine() {
    EXPECT_EQ(mkfifo((folder / "input").c_str(), 0600), 0);
    keeper.emplace(Prepare({"sh", "-c", "exec wine cmd <>\"$0\"", folder / "input"}));
    keeper->AwaitOutput(">");  // Its prompt: services write to where the first program of all does.
  }
  ~Wine() { testkit::Run(Prepare({"wineserver", "-k"})); }

  testkit::Outcome Run(std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(), "wine");
    return testkit::Run(Prepare(std::move(arguments)));
  }

  /// Waits for an event of a service.
  void AwaitEvent(std::string_view text) { keeper->AwaitOutput(text); }

 private:
  testkit::Command Prepare(std::vector<std::string> arguments) const {
    return {.Arguments = std::move(arguments),
            .Environment = {{"WINEPREFIX", folder / "prefix"},
                            {"WINEDEBUG", "-all,+eventlog"},
                            {"WINEDLLOVERRIDES", "mscoree,mshtml="},
                            {"DISPLAY", ""}}};
  }

  const testkit::TempFolder folder;
  std::optional<testkit::Process> keeper;  // Wine ends its services with the last program that somebody has started.
};

testing::Matcher<std::string> Succeeds(std::string_view verb) {
  return AllOf(testing::StartsWith("0 "), HasSubstr(text::Format("\"Succeeded (%s)\\n\"", verb)));
}

testing::Matcher<std::string> Fails(std::string_view verb, std::string_view reason) {
  return AllOf(testing::StartsWith("1 "),
               HasSubstr(text::Format("Failed (%s) : Failed to %s Lumeris Launcher Service: %s", verb, verb, reason)));
}

TEST(LauncherOnWindows, IsAService) {
  const Installation launcher("build-windows/bin/ujrw-launcher-server.exe", "Z:");
  Wine wine;
  /// "STATUS EVENTS"
  const auto control = [&](const std::string& verb) {
    const testkit::Outcome outcome = wine.Run({launcher.Program, verb});
    return text::Format("%d %s", outcome.Status, outcome.Output);
  };
  std::string installed = control("install");
  if (installed == "0 ") {  // On a busy machine, wine sometimes loses the events of a program.
    control("uninstall");
    installed = control("install");
  }
  EXPECT_THAT(installed, Succeeds("install"));
  EXPECT_THAT(control("install"), Fails("install", "service LumerisLauncherService already exists"));

  // Without the quotes, a space in the path would let Windows start another program with all rights.
  constexpr auto Key = R"(HKLM\SYSTEM\CurrentControlSet\Services\LumerisLauncherService)";
  EXPECT_THAT(wine.Run({"reg", "query", Key, "/v", "ImagePath"}).Output, HasSubstr(R"( "Z:\)"));

  ASSERT_THAT(control("start"), Succeeds("start")) << launcher.Log();
  wine.AwaitEvent("Server started");
  ExpectToLaunch(launcher.AwaitServer());
  ASSERT_THAT(control("restart"), Succeeds("restart")) << launcher.Log();
  wine.AwaitEvent("Server stopped");
  ExpectToLaunch(launcher.AwaitServer(2));
  EXPECT_THAT(control("stop"), Succeeds("stop"));
  EXPECT_THAT(control("stop"), Fails("stop", ""));

  EXPECT_THAT(control("uninstall"), Succeeds("uninstall"));
  EXPECT_THAT(control("start"), Fails("start", ""));
}

}  // namespace
}  // namespace lumeris
