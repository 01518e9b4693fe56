#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/cue/cue.h"
#include "base/errors/result.h"

namespace lumeris::corvane {

/// Files by their paths from the tree's root, "cue.mod/module.cue".
using FileTree = std::map<std::string, std::string>;

/// The payload of the error for a tree that is no CUE module.
struct ErrFSNotACueModule {
  Error Reason;

  std::string Text() const;
  const Error& Cause() const { return Reason; }
};

/// Loads the package in `directory` of a module, which may import this library. The package is named like its
/// directory; "." is the module's root.
Result<cue::Instance> InstancesWithCorvane(const FileTree& module, std::string_view directory);

/// Adds a tree's files below an absolute directory.
Result<> ToOverlay(std::string_view prefix, const FileTree& tree, cue::Overlay& overlay);

}  // namespace lumeris::corvane
