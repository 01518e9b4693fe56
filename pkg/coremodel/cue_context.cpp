/*
 * Builds the CUE side of the core models: one context and library for the whole process, the
 * framework's slot schema, and lineages bound from file trees. Everything goes through the
 * library's context, because CUE values can only be combined within the context that made them.
 */
#include "pkg/coremodel/cue_context.h"

#include "base/text/path.h"
#include "corvane/library.h"

namespace lumeris::coremodel {
namespace {

/// A module that has nothing but the tree's files, at the prefix.
corvane::FileTree PrefixWithZephrinCUE(std::string_view prefix, const corvane::FileTree& tree) {
  // The module declaration has to sit at the root, outside the prefix, for the loader to recognise
  // the tree as a module.
  corvane::FileTree module{{"cue.mod/module.cue", R"(module: "zephrin.internal/zephrin")"}};
  for (const auto& [file, contents] : tree) {
    module[path::Join(prefix, file)] = contents;
  }
  return module;
}

Result<cue::Value> LoadFrameworkCUE(const cue::Context& context) {
  constexpr std::string_view directory = "/pkg/framework/coremodel";
  const corvane::FileTree tree{{
      "slots.cue",
#include <pkg/framework/coremodel/slots.cue.inc>
  }};
  // The overlay offers the embedded text as files below the directory, which must be the same one
  // given to the loader.
  cue::Overlay files;
  TRY(corvane::ToOverlay(directory, tree, files));
  cue::Value slots = context.Build(
      TRY(cue::Load({.ModuleRoot = "/", .Directory = std::string(directory), .Package = "coremodel"}, files)));
  // Building yields a value even for a faulty schema, so the fault has to be asked for here.
  TRY_OR(slots.Validate(), errors::Format("coremodel framework loaded cue.Value has err: %w", error));
  return slots;
}

}  // namespace

const corvane::Library& SharedLibrary() {
  // Neither object is ever deleted, so references stay valid during static destruction. The
  // context comes first because the library is built on it.
  static const auto* const context = new cue::Context;
  static const auto* const library = new corvane::Library(*context);
  return *library;
}

const cue::Value& SharedSlots() {
  // Initialised once, even when several threads arrive together.
  static const auto* const slots = new cue::Value(MUST(LoadFrameworkCUE(SharedLibrary().Context())));
  return *slots;
}

Result<cue::Value> JSONtoCUE(std::string_view file, std::string_view document) {
  return SharedLibrary().Context().ReadJSON(file, document);
}

Result<std::unique_ptr<const corvane::Lineage>> LoadZephrinInstancesWithCorvane(std::string_view directory,
                                                                                const corvane::FileTree& tree,
                                                                                const corvane::Library& library) {
  // The same directory serves as prefix and as the package to load; if they differed, the loader
  // would look where no files are.
  const cue::Instance instance = TRY(corvane::InstancesWithCorvane(PrefixWithZephrinCUE(directory, tree), directory));
  return corvane::BindLineage(library.Context().Build(instance), library);
}

}  // namespace lumeris::coremodel
