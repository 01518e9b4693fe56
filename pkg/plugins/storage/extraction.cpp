// Unpacks archives that somebody else has made, into the folder for plug-ins.

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "base/os/directory.h"
#include "base/os/executable.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/zip/zip.h"
#include "pkg/plugins/installer.h"
#include "pkg/plugins/storage/fs.h"
#include "pkg/plugins/storage/installed_plugin.h"

namespace lumeris::plugins::storage {
namespace {

constexpr unsigned ForFolders = 0755;
constexpr unsigned ForPrograms = 0755;
constexpr unsigned ForFilesWithoutMode = 0644;

bool LeavesItsFolder(std::string_view name) {
  return path::IsAbs(name) || std::ranges::count(text::SplitViews(name, "/"), "..") != 0;
}

/// Where a member lands below the folder for plug-ins: under the plug-in's id in place of its topmost folder.
std::string DestinationOf(std::string_view name, std::string_view id) {
  constexpr std::string_view usual = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_.-";
  const size_t end = name.find_first_not_of(usual);
  if (end != name.npos && name[end] == '/') {
    return path::Join(id, name.substr(end));
  }
  return path::Clean(name);
}

/// Whether `path` is the folder or lies in it.
bool IsWithin(std::string_view folder, std::string_view path) {
  return text::ConsumePrefix(path, folder) && (path.empty() || path.starts_with('/'));
}

Error NotExtracted(const Error& error) {
  return errors::Format("failed to extract file: %w", error);
}

Error ExtractionFailed(const Error& error) {
  return errors::Format("failed to extract plugin archive: %w", error);
}

/// One archive on its way into the folder for plug-ins. Notes in `elsewhere` what it makes outside of the plug-in's
/// own folder.
class Extraction {
 public:
  Extraction(std::string_view pluginsDir, const os::Directory& target, const zip::Archive& archive, std::string_view id,
             std::vector<std::string>& elsewhere, const log::Logger& logger)
      : pluginsDir(pluginsDir), target(target), archive(archive), id(id), elsewhere(elsewhere), logger(logger) {}

  Result<> Extract(size_t index) const {
    const zip::Member& member = archive.Members()[index];
    const std::string destination = DestinationOf(member.Name, id);
    if (member.Kind == zip::Member::Type::Directory) {
      const Result<> made = target.MakeDirectories(Meanwhile(destination), ForFolders);
      return made.Is(os::ErrPermission) ? errors::Of(ErrPermissionDenied{WholePath(destination)}) : made;
    }
    TRY_OR(target.MakeDirectories(path::Dir(Meanwhile(destination)), ForFolders),
           errors::Format("failed to create directory to extract plugin files: %w", error));
    if (member.Kind != zip::Member::Type::Link) {
      return ExtractFile(index, destination);
    }
    if (const Result<> made = ExtractSymlink(index, destination); !made) {
      logger.Warn("failed to extract symlink", "err", made.Err());
    }
    return {};
  }

 private:
  Result<> ExtractSymlink(size_t index, const std::string& destination) const {
    const std::unique_ptr<io::Reader> content = TRY_OR(archive.Read(index), NotExtracted(error));
    const std::string text =
        TRY_OR(io::ReadAll(*content, PATH_MAX), errors::Format("failed to copy symlink contents: %w", error));
    const std::string_view link = text::TrimSpace(text);
    if (path::IsAbs(link) || !IsWithin(id, path::Join(path::Dir(destination), link))) {
      return errors::Format("symlink %q pointing outside plugin directory is not allowed", WholePath(destination));
    }
    TRY_OR(target.MakeLink(Meanwhile(destination), link),
           errors::Format("failed to make symbolic link for %v: %w", WholePath(destination), error));
    Note(destination);
    return {};
  }

  Result<> ExtractFile(size_t index, const std::string& destination) const {
    const std::unique_ptr<io::Reader> content = TRY_OR(archive.Read(index), NotExtracted(error));
    os::File file = TRY_OR(
        target.OpenFile(Meanwhile(destination), O_RDWR | O_CREAT | O_TRUNC, PermissionsOf(archive.Members()[index])),
        NotExtracted(OpeningFailed(destination, error)));
    Note(destination);
    TRY_OR(io::Copy(file, *content), NotExtracted(error));
    TRY_OR(file.Close(), NotExtracted(error));
    return {};
  }

  void Note(const std::string& destination) const {
    if (!IsWithin(id, destination)) {
      elsewhere.push_back(destination);
    }
  }

  static unsigned PermissionsOf(const zip::Member& member) {
    if (member.Name.ends_with("_linux_amd64") || member.Name.ends_with("_darwin_amd64") ||
        member.Name.ends_with(text::Concat("_linux_", os::Architecture))) {
      return ForPrograms;
    }
    return member.Permissions == 0 ? ForFilesWithoutMode : member.Permissions & 0777;
  }

  /// Where a file lies until the plug-in is whole.
  std::string Meanwhile(std::string_view destination) const {
    return IsWithin(id, destination) ? text::Concat(id, PartialSuffix, destination.substr(id.size()))
                                     : std::string(destination);
  }

  /// The path by which messages name a file.
  std::string WholePath(std::string_view destination) const { return path::Join(pluginsDir, destination); }

