#pragma once

#include <functional>
#include <string>
#include <vector>

#include "pkg/web/handler.h"

namespace lumeris::httpstatic {

struct StaticOptions {
  /// The start of the paths that the mount answers, in whole segments. Empty: all paths.
  std::string Prefix;
  /// What stands before those paths in the addresses that browsers use.
  std::string SubPath;
  bool SkipLogging = false;
  /// What a directory is answered with. Empty: "index.html".
  std::string IndexFile;
  /// Sets headers just before a file is served. May be empty.
  std::function<void(web::Context&)> AddHeaders;
  /// Request paths, prefix included, that are never served.
  std::vector<std::string> Exclude;
};

/// Answers GET and HEAD with the files below `directory`, or with that file if it is one. No path leads out of it.
/// What it cannot find or open goes on down the chain, unless the system is short of descriptors or memory: 500.
web::Handler Static(std::string_view directory, StaticOptions options);

}  // namespace lumeris::httpstatic
