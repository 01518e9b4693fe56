/*
 * Checks that differently spelled paths lead to the same carried file, and how listing and failing
 * behave. The expected content is read by a relative path, so the test depends on its working
 * directory.
 */
#include "alertmanager/asset/asset.h"

#include "base/os/error.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"

namespace lumeris::alertmanager::asset {
namespace {

TEST(AssetFS, OpensAndListsWhatTheProgramCarries) {
  const std::string written = MUST(os::ReadFile("alertmanager/asset/templates/default.tmpl"));
  for (const std::string_view path :
       {"templates/default.tmpl", "/templates//default.tmpl", "/../templates/../templates/./default.tmpl"}) {
    EXPECT_EQ(MUST(AssetFS.Open(path)), written) << path;
  }
  EXPECT_THAT(MUST(AssetFS.ReadDirectory("/")), testing::ElementsAre("templates"));
  EXPECT_THAT(MUST(AssetFS.ReadDirectory("templates/")), testing::ElementsAre("default.tmpl", "email.tmpl"));

  // The error names the cleaned path, not the one that was asked for.
  EXPECT_FAILS(AssetFS.Open("x/../templates/missing.tmpl"),
               std::string("open /templates/missing.tmpl: no such file or directory"));
  // Folders can't be opened, files can't be listed, and the beginning of a folder's name is no
  // folder.
  EXPECT_FAILS(AssetFS.Open("templates"), os::ErrNotExist);
  EXPECT_FAILS(AssetFS.ReadDirectory("/templates/default.tmpl"), os::ErrNotExist);
  EXPECT_FAILS(AssetFS.ReadDirectory("/temp"), os::ErrNotExist);
}

}  // namespace
}  // namespace lumeris::alertmanager::asset
