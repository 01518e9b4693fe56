#include "base/os/directory.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>

#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::os {
namespace {

/// Opens a folder, but no link to one.
constexpr int FolderFlags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;

}  // namespace

Result<Directory> Directory::Open(std::string_view path) {
  const std::string name(path);
  Descriptor opened(open(name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!opened) {
    return LastError("open", path);
  }
  return Directory(std::move(opened), name);
}

Result<Directory> Directory::Descend(std::string_view relative, std::optional<unsigned> madeWith) const {
  const auto refuse = [&](int code) { return errors::Of(SystemError{"open", std::string(relative), code}); };
  if (relative.contains('\0') || path::IsAbs(relative)) {
    return refuse(EINVAL);
  }
  // Step by step one could get deeper than any other call could follow.
  if (path.size() + relative.size() + 1 >= PATH_MAX) {
    return refuse(ENAMETOOLONG);
  }
  std::string reached = path;
  Descriptor folder(openat(descriptor.Get(), ".", FolderFlags));
  for (text::Halves next{.After = relative, .Found = true}; folder && next.Found;) {
    next = text::Cut(next.After, "/");
    if (next.Before.empty() || next.Before == ".") {
      continue;
    }
    if (next.Before == "..") {
      return refuse(EINVAL);
    }
    const std::string name(next.Before);
    reached = text::Concat(reached, "/", name);
    if (madeWith && mkdirat(folder.Get(), name.c_str(), *madeWith) < 0 && errno != EEXIST) {
      return LastError("mkdir", reached);
    }
    folder = Descriptor(openat(folder.Get(), name.c_str(), FolderFlags));
  }
  if (!folder) {
    return LastError("open", reached);
  }
  return Directory(std::move(folder), std::move(reached));
}

Result<> Directory::MakeDirectories(std::string_view relative, unsigned permissions) const {
  return Descend(relative, permissions).Status();
}

Result<Directory::Place> Directory::Find(std::string_view relative) const {
  const path::DirAndFile split = path::Split(relative);
  if (split.File.empty() || split.File == "." || split.File == ".." || split.File.contains('\0')) {
    return errors::Of(SystemError{"open", std::string(relative), EINVAL});
  }
  Directory folder = TRY(Descend(split.Dir, {}));
  return Place{.Folder = std::move(folder), .Name = std::string(split.File)};
}

Result<File> Directory::OpenFile(std::string_view relative, int flags, unsigned permissions) const {
  const Place place = TRY(Find(relative));
  std::string whole = text::Concat(path, "/", relative);
  Descriptor opened(
      openat(place.Folder.descriptor.Get(), place.Name.c_str(), flags | O_NOFOLLOW | O_CLOEXEC, permissions));
  if (!opened) {
    return LastError("open", whole);
  }
  return File(std::move(opened), std::move(whole));
}

Result<> Directory::MakeLink(std::string_view relative, std::string_view target) const {
  const Place place = TRY(Find(relative));
  if (symlinkat(std::string(target).c_str(), place.Folder.descriptor.Get(), place.Name.c_str()) < 0) {
    return LastError("symlink", text::Concat(path, "/", relative));
  }
  return {};
}

Result<> Directory::Remove(std::string_view relative) const {
  const Place place = TRY(Find(relative));
  if (unlinkat(place.Folder.descriptor.Get(), place.Name.c_str(), 0) < 0) {
    return LastError("remove", text::Concat(path, "/", relative));
  }
  return {};
}

}  // namespace lumeris::os
