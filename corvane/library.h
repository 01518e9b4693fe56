#pragma once

#include "base/cue/cue.h"
#include "corvane/load.h"

namespace lumeris::corvane {

/// The import path of the library's CUE package.
inline constexpr std::string_view ModulePath = "zephrin.internal/corvane";

/// The CUE package in which lineages, lenses and translation are defined. Immutable.
class Library {
 public:
  /// Throws when the package is faulty. The context must outlive the library.
  explicit Library(const cue::Context& context);

  const cue::Context& Context() const { return context; }
  const cue::Value& UnwrapCUE() const { return value; }

 private:
  const cue::Context& context;
  cue::Value value;
};

/// The files of the CUE package, without its module's.
FileTree PackageFiles();
/// The whole module.
FileTree ModuleFiles();

}  // namespace lumeris::corvane
