/*
 * Loads a package from a module held in memory and makes this library importable from it.
 * InstancesWithCorvane has ModuleName check the tree and read the module's name, then merges the
 * tree and the library's files into one overlay rooted at that name. The order matters: files
 * added later replace those at the same path.
 */
#include "corvane/load.h"

#include "base/os/error.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "corvane/library.h"

namespace lumeris::corvane {
namespace {

Result<std::string> ModuleName(const FileTree& module) {
  // The map is sorted, so the first key not below the prefix tells whether any file lies under it.
  const auto first = module.lower_bound("cue.mod/");
  if (first == module.end() || !first->first.starts_with("cue.mod/")) {
    return errors::Format("open cue.mod: %w", os::ErrNotExist);
  }
  const std::string library = path::Join("cue.mod/pkg", ModulePath);
  // The closing slash keeps out siblings whose names merely begin with the library's path.
  if (const auto present = module.lower_bound(library + "/");
      present != module.end() && present->first.starts_with(library + "/")) {
    return errors::Format(
        "path %q already exists in modFS passed to InstancesWithCorvane, must be absent for dynamic dependency "
        "injection",
        library);
  }
  const auto file = module.find("cue.mod/module.cue");
  if (file == module.end()) {
    return errors::New("cue.mod/module.cue did not exist");
  }
  const cue::Context context;
  std::string name = TRY(TRY(context.Compile(file->first, file->second)).Get("module").AsString());
  if (name.empty()) {
    return errors::New("InstancesWithCorvane requires non-empty module name in modFS' cue.mod/module.cue");
  }
  return name;
}

}  // namespace

std::string ErrFSNotACueModule::Text() const {
  return text::Format("provided file tree is not a valid CUE module: %q", Reason.Text());
}

Result<cue::Instance> InstancesWithCorvane(const FileTree& module, std::string_view directory) {
  const std::string name = TRY_OR(ModuleName(module), errors::Of(ErrFSNotACueModule{error}));
  const std::string root = path::Join("/", name);
  cue::Overlay files;
  TRY(ToOverlay(root, module, files));
  if (name == ModulePath) {
    // A module with the library's own name takes the library's files at its root, in place of its
    // own at the same paths.
    TRY(ToOverlay(root, ModuleFiles(), files));
  } else {
    TRY(ToOverlay(path::Join(root, "cue.mod/pkg", ModulePath), PackageFiles(), files));
  }
  // For module "harbour.test/ships", "." gives "/harbour.test/ships" and package "ships", while
  // "deck" gives package "deck".
  const std::string package = path::Join(root, directory);
  return cue::Load(
      {.ModuleRoot = root, .ModulePath = name, .Directory = package, .Package = std::string(path::Base(package))},
      files);
}

Result<> ToOverlay(std::string_view prefix, const FileTree& tree, cue::Overlay& overlay) {
  if (!path::IsAbs(prefix)) {
    return errors::Format("must provide absolute path prefix when generating cue overlay, got %q", prefix);
  }
  for (const auto& [file, contents] : tree) {
    overlay.insert_or_assign(path::Join(prefix, file), contents);
  }
  return {};
}

}  // namespace lumeris::corvane
