#include <sys/stat.h>

#include <filesystem>

#include "base/os/executable.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "base/zip/testkit/write.h"
#include "base/zip/zip.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/plugins/storage/fs.h"

namespace lumeris::plugins::storage {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;
using zip::testkit::Entry;

constexpr unsigned Link = 0120777;
const Entry Manifest{"top/plugin.json", R"({"id": "own-id", "info": {"version": "1.2"}})"};

class ExtractionTest : public testing::Test {
 protected:
  ExtractionTest() {
    folder.Write("plugins/other/plugin.json", "other");
    folder.Write("outside/kept", "kept");
  }

  Result<ExtractedPluginArchive> Add(const std::vector<Entry>& entries, std::string_view id = "acme") const {
    zip::testkit::Write(folder / "a.zip", entries);
    return AddFile("a.zip", id);
  }

  Result<ExtractedPluginArchive> AddFile(const std::string& name, std::string_view id = "acme") const {
    return storage.Add(id, MUST(zip::Archive::Open(MUST(os::File::Open(folder / name)))));
  }

  std::vector<std::string> Plugins() const { return MUST(os::ReadNames(folder / "plugins")); }

  const lumeris::testkit::TempFolder folder;
  const FS storage{folder / "plugins", log::New("installer.fs")};
};

TEST_F(ExtractionTest, ReplacesTheFolderOfTheId) {
  folder.Write("plugins/acme/old", "");
  const ExtractedPluginArchive extracted =
      MUST(Add({{"top-1.0_x/", "", 040700},
                {"top-1.0_x/plugin.json", R"({"id": "own-id", "info": {"version": "1.2"},
                    "dependencies": {"plugins": [{"id": "a", "version": "3"}, {"id": "b"}]}})"},
                {text::Concat("top-1.0_x/deep/run_linux_", os::Architecture), "run", 0100600},
                {"top-1.0_x/run_linux_s390x", "run", 0104740},
                {"top-1.0_x/windows", "w", 0},
                {"top-1.0_x/deep/link", " ../windows\n", Link},
                {"licence", "free"}}));
  EXPECT_EQ(extracted.ID, "own-id");
  EXPECT_EQ(extracted.Version, "1.2");
  EXPECT_EQ(extracted.Path, folder / "plugins/acme");
  EXPECT_EQ(extracted.Dependencies.at(0).Version, "3");
  EXPECT_EQ(extracted.Dependencies.at(1).ID, "b");

  EXPECT_THAT(Plugins(), ElementsAre("acme", "licence", "other"));
  EXPECT_THAT(MUST(os::ReadNames(extracted.Path)), ElementsAre("deep", "plugin.json", "run_linux_s390x", "windows"));
  const auto permissions = [&](const std::string& name) {
    return MUST(os::Stat(extracted.Path + "/" + name)).Permissions;
  };
  EXPECT_EQ(permissions(text::Concat("deep/run_linux_", os::Architecture)), 0755U);
  EXPECT_EQ(permissions("run_linux_s390x"), 0740U);
  EXPECT_EQ(permissions("windows"), 0644U);
  EXPECT_EQ(MUST(os::ReadFile(extracted.Path + "/deep/link")), "w");

  storage.Discard(extracted);
  EXPECT_THAT(Plugins(), ElementsAre("other"));
}

TEST_F(ExtractionTest, WritesNothingOutsideAndLeavesNothingAfterAFailure) {
  const std::string outside = folder / "outside";
  const std::pair<std::vector<Entry>, const char*> cases[] = {
      {{{"../outside/new", "x"}}, "this can be a security risk"},
      {{{outside + "/new", "x"}}, "this can be a security risk"},
      {{{"top/../other/plugin.json", "x"}}, "this can be a security risk"},
      {{{"top/..", "x"}}, "this can be a security risk"},
      // Through links that were made before.
      {{{"top/in", "deep", Link}, {"top/deep/a", "x"}, {"top/in/b", "x"}}, "failed to create directory"},
      {{{"top/a/b/up", "../..", Link}, {"top/out", "a/b/up/../../outside", Link}, {"top/out/new", "x"}},
       "failed to create directory"},
      {{{"top/a/b/up", "../..", Link}, {"top/out", "a/b/up/../../outside/kept", Link}, {"top/out", "x"}},
       "failed to open file"},
      {{{"beside", "acme/missing", Link}, {"beside", "x"}}, "failed to open file"},
      {{{"top/" + std::string(2000, 'a') + "/b", "x"}}, "name too long"},
      {{{"top/a", "x"}, {"top/a/b", "x"}}, "not a directory"},
      {{{"top/a", "x"}, {"stray", "x"}}, "could not find dist/plugin.json or plugin.json for acme"},
      {{{"top/plugin.json", "{}"}}, "could not find valid plugin acme"},
      {{{"top/plugin.json", "junk"}}, "failed to convert to plugin DTO: "},
  };
  std::map<std::string, std::vector<Entry>> archives;
  for (const auto& [entries, error] : cases) {
    const std::string path = folder / std::to_string(archives.size());
    archives[path] = entries;
  }
  zip::testkit::Write(archives);
  for (size_t number = 0; number < std::size(cases); ++number) {
    const char* error = cases[number].second;
    EXPECT_FAILS(AddFile(std::to_string(number)), HasSubstr(error));
    EXPECT_THAT(Plugins(), ElementsAre("other")) << error;
  }
  EXPECT_EQ(MUST(os::ReadFile(folder / "plugins/other/plugin.json")), "other");
  EXPECT_THAT(MUST(os::ReadNames(outside)), ElementsAre("kept"));
  EXPECT_EQ(MUST(os::ReadFile(outside + "/kept")), "kept");

  // A link that leads outside is left out, and the rest is installed.
  const lumeris::testkit::LogCapture log;
  const ExtractedPluginArchive extracted = MUST(Add(
      {Manifest, {"top/up", "../other", Link}, {"top/root", "/etc", Link}, {"top/dist/plugin.json", R"({"id":"d"})"}}));
  EXPECT_THAT(MUST(os::ReadNames(extracted.Path)), UnorderedElementsAre("plugin.json", "dist"));
  EXPECT_EQ(extracted.ID, "d");
  EXPECT_EQ(extracted.Version, "0.0.0");
  EXPECT_EQ(log.Find("failed to extract symlink").at(0).at("err"),
            text::Format("symlink %q pointing outside plugin directory is not allowed", extracted.Path + "/up"));
}

TEST_F(ExtractionTest, TakesOnlyIdsThatNameOneFolder) {
  zip::testkit::Write(folder / "a.zip", {Manifest});
  for (const char* id : {"", ".", "..", "a/b", "../outside"}) {
    EXPECT_FAILS(AddFile("a.zip", id), HasSubstr("is no valid plugin id")) << id;
  }
  EXPECT_THAT(Plugins(), ElementsAre("other"));
}

}  // namespace
}  // namespace lumeris::plugins::storage
