#include <csignal>
#include <filesystem>
#include <thread>

#include "base/http/client.h"
#include "base/net/testkit/certificates.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;

/// An installed launcher with its property files.
class LauncherTest : public testing::Test {
 protected:
  LauncherTest() {
    std::filesystem::create_directories(home / "launcher/bin");
    std::filesystem::copy_file(testkit::BuiltProgram("ujrw-launcher-server"), program);
    certificates.Write("root.pem", net::testkit::Authority().Root());
    WriteProperties(".system_environment",
                    text::Concat("QZT_QJ_INVENTORY_ACCESS_PORT=443\nQZT_QJ_CA_CERT_DIR=", certificates.Path(), "\n"));
    WriteProperties(".lumeris_host_info", text::Format("[host]\nLUMERIS_LAUNCHER_PORT=%d\n", port));
    WriteProperties(".vtr_customize", "");
  }

  void WriteProperties(std::string_view name, std::string_view content) const {
    home.Write(text::Concat("data/system/", name), content);
  }

  testkit::Outcome Run(const std::vector<std::string>& arguments = {}) const {
    testkit::Command command{.Arguments = {program}};
    command.Arguments.insert(command.Arguments.end(), arguments.begin(), arguments.end());
    return testkit::Run(command);
  }

  std::string Log() const { return os::ReadFile(home / "log/ujrw-launcher/ujrw-launcher.log").Or(""); }

  std::string AwaitAnswer(std::string_view target) const {
    while (true) {
      if (Result<http::Response> answer = http::Client().Get({}, text::Format("http://127.0.0.1:%d%s", port, target))) {
        return text::Format("%d %s", answer->StatusCode, MUST(io::ReadAll(*answer->Body)));
      }
      std::this_thread::yield();
    }
  }

  const testkit::TempFolder home;
  const testkit::TempFolder certificates;
  const std::string program = home / "launcher/bin/ujrw-launcher-server";
  const int port = testkit::FreePort();
};

TEST_F(LauncherTest, ServesUntilItIsInterrupted) {
  testkit::Process launcher({.Arguments = {program}});
  EXPECT_THAT(launcher.AwaitOutput("\n"), EndsWith(" [INFO]  Server started\n"));
  EXPECT_THAT(AwaitAnswer("/v1/nothing"), testing::StartsWith("404 {"));
  launcher.Signal(SIGINT);
  const testkit::Outcome outcome = launcher.Wait();
  EXPECT_EQ(outcome.Status, 0);
  EXPECT_THAT(outcome.Output, EndsWith(" [INFO]  Server stopped\n"));
  const std::string address = text::Format("ujrw launcher at http://[::]:%d\n", port);
  EXPECT_THAT(Log(), AllOf(HasSubstr(" [INFO]  Added root.pem to Root CAs.\n"), HasSubstr(" Serving " + address),
                           HasSubstr(" Shutting down... \n"), EndsWith(" Stopped serving " + address)));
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
  WriteProperties(".system_environment", "QZT_QJ_SKIP_CA_CERT_VERIFICATION=true\n");
  for (const auto& [file, content, output, log] : cases) {
    WriteProperties(file, content);
    EXPECT_THAT(Run().Output, EndsWith(output));
    EXPECT_THAT(Log(), EndsWith(log));
  }
  EXPECT_OK(os::Remove(home / "data/system/.lumeris_host_info"));
  EXPECT_THAT(Run().Output, HasSubstr("[ERROR] Error loading .lumeris_host_info file: "));
}

TEST_F(LauncherTest, EndsWhenItCannotListen) {
  const testkit::Process first({.Arguments = {program}});
  AwaitAnswer("/swagger.json");
  const testkit::Outcome outcome = Run();
  EXPECT_EQ(outcome.Status, 1);
  EXPECT_THAT(outcome.Output, EndsWith("[INFO]  Server started\n"));
  EXPECT_THAT(Log(), AllOf(HasSubstr(" Failed to serve: listen tcp "), EndsWith("address already in use\n")));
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
  EXPECT_EQ(Log(), "");
}

}  // namespace
}  // namespace lumeris
