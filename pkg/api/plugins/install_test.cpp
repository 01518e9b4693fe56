#include <csignal>
#include <filesystem>

#include "base/os/executable.h"
#include "base/os/file.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/plugins/client.h"
#include "pkg/plugins/repo/testkit/repository.h"
#include "pkg/plugins/testkit/process.h"
#include "pkg/plugins/testkit/signing.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::api {
namespace {

using openpgp::testkit::Signer;
using plugins::testkit::Packed;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testkit::Answer;
using testkit::Answered;
using testkit::Says;

const std::string Root = "/api/plugins/";

class InstallationTest : public ::testing::Test {
 protected:
  InstallationTest() {
    folder.Write("plugins/taken/plugin.json", R"({"id":"clock","type":"panel"})");
    std::filesystem::create_symlink(".", folder / "current");
    console.emplace(testkit::Console::Options{
        .Settings = text::Format(
            "[paths]\nplugins = %s/current/plugins\n[plugins]\nrepository_url = %s\nsigning_key_file = %s\n"
            "allow_loading_unsigned_plugins = clock",
            folder.Path(), repository.URL(), folder.Write("key.asc", signer.PublicKey())),
        .RealTime = true});
    admin.emplace(console->As(console->Admin()));
  }

  /// Offers a signed version with a back end. `changed` is a file that is added after signing.
  void Offer(const std::string& id, const std::string& version, const std::string& dependencies = "[]",
             const std::string& changed = "") const {
    const testkit::TempFolder sources;
    sources.Write("plugin.json",
                  text::Format(R"({"id":%q,"type":"datasource","backend":true,"executable":"run","info":{"version":%q},
                                   "dependencies":{"plugins":%s}})",
                               id, version, dependencies));
    sources.Write(text::Concat("run_linux_", os::Architecture),
                  "#!/bin/sh\n" + plugins::testkit::PeerScript("Diagnostics Resource") + "\n");
    plugins::testkit::Sign(signer, sources.Path(), plugins::testkit::ManifestOf(sources.Path(), id, version));
    if (!changed.empty()) {
      sources.Write(changed, "x");
    }
    repository.Offer(id, version, Packed(sources.Path()));
  }

  Answer Install(const std::string& id, const std::string& version = "") {
    return admin->Post(Root + id + "/install", text::Format(R"({"version":%q})", version));
  }

  std::vector<std::string> Folders() const { return MUST(os::ReadNames(folder / "plugins")); }

  /// The process id of the back end, which reports it as a detail of its health.
  pid_t ProcessOf(const std::string& id) const {
    const backend::CheckHealthResult health =
        MUST(console->Services().PluginClient->CheckHealth({}, {.PluginContext = {.PluginID = id}}));
    return static_cast<pid_t>(MUST(text::ParseInt(health.JSONDetails)));
  }

  const Signer signer;
  const plugins::repo::testkit::Repository repository;
  const testkit::TempFolder folder;
  std::optional<testkit::Console> console;
  std::optional<testkit::Caller> admin;
};

