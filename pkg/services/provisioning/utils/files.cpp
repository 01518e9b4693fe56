/*
 * Lists, reads and parses provisioning files: paths from a directory, content with its time of
 * change, and nodes whose lists have been checked for nulls. The functions share no state.
 */
#include "pkg/services/provisioning/utils/files.h"

#include <fcntl.h>

#include "base/io/io.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/yaml/node.h"

namespace lumeris::provisioning::utils {

Result<File> ReadRegularFile(std::string_view path) {
  // Without O_NONBLOCK, opening a named pipe would wait for its writer.
  os::File file = TRY(os::File::Open(path, O_RDONLY | O_NONBLOCK, 0));
  // Asks the open file and not the path, so the answer holds for the file read below even if the
  // path is replaced meanwhile.
  const os::FileInfo info = TRY(file.Stat());
  if (!info.IsRegular()) {
    return errors::Format("%s is not a regular file", path);
  }
  std::string content = TRY(io::ReadAll(file));
  return File{std::move(content), info.Modified};
}

bool IsCompanionFile(std::string_view name) {
  return name.starts_with("._") || name.starts_with(".#");
}

Result<std::vector<std::string>> ConfigFiles(std::string_view directory) {
  const std::string absolute = TRY(os::AbsolutePath(directory));
  std::vector<std::string> paths;
  for (const std::string& name : TRY(os::ReadNames(absolute))) {
    if (!IsCompanionFile(name) && (name.ends_with(".yaml") || name.ends_with(".yml"))) {
      paths.push_back(path::Join(absolute, name));
    }
  }
  return paths;
}

Result<> RefuseNullItems(const yaml::Node& node) {
  for (const yaml::Node& item : node.Items()) {
    if (item.IsNull()) {
      return errors::Format("line %d: an entry of this list is empty", item.Line());
    }
  }
  return {};
}

Error InEntry(std::string_view file, std::string_view entry, const Error& error) {
  // `%w` keeps the wrapped error's kind, by which `PassedOver::Note` tells what it may keep.
  return errors::Format("%s: %q: %w", file, entry, error);
}

Result<yaml::Node> ParseDocument(std::string_view text) {
  yaml::Node document = TRY(yaml::Parse(text));
  // The document and its direct members are searched, no deeper: `a: [~]` fails, while `a: [{b:
  // [~]}]` passes.
  TRY(RefuseNullItems(document));
  for (const yaml::Entry& entry : document.Entries()) {
    TRY(RefuseNullItems(entry.Value));
  }
  return document;
}

}  // namespace lumeris::provisioning::utils
