// Builds and signs the example of docs/plugins.md as the page says, and has the server run it.

#include "base/os/executable.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/caller.h"
#include "pkg/server/testkit/installation.h"

namespace lumeris::tessaly {
namespace {

using testkit::Answered;

/// The blocks of code in one language, in their order.
std::vector<std::string> BlocksOf(std::string_view page, std::string_view language) {
  const std::string opening = text::Format("```%s\n", language);
  std::vector<std::string> blocks;
  for (size_t begin = page.find(opening); begin != std::string_view::npos; begin = page.find(opening, begin)) {
    begin += opening.size();
    blocks.emplace_back(page.substr(begin, page.find("```\n", begin) - begin));
  }
  return blocks;
}

class PluginsPageTest : public testing::Test, public testkit::Installation {
 protected:
  void Shell(const std::string& commands, const std::string& directory) const {
    const testkit::Outcome outcome = testkit::Run({.Arguments = {"bash", "-e"},
                                                   .Environment = {{"GNUPGHOME", keys.Path()}},
                                                   .Input = commands,
                                                   .Directory = directory});
    EXPECT_EQ(outcome.Status, 0) << commands << outcome.Output;
  }

  const testkit::TempFolder keys;
};

TEST_F(PluginsPageTest, TheExampleRunsAfterEachStart) {
  const std::string page = MUST(os::ReadFile("docs/plugins.md"));
  const std::string program = text::Concat("data/plugins/acme-rain/rain_linux_", os::Architecture);
  home.Write("data/plugins/acme-rain/plugin.json", BlocksOf(page, "json").at(0));
  home.Write(program, BlocksOf(page, "python").at(0));
  MUST(os::ChangePermissions(home / program, 0755));
  Shell("protoc --python_out=" + home / "data/plugins/acme-rain" + " backend.proto", "plugin-sdk/backend/pluginv2");

  // In place of somebody who types a passphrase.
  keys.Write("gpg.conf", "batch\npinentry-mode loopback\npassphrase rain\n");
  MUST(os::ChangePermissions(keys.Path(), 0700));
  const std::vector<std::string> signing = BlocksOf(page, "sh");
  ASSERT_EQ(signing.size(), 2U);
  Shell(signing[0], home.Path());
  Shell(signing[1], home / "data/plugins/acme-rain");
  Shell("gpgconf --kill all", home.Path());

  testkit::Caller admin = testkit::Caller("http://" + address).WithBasicAuth("admin", "admin");
  for (const bool isFirstStart : {true, false}) {
    const auto server = Start(Server({"cfg:plugins.signing_key_file=signing-key.asc"}));
    EXPECT_EQ(admin.Get("/api/plugins/errors").Body, "[]");
    if (isFirstStart) {
      EXPECT_THAT(admin.Post("/api/datasources", R"({"name":"Rain","uid":"rain","type":"acme-rain","access":"proxy"})"),
                  Answered(200));
    }
    EXPECT_THAT(admin.Get("/api/datasources/uid/rain/health"),
                Answered(200, R"({"status":"OK","message":"It rains"})"));
    EXPECT_THAT(Stop(*server), testing::HasSubstr("Asked for my health"));
  }
}

}  // namespace
}  // namespace lumeris::tessaly
