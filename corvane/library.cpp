/*
 * Turns CUE sources compiled into the program into one validated value. The .inc files fill a map
 * from path to text, and the constructor lays that map out below a fixed absolute root, then
 * loads, builds and validates the package from there.
 */
#include "corvane/library.h"

namespace lumeris::corvane {

Library::Library(const cue::Context& context) : context(context) {
  constexpr std::string_view root = "/zephrin/corvane";
  cue::Overlay files;
  MUST(ToOverlay(root, ModuleFiles(), files));
  value = context.Build(MUST(cue::Load({.ModuleRoot = std::string(root),
                                        .ModulePath = std::string(ModulePath),
                                        .Directory = std::string(root),
                                        .Package = "corvane"},
                                       files)));
  MUST(value.Validate());
}

FileTree PackageFiles() {
  return {{
              "lineage.cue",
#include <corvane/lineage.cue.inc>
          },
          {
              "lacuna.cue",
#include <corvane/lacuna.cue.inc>
          },
          {
              "traverse.cue",
#include <corvane/traverse.cue.inc>
          },
          {
              "translate.cue",
#include <corvane/translate.cue.inc>
          }};
}

// Starts from PackageFiles(), which stays separate because a module that merely imports the
// package has a module file of its own.
FileTree ModuleFiles() {
  FileTree files = PackageFiles();
  files["cue.mod/module.cue"] =
#include <corvane/cue.mod/module.cue.inc>
      ;
  return files;
}

}  // namespace lumeris::corvane
