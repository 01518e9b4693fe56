/*
 * Appends formatted records to a file and moves it aside when a limit is reached. Log formats,
 * takes the mutex, rotates if that is due, then writes and counts. The mutex guards live, so
 * IsRotationDue and DoRotate rely on their caller to hold it and to have a file open. Old files
 * are deleted by a task in cleanUps, which works on names and times alone and needs no lock.
 */
#include "pkg/infra/log/file_output.h"

#include <fcntl.h>

#include <algorithm>
#include <cstdio>

#include "base/text/path.h"

namespace lumeris::log {
namespace {

constexpr int MaxRotationsInADay = 999;

Result<int64_t> CountLines(const std::string& filename) {
  os::File file = TRY_OR(os::File::Open(filename), errors::Format("failed to open file %q: %w", filename, error));
  std::vector<char> block(32768);
  int64_t lines = 0;
  while (const size_t length = TRY(file.Read(block))) {
    lines += std::count(block.data(), block.data() + length, '\n');
  }
  return lines;
}

}  // namespace

Result<> FileLogWriter::Init() {
  if (options.Filename.empty()) {
    return errors::New("config must have filename");
  }
  return Reload();
}

Result<> FileLogWriter::Reload() {
  std::scoped_lock lock(mutex);
  // Open runs first, and TRY returns on failure before the assignment, so the present file stays
  // in use.
  live = TRY(Open());
  return {};
}

Result<> FileLogWriter::Close() {
  std::unique_lock lock(mutex);
  std::optional<LiveFile> closing = std::exchange(live, std::nullopt);
  // Released before the wait, so a long clean-up does not hold up Log, which already fails because
  // live is empty.
  lock.unlock();
  cleanUps.Wait().Ignore();
  return closing ? closing->file.Close() : Result<>();
}

Result<> FileLogWriter::Log(Record record) {
  const std::string line = TRY(options.Format(record));
  std::scoped_lock lock(mutex);
  if (!live) {
    return errors::Format("write %s: file already closed", options.Filename);
  }
  // Checked before writing, so a file may pass its limit by part of a record: with Maxsize 5 and
  // records of 4 bytes, the second is still written at size 4, and the third rotates at 8.
  if (IsRotationDue()) {
    Complain(DoRotate());
  }
  TRY(live->file.Write(line));
  ++live->lines;
  live->size += static_cast<int64_t>(line.size());
  return {};
}

Result<FileLogWriter::LiveFile> FileLogWriter::Open() const {
  os::File file = TRY(os::File::Open(options.Filename, O_WRONLY | O_APPEND | O_CREAT, 0644));
  const os::FileInfo info = TRY_OR(file.Stat(), errors::Format("get stat: %s", error));
  int64_t lines = 0;
  // Counting reads the whole file, so it is done only where a line limit will use the number.
  if (info.Size > 0 && options.Rotate && options.Maxlines > 0) {
    lines = TRY(CountLines(options.Filename));
  }
  return LiveFile{std::move(file), lines, info.Size, clock.Now().Day()};
}

bool FileLogWriter::IsRotationDue() const {
  return options.Rotate && ((options.Maxlines > 0 && live->lines >= options.Maxlines) ||
                            (options.Maxsize > 0 && live->size >= options.Maxsize) ||
                            (options.Daily && clock.Now().Day() != live->dayOfMonth));
}

Result<> FileLogWriter::DoRotate() {
  // Whoever took the file away will ask for a reload.
  if (!os::StatLink(options.Filename)) {
    return {};
  }
  const std::string rotatedName = TRY(FreeRotatedName());
  TRY_OR(os::Rename(options.Filename, rotatedName), errors::Format("rotate: %s", error));
  Result<LiveFile> successor = Open();
  if (!successor) {
    // Gives the live file its name back, so that the next record can try the rotation again.
    Complain(os::Rename(rotatedName, options.Filename));
    return errors::Format("rotate StartLogger: %s", successor.Err());
  }
  live = std::move(*successor);
  StartCleanUp();
  return {};
}

Result<std::string> FileLogWriter::FreeRotatedName() const {
  const std::string today = clock.Now().Format(layouts::DateOnly);
  for (int number = 1; number <= MaxRotationsInADay; ++number) {
    std::string name = text::Format("%s.%s.%03d", options.Filename, today, number);
    if (!os::StatLink(name)) {
      return name;
    }
  }
  return errors::Format("rotate: cannot find free log number to rename %s", options.Filename);
}

void FileLogWriter::StartCleanUp() {
  if (options.Maxdays <= 0) {
    return;
  }
  constexpr int64_t LongerThanAnyFileLives = 1'000'000;
  // The cap keeps the product in range: 7 days give 604800 seconds, and the largest result is
  // 86400000000, well inside int64_t.
  const int64_t keptSeconds = std::min(options.Maxdays, LongerThanAnyFileLives) * 86400;
  cleanUps.Start([this, before = Time::FromUnix(clock.Now().Unix() - keptSeconds)](const Context&) {
    Complain(DeleteOldLogs(path::Dir(options.Filename), before));
    return Result<>();
  });
}

// Goes into subfolders too. A file is deleted if it is older than the given time, its name begins
// with that of the log, and it is not the live file itself. Clean is applied to the configured
// name so that it compares equal to a joined path.
Result<> FileLogWriter::DeleteOldLogs(const std::string& folder, Time before) const {
  const std::vector<os::FileInfo> entries =
      TRY_OR(os::ReadDirectory(folder), errors::Format("unable to delete old log '%s', error: %v", folder, error));
  for (const os::FileInfo& entry : entries) {
    const std::string entryPath = path::Join(folder, entry.Name);
    if (entry.IsDirectory()) {
      TRY(DeleteOldLogs(entryPath, before));
    } else if (entry.Modified < before && entry.Name.starts_with(path::Base(options.Filename)) &&
               entryPath != path::Clean(options.Filename)) {
      // The clean-up after the previous rotation may have been quicker.
      if (Result<> removed = os::Remove(entryPath); !removed && !removed.Is(os::ErrNotExist)) {
        return removed;
      }
    }
  }
  return {};
}

void FileLogWriter::Complain(const Result<>& outcome) const {
  if (!outcome) {
    // Not sent through a logger, since the record could come back to Log, which holds the mutex
    // during a rotation.
    std::fputs(text::Format("FileLogWriter(%q): %s\n", options.Filename, outcome.Err()).c_str(), stderr);
  }
}

}  // namespace lumeris::log
