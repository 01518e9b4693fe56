/*
 * Checks that just the files which a manifest lists as dashboards can be listed and read. A
 * temporary folder holds a plug-in and a file beside it, and a fixed store gives the plug-in's
 * record to the manager under test. `read` joins opening and reading, so that a case compares
 * either contents or an error.
 */
#include "pkg/plugins/dashboards/file_store.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/plugins/testkit/store.h"

namespace lumeris::plugins::dashboards {
namespace {

TEST(PluginDashboardFiles, OnlyThoseThatTheManifestNames) {
  const Context ctx;
  const lumeris::testkit::TempFolder folder;
  folder.Write("secret.json", "outside");
  folder.Write("app/secret.json", "inside");
  folder.Write("app/dashboards/a.json", "a");
  folder.Write("app/dashboards/unlisted.json", "b");

  PluginDTO app;
  app.ID = "app";
  app.PluginDir = folder / "app";
  // The first entry names a real file but has another type, so it counts as unlisted. The last has
  // no file, which listing doesn't notice.
  for (const auto& [type, path] : {std::pair("page", "dashboards/unlisted.json"),
                                   {"dashboard", "dashboards/a.json"},
                                   {"dashboard", "dashboards/../../../secret.json"},
                                   {"dashboard", "missing.json"}}) {
    Includes include;
    include.Type = type;
    include.Path = path;
    app.Includes.push_back(include);
  }
  plugins::testkit::FixedStore store;
  store.Load(app);
  const FileStoreManager files(store);

  EXPECT_THAT(MUST(files.ListPluginDashboardFiles(ctx, "app")),
              testing::ElementsAre("dashboards/a.json", "dashboards/../../../secret.json", "missing.json"));
  const auto read = [&](std::string_view id, std::string_view reference) -> Result<std::string> {
    os::File file = TRY(files.GetPluginDashboardFileContents(ctx, id, reference));
    return io::ReadAll(file);
  };
  EXPECT_EQ(MUST(read("app", "dashboards/a.json")), "a");
  // Steps above the plug-in's folder are dropped: the path has two more `..` than leaving
  // `dashboards` takes, and still ends at app/secret.json.
  EXPECT_EQ(MUST(read("app", "dashboards/../../../secret.json")), "inside");

  // Blank arguments count as empty, but ids aren't trimmed for the look-up: `app ` isn't `app`.
  const std::tuple<const char*, const char*, const char*> failures[] = {
      {" ", " ", "args.PluginID cannot be empty"},
      {"app", "\t", "args.FileReference cannot be empty"},
      {"app ", "x", "plugin with ID 'app ' not found"},
      {"app", "dashboards/unlisted.json", "plugin dashboard file not found"},
  };
  for (const auto& [id, reference, text] : failures) {
    EXPECT_FAILS(read(id, reference), std::string(text));
  }
  // The manifest names this file, so the reference is accepted and the failure comes from opening
  // it.
  EXPECT_FAILS(read("app", "missing.json"), os::ErrNotExist);
  EXPECT_FAILS(files.ListPluginDashboardFiles(ctx, ""), std::string("args.PluginID cannot be empty"));
}

}  // namespace
}  // namespace lumeris::plugins::dashboards
