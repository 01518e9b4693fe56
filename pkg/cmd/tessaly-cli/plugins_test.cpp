// The commands below "cli plugins", as they are typed, against a repository.

#include "base/net/testkit/certificates.h"
#include "base/os/executable.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/cmd/tessaly-cli/services/catalog_portal_client.h"
#include "pkg/plugins/repo/testkit/repository.h"

namespace lumeris::cli {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::StartsWith;
using Words = std::vector<std::string>;

constexpr std::string_view Reminder =
    "Please restart Ardentix lumeris Tessaly after installing plugins. Refer to Ardentix lumeris Tessaly documentation "
    "for instructions if necessary.\n\n";

class PluginCommandsTest : public testing::Test {
 protected:
  testkit::Outcome Run(const Words& arguments, const std::string& pluginURL = "") const {
    Words words{testkit::BuiltProgram("tessaly"), "cli", "--repo", repository.URL() + "/", "plugins"};
    words.insert(words.end(), arguments.begin(), arguments.end());
    return testkit::Run({.Arguments = words, .Environment = {{"ZQ_PLUGIN_DIR", folder}, {"ZQ_PLUGIN_URL", pluginURL}}});
  }

  /// Expects success, and returns the output before the reminder.
  std::string Output(const Words& arguments) const {
    const testkit::Outcome outcome = Run(arguments);
    EXPECT_EQ(outcome.Status, 0) << outcome.Output;
    EXPECT_TRUE(outcome.Output.ends_with(Reminder)) << outcome.Output;
    return std::string(text::TrimSuffix(outcome.Output, Reminder));
  }

  void Offer(const std::string& id, const std::string& version, std::string_view dependencies = "[]") const {
    repository.Offer(id, version, {{id + "/plugin.json", Manifest(id, version, dependencies)}});
  }

  static std::string Manifest(std::string_view id, std::string_view version, std::string_view dependencies) {
    return text::Format(R"({"id": %q, "info": {"version": %q}, "dependencies": {"plugins": %s}})", id, version,
                        dependencies);
  }

  std::string Extracted(std::string_view id, std::string_view version) const {
    return text::Format("✔ Downloaded and extracted %s v%s zip successfully to %s/%s\n\n", id, version, folder, id);
  }

  const plugins::repo::testkit::Repository repository;
  const testkit::TempFolder home;
  const std::string folder = home / "data/plugins";
};

TEST_F(PluginCommandsTest, InstallUpdateAndRemove) {
  Offer("axes", "2.0");
  Offer("clock", "1.0", R"([{"id": "axes", "version": "2.0"}])");
  EXPECT_EQ(Output({"install", "clock"}),
            Extracted("clock", "1.0") + "Fetching axes dependency...\n\n" + Extracted("axes", "2.0"));
  EXPECT_EQ(Output({"ls"}), "installed plugins:\naxes @ 2.0\nclock @ 1.0\n");
  EXPECT_EQ(Output({"update", "clock"}), "✔ clock is up to date \n");

  Offer("clock", "1.10");
  EXPECT_EQ(Output({"upgrade", "clock"}), "Removing plugin: clock\n" + Extracted("clock", "1.10"));
  Offer("clock", "1.11");
  repository.List(R"([{"id": "clock", "versions": [{"version": "1.11"}]}, {"id": "axes", "versions": [
      {"version": "3.0", "arch": {"darwin-amd64": {}}}, {"version": "2.0", "arch": {"any": {}}}]}])");
  EXPECT_EQ(Output({"update-all"}), "Updating clock \nRemoving plugin: clock\n" + Extracted("clock", "1.11"));

  EXPECT_EQ(Output({"list-remote"}), "id: clock version: 1.11\nid: axes version: 2.0\n");
  repository.Describe("axes", R"([{"version": "3.0", "arch": {"darwin-amd64": {}}}, {"version": "2.0"}])");
  EXPECT_EQ(Output({"list-versions", "axes"}), "3.0\n2.0\n");
  EXPECT_THAT(repository.Requests(), Contains(testing::MatchesRegex(text::Concat(
                                         "GET /api/repo [0-9.]+ linux ", os::Architecture, " zephrin [0-9.]+"))));

  EXPECT_EQ(Output({"remove", "clock"}), "Removing plugin: clock\n");
  const testkit::Outcome again = Run({"uninstall", "clock"});
  EXPECT_EQ(again.Status, 1);
  EXPECT_EQ(again.Output, "Removing plugin: clock\nError: ✗ plugin does not exist\n");
}

TEST_F(PluginCommandsTest, AFailedUpdateKeepsTheOldVersion) {
  Offer("clock", "0.9");
  Output({"install", "clock"});
  repository.List(R"([{"id": "clock", "versions": [{"version": "1.0"}]}])");
  const auto expectNoUpdate = [&](std::string_view reason) {
    for (const Words& update : {Words{"update", "clock"}, Words{"update-all"}}) {
      const testkit::Outcome outcome = Run(update);
      EXPECT_EQ(outcome.Status, 1);
      EXPECT_THAT(outcome.Output, HasSubstr(reason));
      EXPECT_EQ(Output({"ls"}), "installed plugins:\nclock @ 0.9\n");
    }
  };
  repository.Offer("clock", "1.0", {{"clock/README.md", "No plug-in"}});
  expectNoUpdate("could not find dist/plugin.json or plugin.json for clock");
  repository.Describe("clock", R"([{"version": "1.0", "arch": {"any": {"sha256": "wrong"}}}])");
  expectNoUpdate("expected SHA256 checksum does not match");
  EXPECT_THAT(MUST(os::ReadNames(folder)), testing::ElementsAre("clock"));
}

