#include "pkg/plugins/storage/fs.h"

#include <filesystem>

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::plugins::storage {
namespace {

TEST(PluginStorage, RemovesOnlyPluginsBelowItsFolder) {
  const testkit::TempFolder folder;
  folder.Write("volume/a/plugin.json", "{}");
  folder.Write("volume/a~/plugin.json", "{}");
  folder.Write("volume/b/dist/plugin.json", "{}");
  folder.Write("volume/c/readme", "");
  folder.Write("volume-2/plugin.json", "{}");
  std::filesystem::create_symlink(folder / "volume", folder / "plugins");
  std::filesystem::create_symlink(folder / "volume-2", folder / "volume/out");

  FS storage(folder / "plugins", log::New("loader.fs"));
  const char* const outside = "cannot uninstall a plugin outside of the plugins directory";
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"a", "volume/a", nullptr},
      {"b", "plugins/b", nullptr},
      {"c", "volume/c", "cannot recognize as plugin folder"},
      {"beside", "volume-2", outside},
      {"all", "volume", outside},
      {"linked", "plugins/out", outside},
      {"above", "plugins/../volume-2", outside},
  };
  for (const auto& [id, place, refusal] : cases) {
    storage.Register(id, folder / place);
    if (refusal == nullptr) {
      EXPECT_OK(storage.CheckRemovable(id));
      EXPECT_OK(storage.Remove(id)) << id;
      EXPECT_FALSE(std::filesystem::exists(folder / place)) << id;
      EXPECT_FALSE(std::filesystem::exists(folder / place + "~")) << id;
    } else {
      EXPECT_FAILS(storage.Remove(id), std::string(refusal)) << id;
      EXPECT_TRUE(std::filesystem::exists(folder / place)) << id;
    }
  }
  EXPECT_FAILS(storage.Remove("x"), std::string("x does not exist"));
}

}  // namespace
}  // namespace lumeris::plugins::storage
