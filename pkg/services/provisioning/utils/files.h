#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/time/time.h"

namespace lumeris::yaml {
class Node;
}

/// What the provisioners of all kinds share.
namespace lumeris::provisioning::utils {

struct File {
  std::string Content;
  Time Modified;
};

/// Follows links. A directory or a named pipe is an error.
Result<File> ReadRegularFile(std::string_view path);

/// Whether a name is that of a file which macOS ("._a.yaml") or an editor (".#a.yaml") keeps beside the real one.
bool IsCompanionFile(std::string_view name);

/// The absolute paths of what ends in ".yaml" or ".yml" in a directory, by name, without companion files. Fails when
/// the directory can't be listed.
Result<std::vector<std::string>> ConfigFiles(std::string_view directory);

/// Fails for a list that has an empty entry.
Result<> RefuseNullItems(const yaml::Node& node);

/// What went wrong with an entry while it was applied: `a.yaml: "Shop": ` and the error.
Error InEntry(std::string_view file, std::string_view entry, const Error& error);

/// Reads a provisioning file. An entry of its lists that is null is an error.
Result<yaml::Node> ParseDocument(std::string_view text);

}  // namespace lumeris::provisioning::utils
