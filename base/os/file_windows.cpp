#include <fcntl.h>
#include <windows.h>

#include <algorithm>

#include "base/os/file.h"
#include "base/os/wide_text.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::os {
namespace {

HANDLE AsHandle(const Descriptor& descriptor) {
  return reinterpret_cast<HANDLE>(static_cast<intptr_t>(descriptor.Get()));
}

Result<std::wstring> WidePath(std::string_view operation, std::string_view path) {
  if (path.contains('\0')) {
    return errors::Of(SystemError{std::string(operation), std::string(path), ERROR_INVALID_NAME});
  }
  return ToWide(path);
}

/// For calls that return zero when they fail.
template <class Call>
Result<> OnPath(std::string_view operation, std::string_view path, Call call) {
  const std::wstring wide = TRY(WidePath(operation, path));
  return call(wide.c_str()) != 0 ? Result<>() : LastError(operation, path);
}

int64_t Join(DWORD high, DWORD low) {
  return static_cast<int64_t>(uint64_t{high} << 32 | low);
}

/// Works for every record in which the system describes files.
template <class Record>
FileInfo InfoOf(std::string_view path, const Record& record) {
  constexpr int64_t TicksPerSecond = 10'000'000;
  constexpr int64_t From1601To1970 = 11'644'473'600;
  const int64_t ticks = Join(record.ftLastWriteTime.dwHighDateTime, record.ftLastWriteTime.dwLowDateTime);
  const bool isFolder = (record.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY) != 0;
  return {.Name = std::string(path::Base(path)),
          .Kind = isFolder ? FileInfo::Type::Directory : FileInfo::Type::Regular,
          .Size = Join(record.nFileSizeHigh, record.nFileSizeLow),
          .Permissions = isFolder ? 0755U : 0644U,
          .Modified = Time::FromUnix(ticks / TicksPerSecond - From1601To1970, ticks % TicksPerSecond * 100)};
}

}  // namespace

Result<File> File::Open(std::string_view path) {
  return Open(path, O_RDONLY, 0);
}

/// Who may use the file is inherited from its folder.
Result<File> File::Open(std::string_view path, int flags, unsigned /*permissions*/) {
  const std::wstring wide = TRY(WidePath("open", path));
  const bool writes = (flags & (O_WRONLY | O_RDWR)) != 0;
  const DWORD access = (writes ? 0 : GENERIC_READ) | ((flags & O_RDWR) != 0 ? GENERIC_READ : 0) |
                       (!writes                   ? 0
                        : (flags & O_APPEND) != 0 ? FILE_APPEND_DATA | FILE_READ_ATTRIBUTES
                                                  : GENERIC_WRITE);
  const DWORD disposition = (flags & O_CREAT) == 0   ? OPEN_EXISTING
                            : (flags & O_TRUNC) != 0 ? CREATE_ALWAYS
                                                     : OPEN_ALWAYS;
  HANDLE handle = CreateFileW(wide.c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr,
                              disposition, FILE_ATTRIBUTE_NORMAL, nullptr);
  if (handle == INVALID_HANDLE_VALUE) {
    return LastError("open", path);
  }
  return File(Descriptor(static_cast<int>(reinterpret_cast<intptr_t>(handle))), std::string(path));
}

Result<size_t> File::Read(std::span<char> buffer) {
  DWORD count = 0;
  if (::ReadFile(AsHandle(descriptor), buffer.data(), static_cast<DWORD>(buffer.size()), &count, nullptr) == 0) {
    return LastError("read", path);
  }
  return count;
}

Result<> File::Write(std::string_view data) {
  while (!data.empty()) {
    DWORD count = 0;
    const auto size = static_cast<DWORD>(std::min(data.size(), size_t{1} << 30));
    if (::WriteFile(AsHandle(descriptor), data.data(), size, &count, nullptr) == 0) {
      return LastError("write", path);
    }
    data.remove_prefix(count);
  }
  return {};
}

Result<FileInfo> File::Stat() const {
  BY_HANDLE_FILE_INFORMATION record;
  if (GetFileInformationByHandle(AsHandle(descriptor), &record) == 0) {
    return LastError("stat", path);
  }
  return InfoOf(path, record);
}

Result<std::string> ReadFile(std::string_view path) {
  File file = TRY(File::Open(path));
  return io::ReadAll(file);
}

Result<FileInfo> Stat(std::string_view path) {
  WIN32_FILE_ATTRIBUTE_DATA record;
  TRY(OnPath("stat", path,
             [&](const wchar_t* name) { return GetFileAttributesExW(name, GetFileExInfoStandard, &record); }));
  return InfoOf(path, record);
}

Result<std::vector<std::string>> ReadNames(std::string_view path) {
  const std::wstring pattern = TRY(WidePath("open", text::Concat(path, "/*")));
  WIN32_FIND_DATAW entry;
  const std::unique_ptr<void, decltype(&FindClose)> search(FindFirstFileW(pattern.c_str(), &entry), &FindClose);
  if (search.get() == INVALID_HANDLE_VALUE) {
    return LastError("open", path);
  }
  std::vector<std::string> names;
  do {
    if (std::string name = FromWide(entry.cFileName); name != "." && name != "..") {
      names.push_back(std::move(name));
    }
  } while (FindNextFileW(search.get(), &entry) != 0);
  if (GetLastError() != ERROR_NO_MORE_FILES) {
    return LastError("readdir", path);
  }
  std::ranges::sort(names);
  return names;
}

Result<> MakeDirectories(std::string_view path, unsigned permissions) {
  if (Stat(path).Or({}).IsDirectory()) {
    return {};
  }
  if (const std::string parent = path::Dir(path); parent != path && parent != "." && !parent.ends_with(':')) {
    TRY(MakeDirectories(parent, permissions));
  }
  const Result<> made = OnPath("mkdir", path, [](const wchar_t* name) { return CreateDirectoryW(name, nullptr); });
  return made.Is(ErrExist) && Stat(path).Or({}).IsDirectory() ? Result<>() : made;
}

Result<> Remove(std::string_view path) {
  return OnPath("remove", path, [](const wchar_t* name) { return DeleteFileW(name); });
}

Result<> Rename(std::string_view from, std::string_view to) {
  const std::wstring target = TRY(WidePath("rename", to));
  return OnPath("rename", from,
                [&](const wchar_t* name) { return MoveFileExW(name, target.c_str(), MOVEFILE_REPLACE_EXISTING); });
}

}  // namespace lumeris::os
