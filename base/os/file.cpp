#include "base/os/file.h"

#include <dirent.h>
#include <fcntl.h>
#include <glob.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "base/os/environment.h"
#include "base/tasks/activity.h"
#include "base/text/path.h"

namespace lumeris::os {
namespace {

using CText = std::unique_ptr<char, decltype(&std::free)>;

/// Repeats a system call while signals interrupt it.
template <class Call>
auto Uninterrupted(const char* name, Call call) {
  const tasks::Activity calling(tasks::Activity::Kind::SystemCall, name);
  auto result = call();
  while (result < 0 && errno == EINTR) {
    result = call();
  }
  return result;
}

/// Runs a system call on a path; it returns a negative number when it fails.
template <class Call>
Result<int> OnPath(const char* operation, std::string_view path, Call call) {
  if (path.contains('\0')) {
    return errors::Of(SystemError{operation, std::string(path), EINVAL});
  }
  const std::string terminated(path);
  const int result = Uninterrupted(operation, [&] { return call(terminated.c_str()); });
  if (result < 0) {
    return LastError(operation, path);
  }
  return result;
}

FileInfo InfoOf(std::string_view path, const struct stat& status) {
  using enum FileInfo::Type;
  const mode_t mode = status.st_mode;
  return {.Name = std::string(path::Base(path)),
          .Kind = S_ISREG(mode)   ? Regular
                  : S_ISDIR(mode) ? Directory
                  : S_ISLNK(mode) ? Link
                                  : Other,
          .Size = status.st_size,
          .Permissions = mode & 07777,
          .Modified = Time::FromUnix(status.st_mtim.tv_sec, status.st_mtim.tv_nsec)};
}

}  // namespace

Result<File> File::Open(std::string_view path) {
  return Open(path, O_RDONLY, 0);
}

Result<File> File::Open(std::string_view path, int flags, unsigned permissions) {
  const int number =
      TRY(OnPath("open", path, [&](const char* name) { return open(name, flags | O_CLOEXEC, permissions); }));
  return File(Descriptor(number), std::string(path));
}

Result<File> File::Create(std::string_view path, unsigned permissions) {
  return Open(path, O_WRONLY | O_CREAT | O_TRUNC, permissions);
}

Result<File> File::CreateAnonymous() {
  std::string name = TemporaryDirectory() + "/spool-XXXXXX";
  Descriptor made(mkostemp(name.data(), O_CLOEXEC));
  if (!made) {
    return LastError("open", name);
  }
  TRY(Remove(name));
  return File(std::move(made), std::move(name));
}

Result<size_t> File::Read(std::span<char> buffer) {
  const ssize_t count = Uninterrupted("read", [&] { return read(descriptor.Get(), buffer.data(), buffer.size()); });
  if (count < 0) {
    return LastError("read", path);
  }
  return count;
}

Result<size_t> File::ReadAt(std::span<char> buffer, int64_t offset) const {
  const ssize_t count =
      Uninterrupted("pread", [&] { return pread(descriptor.Get(), buffer.data(), buffer.size(), offset); });
  if (count < 0) {
    return LastError("read", path);
  }
  return count;
}

Result<> File::Write(std::string_view data) {
  while (!data.empty()) {
    const ssize_t count = Uninterrupted("write", [&] { return write(descriptor.Get(), data.data(), data.size()); });
    if (count < 0) {
      return LastError("write", path);
    }
    data.remove_prefix(count);
  }
  return {};
}

Result<> File::SeekTo(int64_t offset) {
  return lseek(descriptor.Get(), offset, SEEK_SET) < 0 ? LastError("seek", path) : Result<>();
}

Result<> File::Empty() {
  return Uninterrupted("ftruncate", [&] { return ftruncate(descriptor.Get(), 0); }) < 0 ? LastError("truncate", path)
                                                                                        : SeekTo(0);
}

Result<FileInfo> File::Stat() const {
  struct stat status;
  if (fstat(descriptor.Get(), &status) < 0) {
    return LastError("stat", path);
  }
  return InfoOf(path, status);
}

Result<> File::Sync() {
  return Uninterrupted("fsync", [&] { return fsync(descriptor.Get()); }) < 0 ? LastError("sync", path) : Result<>();
}

Result<> File::Close() {
  return close(descriptor.Release()) < 0 ? LastError("close", path) : Result<>();
}

Result<std::string> ReadFile(std::string_view path) {
  File file = TRY(File::Open(path));
  return io::ReadAll(file);
}

Result<> WriteFile(std::string_view path, std::string_view content, unsigned permissions) {
  File file = TRY(File::Create(path, permissions));
  TRY(file.Write(content));
  return file.Close();
}

Result<FileInfo> Stat(std::string_view path) {
  struct stat status;
  TRY(OnPath("stat", path, [&](const char* name) { return stat(name, &status); }));
  return InfoOf(path, status);
}

Result<FileInfo> StatLink(std::string_view path) {
  struct stat status;
  TRY(OnPath("lstat", path, [&](const char* name) { return lstat(name, &status); }));
  return InfoOf(path, status);
}

Result<std::vector<FileInfo>> ReadDirectory(std::string_view path) {
  const std::vector<std::string> names = TRY(ReadNames(path));
  std::vector<FileInfo> entries;
  for (const std::string& name : names) {
    Result<FileInfo> info = StatLink(std::string(path) + "/" + name);
    if (!info.Is(ErrNotExist)) {  // It may have been removed since it was listed.
      entries.push_back(TRY(std::move(info)));
    }
  }
  return entries;
}

Result<std::vector<std::string>> ReadNames(std::string_view path) {
  std::unique_ptr<DIR, int (*)(DIR*)> folder(nullptr, &closedir);
  TRY(OnPath("open", path, [&](const char* name) {
    folder.reset(opendir(name));
    return folder ? 0 : -1;
  }));

  std::vector<std::string> names;
  for (errno = 0; const dirent* entry = readdir(folder.get()); errno = 0) {
    if (const std::string_view name = entry->d_name; name != "." && name != "..") {
      names.emplace_back(name);
    }
  }
  if (errno != 0) {
    return LastError("readdir", path);
  }
  std::ranges::sort(names);
  return names;
}

std::vector<std::string> Glob(std::string_view folder, std::string_view pattern) {
  std::string literal;
  for (const char byte : folder) {
    if (std::string_view("*?[\\").contains(byte)) {
      literal += '\\';
    }
    literal += byte;
  }
  const std::string whole = path::Join(literal, pattern);
  std::vector<std::string> paths;
  glob_t matches{};
  if (!whole.contains('\0') && glob(whole.c_str(), GLOB_NOSORT, nullptr, &matches) == 0) {
    paths.assign(matches.gl_pathv, matches.gl_pathv + matches.gl_pathc);
  }
  globfree(&matches);
  std::ranges::sort(paths);
  return paths;
}

Result<> MakeDirectories(std::string_view path, unsigned permissions) {
  if (const Result<FileInfo> existing = Stat(path)) {
    return existing->IsDirectory() ? Result<>() : errors::Of(SystemError{"mkdir", std::string(path), ENOTDIR});
  }
  const size_t lastSlash = path.rfind('/', path.find_last_not_of('/'));
  if (lastSlash != std::string_view::npos && lastSlash > 0) {
    TRY(MakeDirectories(path.substr(0, lastSlash), permissions));
  }
  const Result<int> made = OnPath("mkdir", path, [&](const char* name) { return mkdir(name, permissions); });
  if (made.Is(ErrExist) && Stat(path).Or({}).IsDirectory()) {
    return {};  // Somebody else was quicker.
  }
  return made.Status();
}

Result<> Remove(std::string_view path) {
  return OnPath("remove", path, [](const char* name) { return std::remove(name); }).Status();
}

Result<> RemoveAll(std::string_view path) {
  const Result<FileInfo> info = StatLink(path);
  if (info.Is(ErrNotExist)) {
    return {};
  }
  if (TRY(info).IsDirectory()) {
    const std::vector<FileInfo> entries = TRY(ReadDirectory(path));
    for (const FileInfo& entry : entries) {
      TRY(RemoveAll(std::string(path) + "/" + entry.Name));
    }
  }
  return Remove(path);
}

Result<> Rename(std::string_view from, std::string_view to) {
  const std::string source(from);
  const std::string target(to);
  return OnPath("rename", source + " " + target,
                [&](const char*) { return std::rename(source.c_str(), target.c_str()); })
      .Status();
}

Result<> ChangePermissions(std::string_view path, unsigned permissions) {
  return OnPath("chmod", path, [&](const char* name) { return chmod(name, permissions); }).Status();
}

Result<std::string> RealPath(std::string_view path) {
  CText resolved(nullptr, &std::free);
  TRY(OnPath("lstat", path, [&](const char* name) {
    resolved.reset(realpath(name, nullptr));
    return resolved ? 0 : -1;
  }));
  return resolved.get();
}

Result<std::string> AbsolutePath(std::string_view path) {
  if (path.starts_with('/')) {
    return path::Clean(path);
  }
  return path::Clean(TRY(WorkingDirectory()) + "/" + std::string(path));
}

Result<std::string> WorkingDirectory() {
  const CText folder(getcwd(nullptr, 0), &std::free);
  if (!folder) {
    return LastError("getcwd");
  }
  return folder.get();
}

std::string TemporaryDirectory() {
  const std::string chosen = GetEnv("TMPDIR");
  return chosen.empty() ? "/tmp" : chosen;
}

}  // namespace lumeris::os
