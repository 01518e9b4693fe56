/*
 * Appends to a log file and rotates it before a write that would take it past the limit. Write
 * opens the file when none is open and counts the bytes in size; Rotate renames the file, opens a
 * new one through Open and lets DeleteOldFiles clear out by name.
 */
#include "launch-service/logfile/rotating_file.h"

#include <fcntl.h>

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::logfile {

RotatingFile::RotatingFile(std::string path, Limits limits)
    : RotatingFile(std::move(path), limits, tasks::Clock::System()) {}

RotatingFile::RotatingFile(std::string path, Limits limits, const tasks::Clock& clock)
    : path(std::move(path)), limits(limits), clock(clock) {}

Result<> RotatingFile::Write(std::string_view data) {
  if (!file) {
    TRY(Open());
  }
  // An empty file isn't rotated, so data longer than the limit still goes into one file whole.
  if (size > 0 && size + static_cast<int64_t>(data.size()) > limits.FileSize) {
    TRY(Rotate());
  }
  TRY(file->Write(data));
  size += static_cast<int64_t>(data.size());
  return {};
}

Result<> RotatingFile::Open() {
  TRY(os::MakeDirectories(path::Dir(path)));
  os::File opened = TRY(os::File::Open(path, O_WRONLY | O_CREAT | O_APPEND, 0600));
  // Counts what an earlier run left in the file. The member file is set last, so after a failure
  // here the next write opens again.
  size = TRY(opened.Stat()).Size;
  file = std::move(opened);
  return {};
}

Result<> RotatingFile::Rotate() {
  Time now = clock.Now();
  // Looks for a free name, in steps of the smallest unit that names show.
  while (os::Stat(RotatedName(now))) {
    now += 1ms;
  }
  file.reset();  // Windows moves no open file.
  const Result<> moved = os::Rename(path, RotatedName(now));
  // Opens even if the move failed; writing then goes on in the old file.
  TRY(Open());
  if (moved) {
    DeleteOldFiles();
  }
  return {};
}

/// The names sort by time.
void RotatingFile::DeleteOldFiles() const {
  const std::string folder = path::Dir(path);
  const std::string oldest(path::Base(RotatedName(clock.Now().AddDate(0, 0, -limits.Days))));
  const std::string_view stem = text::TrimSuffix(path::Base(path), path::Ext(path));
  std::vector<std::string> names = os::ReadNames(folder).Or({});
  std::erase_if(names, [&](const std::string& name) {
    return name.size() != oldest.size() || !name.starts_with(text::Concat(stem, "-"));
  });
  // The inner minimum keeps the unsigned subtraction from wrapping around.
  const size_t surplus = names.size() - std::min(names.size(), limits.RotatedFiles);
  for (size_t i = 0; i < names.size(); ++i) {
    // Taking the surplus from the front relies on the names being listed in order.
    if (i < surplus || names[i] < oldest) {
      os::Remove(path::Join(folder, names[i])).Ignore();
    }
  }
}

std::string RotatingFile::RotatedName(const Time& time) const {
  const std::string_view extension = path::Ext(path);
  return text::Concat(text::TrimSuffix(path, extension), time.UTC().Format("-%Y-%m-%dT%H-%M-%S%3F"), extension);
}

}  // namespace lumeris::logfile
