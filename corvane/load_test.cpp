/*
 * Checks which modules InstancesWithCorvane refuses, how it names packages, and how ToOverlay
 * merges files. The trees are literal maps, so each case holds the entire module that it is about.
 */
#include "corvane/load.h"

#include "base/os/error.h"
#include "base/testkit/expect.h"
#include "corvane/library.h"

namespace lumeris::corvane {
namespace {

using testing::HasSubstr;

TEST(LoadTest, OnlyModulesThatLackTheLibraryAreLoaded) {
  const FileTree none{{"a.cue", "package a"}};
  // The cause stays reachable through the wrapping error, so the same refusal matches both the
  // sentinel and the full text.
  EXPECT_FAILS(InstancesWithCorvane(none, "."), os::ErrNotExist);
  EXPECT_FAILS(InstancesWithCorvane(none, "."),
               std::string(R"(provided file tree is not a valid CUE module: "open cue.mod: file does not exist")"));
  const std::pair<std::string, std::string> module{"cue.mod/module.cue", R"(module: "harbour.test/ships")"};
  struct Case {
    FileTree Tree;
    std::string_view Reason;
  };
  // Each tree gets one check further than the last. A file under cue.mod/gen proves that the
  // directory exists without a module file, and the last tree has a valid name but brings its own
  // copy of the library.
  for (const Case& c : std::vector<Case>{
           {{{"cue.mod/gen/a.cue", ""}}, "cue.mod/module.cue did not exist"},
           {{{"cue.mod/module.cue", R"(module: "")"}},
            "InstancesWithCorvane requires non-empty module name in modFS' cue.mod/module.cue"},
           {{module, {"cue.mod/pkg/zephrin.internal/corvane/a.cue", ""}},
            R"(path "cue.mod/pkg/zephrin.internal/corvane" already exists in modFS passed to InstancesWithCorvane, )"
            "must be absent for dynamic dependency injection"},
       }) {
    const Result<cue::Instance> refused = InstancesWithCorvane(c.Tree, ".");
    ASSERT_FALSE(refused.Ok()) << c.Reason;
    ASSERT_NE(refused.Err().As<ErrFSNotACueModule>(), nullptr);
    EXPECT_EQ(refused.Err().As<ErrFSNotACueModule>()->Reason.Text(), c.Reason);
  }
  // The field without a value is on the second line. The position shows the path in the overlay,
  // with the module's name as root.
  EXPECT_FAILS(InstancesWithCorvane({module, {"deck/a.cue", "package deck\na: "}}, "deck"),
               HasSubstr("/harbour.test/ships/deck/a.cue:2:"));
}

TEST(LoadTest, ThePackageIsNamedLikeItsDirectory) {
  const cue::Context context;
  const FileTree tree{
      {"cue.mod/module.cue", R"(module: "harbour.test/ships")"},
      {"ships.cue", "package ships\na: 1"},
      {"deck/deck.cue", "package deck\nimport \"zephrin.internal/corvane\"\na: corvane.#SyntacticVersion & [1, 2]"}};
  EXPECT_EQ(MUST(context.Build(MUST(InstancesWithCorvane(tree, "."))).Lookup("a").AsInt64()), 1);
  // The import resolves only because the library's files were added below cue.mod/pkg.
  EXPECT_EQ(MUST(context.Build(MUST(InstancesWithCorvane(tree, "deck"))).Lookup("a[1]").AsInt64()), 2);
  EXPECT_TRUE(
      context.Build(MUST(InstancesWithCorvane({{"cue.mod/module.cue", R"(module: "zephrin.internal/corvane")"}}, ".")))
          .Lookup("#Lineage")
          .Exists())
      << "The library's own module brings its files along.";
}

TEST(LoadTest, AnOverlayHasAbsolutePaths) {
  // One file is there already, which shows that an equal path is overwritten and not kept or
  // refused.
  cue::Overlay files{{"/b/a.cue", "old"}};
  EXPECT_OK(ToOverlay("/b", {{"a.cue", "new"}, {"c/d.cue", "x"}}, files));
  EXPECT_EQ(files, (cue::Overlay{{"/b/a.cue", "new"}, {"/b/c/d.cue", "x"}}));
  // Even an empty tree is refused, since the prefix is checked before any file.
  EXPECT_FAILS(ToOverlay("b", {}, files),
               std::string(R"(must provide absolute path prefix when generating cue overlay, got "b")"));
}

}  // namespace
}  // namespace lumeris::corvane