  Error OpeningFailed(const std::string& destination, const Error& error) const {
    if (error.Is(os::ErrPermission)) {
      return errors::Of(ErrPermissionDenied{WholePath(destination)});
    }
    if (const auto* failure = error.As<os::SystemError>(); failure != nullptr && failure->Code == ETXTBSY) {
      return errors::Format("file %q is in use - please stop Lumeris, install the plugin and restart Lumeris",
                            WholePath(destination));
    }
    return errors::Format("failed to open file: %w", error);
  }

  const std::string_view pluginsDir;
  const os::Directory& target;
  const zip::Archive& archive;
  const std::string_view id;
  std::vector<std::string>& elsewhere;
  const log::Logger& logger;
};

}  // namespace

std::string ErrPermissionDenied::Text() const {
  return text::Format("could not create %q, permission denied, make sure you have write access to plugin dir", Path);
}

std::string FS::InstallationDirectory(std::string_view id) const {
  return path::Join(pluginsDir, id);
}

Result<ExtractedPluginArchive> FS::Add(std::string_view id, const zip::Archive& archive, std::string_view earlier,
                                       const Acceptance& accept) const {
  TRY(CheckInstallableID(id));
  ExtractedPluginArchive extracted{.Path = text::Concat(InstallationDirectory(id), PartialSuffix)};
  TRY_OR(os::RemoveAll(extracted.Path), ExtractionFailed(error));
  Result<> added = Extract(id, archive, extracted);
  if (added) {
    added = Replace(id, earlier, extracted, accept);
  }
  if (!added) {
    Discard(extracted);
    return added.Err();
  }
  return extracted;
}

Result<> FS::Extract(std::string_view id, const zip::Archive& archive, ExtractedPluginArchive& extracted) const {
  TRY_OR(os::MakeDirectories(pluginsDir, ForFolders), ExtractionFailed(error));
  const os::Directory target = TRY_OR(os::Directory::Open(pluginsDir), ExtractionFailed(error));
  const Extraction extraction(pluginsDir, target, archive, id, extracted.Elsewhere, logger);
  for (size_t index = 0; index < archive.Members().size(); ++index) {
    const std::string& name = archive.Members()[index].Name;
    if (LeavesItsFolder(name)) {
      return ExtractionFailed(errors::Format(
          "archive member %q tries to write outside of plugin directory: %q, this can be a security risk", name,
          pluginsDir));
    }
    TRY_OR(extraction.Extract(index), ExtractionFailed(error));
  }

  const auto unusable = [](const Error& error) { return errors::Format("failed to convert to plugin DTO: %w", error); };
  const std::string place = InstallationDirectory(id);
  std::optional<InstalledPlugin> installed = TRY_OR(ReadInstalled(extracted.Path), unusable(error));
  if (!installed) {
    return unusable(errors::Format("could not find dist/plugin.json or plugin.json for %s in %s", id, place));
  }
  if (installed->ID.empty()) {
    return unusable(errors::Format("could not find valid plugin %s in %s", id, place));
  }
  extracted.ID = std::move(installed->ID);
  extracted.Version = std::move(installed->Info.Version);
  extracted.Dependencies = std::move(installed->Dependencies.Plugins);
  logger.Info(
      text::Format("Downloaded and extracted %s v%s zip successfully to %s", extracted.ID, extracted.Version, place));
  return {};
}

/// Moves an extracted plug-in to its place, and back when it is refused there.
Result<> FS::Replace(std::string_view id, std::string_view earlier, ExtractedPluginArchive& extracted,
                     const Acceptance& accept) const {
  const std::string place = path::Join(TRY_OR(os::RealPath(pluginsDir), ExtractionFailed(error)), id);
  const std::string aside = text::Concat(place, ReplacedSuffix);
  std::string replaced = earlier.empty() ? place : TRY_OR(os::RealPath(earlier), ExtractionFailed(error));
  for (const std::string& folder : {place, aside}) {
    if (IsWithin(folder, replaced)) {
      replaced = folder;  // A built plug-in lies deeper in its folder.
    } else {
      TRY_OR(os::RemoveAll(folder), ExtractionFailed(error));
    }
  }
  if (const Result<> moved = os::Rename(replaced, aside); moved) {
    logger.Debug(text::Concat("Removing existing installation of plugin ", replaced));
  } else if (!moved.Is(os::ErrNotExist)) {
    return ExtractionFailed(moved.Err());
  }

  const std::string partial = extracted.Path;
  Result<> added = os::Rename(partial, place);
  if (added) {
    extracted.Path = InstallationDirectory(id);
    added = accept ? accept(extracted) : Result<>();
  }
  if (!added) {
    Report(os::Rename(extracted.Path, partial));
    extracted.Path = partial;
    Report(os::Rename(aside, replaced));
    return added;
  }
  Report(os::Rename(aside, partial));
  Report(os::RemoveAll(partial));
  return {};
}

void FS::Discard(const ExtractedPluginArchive& extracted) const {
  Report(os::RemoveAll(extracted.Path));
  const Result<os::Directory> target = os::Directory::Open(pluginsDir);
  for (const std::string& path : extracted.Elsewhere) {
    Report(target ? target->Remove(path) : target.Status());
  }
}

void FS::Report(const Result<>& cleaned) const {
  if (!cleaned && !cleaned.Is(os::ErrNotExist)) {
    logger.Warn("Failed to clean up after the installation of a plugin", "err", cleaned.Err());
  }
}

}  // namespace lumeris::plugins::storage
