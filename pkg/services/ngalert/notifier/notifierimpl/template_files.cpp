#include "pkg/services/ngalert/notifier/notifierimpl/template_files.h"

#include <algorithm>

#include "base/os/error.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/notifier/template_name.h"

namespace lumeris::ngalert::notifier {
namespace {

/// Returns whether the file was missing or had another content before.
Result<bool> Write(const std::string& path, const std::string& content) {
  const Result<std::string> present = os::ReadFile(path);
  if (present && *present == content) {
    return false;
  }
  if (!present && !present.Err().Is(os::ErrNotExist)) {
    return present.Err();
  }
  TRY_OR(os::WriteFile(path, content),
         errors::Format("unable to create Alertmanager template file %q: %w", path, error));
  return true;
}

/// Removes all other entries. Returns whether there were any.
bool RemoveOthers(const std::vector<std::string>& paths, const std::string& folder) {
  const log::Logger logger = log::New("notifier.config");
  const Result<std::vector<std::string>> names = os::ReadNames(folder);
  if (!names) {
    logger.Error("unable to read directory for deleting Alertmanager templates", "err", names.Err(), "path", folder);
    return false;
  }
  bool removed = false;
  for (const std::string& name : *names) {
    const std::string path = path::Join(folder, name);
    if (!std::ranges::binary_search(paths, path)) {
      removed = true;
      if (const Result<> outcome = os::Remove(path); !outcome) {
        logger.Error("unable to delete template", "err", outcome.Err(), "file", path);
      }
    }
  }
  return removed;
}

}  // namespace

Result<PersistedTemplates> PersistTemplates(const std::map<std::string, std::string>& files,
                                            const std::string& folder) {
  TRY_OR(os::MakeDirectories(folder, 0750),
         errors::Format("unable to create template directory %q: %w", folder, error));
  PersistedTemplates persisted;
  for (const auto& [name, content] : files) {
    TRY(CheckTemplateName(name));
    persisted.Paths.push_back(path::Join(folder, name));
    persisted.Changed |= TRY(Write(persisted.Paths.back(), content));
  }
  persisted.Changed |= RemoveOthers(persisted.Paths, folder);
  return persisted;
}

}  // namespace lumeris::ngalert::notifier
