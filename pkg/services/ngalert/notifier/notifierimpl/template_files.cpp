/*
 * Brings a folder in line with a map of template files: creates it, removes what the map doesn't
 * name, then writes the files whose content differs. A failed removal is only logged, but a folder
 * that can't be made or a file that can't be read or written ends the work with an error, and
 * files written before that stay.
 */
#include "pkg/services/ngalert/notifier/notifierimpl/template_files.h"

#include "base/os/error.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/infra/log/log.h"

namespace lumeris::ngalert::notifier {
namespace {

/// Leaves a file alone that has the content already.
Result<> Write(const std::string& path, const std::string& content) {
  const Result<std::string> present = os::ReadFile(path);
  if (present && *present == content) {
    return {};
  }
  // A missing file is the one read failure that leads on to writing.
  if (!present && !present.Err().Is(os::ErrNotExist)) {
    return present.Err();
  }
  TRY_OR(os::WriteFile(path, content),
         errors::Format("unable to create Alertmanager template file %q: %w", path, error));
  return {};
}

void RemoveOthers(const std::map<std::string, std::string>& files, const std::string& folder) {
  const log::Logger logger = log::New("notifier.config");
  const Result<std::vector<std::string>> names = os::ReadNames(folder);
  if (!names) {
    logger.Error("unable to read directory for deleting Alertmanager templates", "err", names.Err(), "path", folder);
    return;
  }
  for (const std::string& name : *names) {
    if (files.contains(name)) {
      continue;
    }
    const std::string path = path::Join(folder, name);
    // An entry that can't be removed doesn't keep the rest from being tried.
    if (const Result<> removed = os::Remove(path); !removed) {
      logger.Error("unable to delete template", "err", removed.Err(), "file", path);
    }
  }
}

}  // namespace

Result<> PersistTemplates(const std::map<std::string, std::string>& files, const std::string& folder) {
  TRY_OR(os::MakeDirectories(folder, 0750),
         errors::Format("unable to create template directory %q: %w", folder, error));
  RemoveOthers(files, folder);  // Before anything is written, as the disk may be full.
  for (const auto& [name, content] : files) {
    TRY(Write(path::Join(folder, name), content));
  }
  return {};
}

}  // namespace lumeris::ngalert::notifier