TEST_F(InstallationTest, InstallsUpdatesAndRemovesASignedBackEnd) {
  Offer("acme", "1.0");
  const Answer installed = Install("acme");
  EXPECT_EQ(installed.Status, 200);
  EXPECT_EQ(installed.Body, "");
  EXPECT_THAT(admin->Get(Root + "acme/settings"),
              Answered(200, R"({"signature":"valid","signatureOrg":"Acme Ltd","info":{"version":"1.0"}})"));
  const Answer resource = admin->Post(Root + "acme/resources/a?b", "body ");
  EXPECT_EQ(resource.Status, 201);
  EXPECT_EQ(resource.Header.Get("X"), "POST");
  EXPECT_EQ(resource.Body, "body body ");
  const pid_t first = ProcessOf("acme");

  EXPECT_THAT(Install("acme", "1.0"), Says(409, "Plugin already installed"));
  EXPECT_THAT(Install("acme"), Says(409, "Plugin already installed"));

  // What can't be fetched replaces nothing.
  repository.Describe("acme", R"([{"version":"2.0","arch":{"any":{"sha256":"0"}}}])");
  EXPECT_THAT(Install("acme"), Answered(404));
  repository.Publish("acme", "2.0", {{"top/a", ""}});
  EXPECT_THAT(Install("acme"), Says(500, "Failed to install plugin"));
  EXPECT_EQ(ProcessOf("acme"), first);

  Offer("acme", "2.0");
  EXPECT_EQ(Install("acme", "2.0").Status, 200);
  EXPECT_THAT(admin->Get(Root + "acme/settings"), Answered(200, R"({"info":{"version":"2.0"}})"));
  EXPECT_EQ(kill(first, 0), -1);
  const pid_t second = ProcessOf("acme");

  EXPECT_EQ(admin->Post(Root + "acme/uninstall").Status, 200);
  EXPECT_EQ(kill(second, 0), -1);
  EXPECT_THAT(Folders(), ElementsAre("taken"));
  EXPECT_THAT(admin->Post(Root + "acme/uninstall"), Says(404, "Plugin not installed"));
}

TEST_F(InstallationTest, LeavesAloneWhatItMustNotReplace) {
  EXPECT_THAT(Install("text"), Says(403, "Cannot install or change a Core plugin"));
  EXPECT_THAT(admin->Post(Root + "text/uninstall"), Says(403, "Cannot uninstall a Core plugin"));
  EXPECT_THAT(Install("none"), Says(404, "no such plugin"));
  EXPECT_THAT(Install("taken"), Says(409, "Plugin already installed"));
  EXPECT_THAT(Install("%2e%2e"), Answered(500));
  repository.Describe("mac", R"([{"version":"1","arch":{"darwin-arm64":{}}}])");
  EXPECT_THAT(Install("mac"), Says(409, "Plugin version not supported"));
  Offer("acme", "1.0");
  EXPECT_THAT(Install("acme", "3"), Says(404, "Plugin version not found"));
  EXPECT_THAT(admin->Post(Root + "acme/install", "["), Says(400, "bad request data"));
  EXPECT_THAT(console->As(console->NewUser("ada", "Admin")).Post(Root + "acme/install", "{}"), Answered(403));
  EXPECT_THAT(Folders(), ElementsAre("taken"));
}

TEST_F(InstallationTest, BringsDependenciesOrNothing) {
  Offer("helper", "0.1");
  Offer("acme", "1.0", R"([{"id":"clock","version":"9"},{"id":"helper","version":"0.1"}])");
  EXPECT_EQ(Install("acme").Status, 200);
  EXPECT_THAT(Folders(), ElementsAre("acme", "helper", "taken"));
  EXPECT_NE(ProcessOf("helper"), ProcessOf("acme"));
  EXPECT_THAT(repository.Requests(), Not(Contains(HasSubstr("clock"))));

  Offer("lost", "1.0", R"([{"id":"missing","version":"1"}])");
  EXPECT_THAT(Install("lost"), Answered(404));
  EXPECT_THAT(Folders(), ElementsAre("acme", "helper", "taken"));
}

TEST_F(InstallationTest, RunsNothingThatWasChangedAfterItWasSigned) {
  Offer("acme", "1.0", "[]", "module.js");
  EXPECT_EQ(Install("acme").Status, 200);
  EXPECT_THAT(admin->Get(Root + "errors"), Answered(200, R"([{"errorCode":"signatureModified","pluginId":"acme"}])"));
  EXPECT_THAT(admin->Get(Root + "acme/health"), Says(404, "Plugin not found"));
}

TEST(Installation, IsNotOfferedWhereItIsManagedElsewhere) {
  for (const char* setting : {"plugin_admin_enabled = false", "plugin_admin_external_manage_enabled = true"}) {
    testkit::Console console(text::Concat("[plugins]\n", setting));
    EXPECT_EQ(console.As(console.Admin()).Post(Root + "acme/install", "{}").Status, 404) << setting;
  }
}

}  // namespace
}  // namespace lumeris::api