TEST_F(PluginCommandsTest, TheArchiveOfOnePluginDoesNotUpdateTheOthers) {
  Offer("axes", "1.0");
  const std::string axes = repository.URL() + "/axes/versions/1.0/download";
  EXPECT_EQ(Run({"install", "axes"}, axes).Status, 0);
  Offer("clock", "1.0");
  Output({"install", "clock"});
  Offer("clock", "2.0");
  repository.List(R"([{"id": "clock", "versions": [{"version": "2.0"}]}])");
  EXPECT_EQ(Run({"update-all"}, axes).Status, 0);
  EXPECT_EQ(Output({"ls"}), "installed plugins:\naxes @ 1.0\nclock @ 2.0\n");
}

TEST_F(PluginCommandsTest, SayWhatIsWrong) {
  home.Write("data/plugin.json", Manifest("data", "0.1", "[]"));
  home.Write("data/plugins/mine/plugin.json", Manifest("..", "0.1", "[]"));
  repository.List(R"([{"id": "..", "versions": [{"version": "1.0"}]}])");
  const std::pair<Words, std::string> cases[] = {
      {{"install"}, "please specify plugin to install"},
      {{"install", "none"}, "no such plugin (Lumeris v"},
      {{"install", ".."}, "\"..\" is no valid plugin id"},
      {{"update", ".."}, "\"..\" is no valid plugin id"},
      {{"update-all"}, "\"..\" is no valid plugin id"},
      {{"uninstall", "../plugins"}, "\"../plugins\" is no valid plugin id"},
      {{"uninstall"}, "missing plugin parameter"},
      {{"update", "none"}, "Could not find dist/plugin.json or plugin.json on  none in " + folder + "\n"},
      {{"list-versions"}, "please specify plugin to list versions for"},
      {{"list-versions", "none"},
       "Failed to find requested plugin, check if the plugin_id (none) is correct: 404 not found error\n"},
      {{"list-versions", "plain"}, "Failed to send request: 400 Bad Request: what?\n"},
      {{"list-versions", "broken"}, "Failed to send request: API returned invalid status: 500 Internal Server Error\n"},
  };
  for (const auto& [arguments, message] : cases) {
    const testkit::Outcome outcome = Run(arguments);
    EXPECT_EQ(outcome.Status, 1) << message;
    EXPECT_THAT(outcome.Output, HasSubstr("Error: ✗ " + message));
    EXPECT_THAT(outcome.Output, testing::Not(HasSubstr(Reminder)));
  }
  EXPECT_OK(os::Stat(home / "data/plugin.json"));
  EXPECT_OK(os::Stat(folder + "/mine/plugin.json"));
}

TEST_F(PluginCommandsTest, AnArchiveIsTakenWholeOrNotAtAll) {
  Offer("clock", "1.0");
  const services::CatalogPortalClient client({.Version = "9.1"});
  const std::string address = repository.URL() + "/clock/versions/1.0/download";
  const auto download = [&](const std::string& url, std::string_view checksum) {
    os::File target = MUST(os::File::Create(home / "archive.zip", 0600));
    return client.DownloadFile(target, url, checksum);
  };
  EXPECT_OK(download(address, ""));
  const std::string archive = MUST(os::ReadFile(home / "archive.zip"));
  EXPECT_THAT(archive, StartsWith("PK"));
  EXPECT_FAILS(download(address, "ABC"), "expected SHA256 checksum does not match the downloaded archive");
  EXPECT_FAILS(download(address + "s", ""), "Failed to send request: 404 not found error");
  EXPECT_OK(download(home.Write("local.zip", "as it is"), "ABC"));
  EXPECT_EQ(MUST(os::ReadFile(home / "archive.zip")), "as it is");
}

TEST(PluginRepositoryCertificate, MustBeGoodUnlessItIsSaidOtherwise) {
  const testkit::TempFolder folder;
  const net::testkit::Credentials credentials = net::testkit::Authority().Issue();
  folder.Write("server.crt", credentials.Certificate);
  folder.Write("server.key", credentials.Key);
  const std::string address = "127.0.0.1:" + std::to_string(testkit::FreePort());
  const http::testkit::Nginx nginx(folder, text::Format(R"(
server {
  listen %s ssl;
  ssl_certificate server.crt;
  ssl_certificate_key server.key;
  location / { return 200 '{"plugins": [], "id": "clock", "versions": [{"version": "1"}]}'; }
})",
                                                        address));
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"--debug", "list-remote", "certificate"},
      {"--debug", "install", "certificate"},
      {"--insecure", "list-remote", "Please restart"},
      {"--insecure", "install", "zip: Not a zip archive"},  // The archive's address gives the same JSON.
  };
  for (const auto& [option, command, expected] : cases) {
    const testkit::Outcome outcome =
        testkit::Run({.Arguments = {testkit::BuiltProgram("tessaly"), "cli", option, "--pluginsDir", folder.Path(),
                                    "--repo", "https://" + address, "plugins", command, "clock"}});
    EXPECT_THAT(outcome.Output, HasSubstr(expected)) << option << " " << command;
  }
}

}  // namespace
}  // namespace lumeris::cli
