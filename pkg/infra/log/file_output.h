#pragma once

#include <mutex>
#include <optional>

#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "pkg/infra/log/formats.h"

namespace lumeris::log {

struct FileOptions {
  std::string Filename;
  Formatter Format = FormatText;

  bool Rotate = true;
  // Reasons to begin a new file. A limit of zero or less is none.
  int64_t Maxlines = 1'000'000;
  int64_t Maxsize = int64_t{1} << 28;
  bool Daily = true;
  /// After a rotation, older files than this are deleted. Zero or less keeps them all.
  int64_t Maxdays = 7;
};

/// Writes records to a file, which it moves to NAME.YYYY-MM-DD.NNN when it is full or from another day.
///
/// Trouble with rotating or cleaning up goes to standard error and loses no record: the open file stays in use until
/// its successor is open.
class FileLogWriter final : public Output {
 public:
  explicit FileLogWriter(FileOptions options, const tasks::Clock& clock = tasks::Clock::System())
      : options(std::move(options)), clock(clock) {}

  /// Opens the file, or makes it. Its folder must exist.
  Result<> Init();

  Result<> Log(Record record) override;

  /// Opens the file by its name again, also after `Close`.
  Result<> Reload() override;

  /// Waits for a clean-up that is under way. Records fail from now on.
  Result<> Close() override;

 private:
  struct LiveFile {
    os::File file;
    int64_t lines;
    int64_t size;
    int dayOfMonth;
  };

  Result<LiveFile> Open() const;
  bool IsRotationDue() const;
  Result<> DoRotate();
  Result<std::string> FreeRotatedName() const;
  void StartCleanUp();
  Result<> DeleteOldLogs(const std::string& folder, Time before) const;
  void Complain(const Result<>& outcome) const;

  const FileOptions options;
  const tasks::Clock& clock;
  std::mutex mutex;
  std::optional<LiveFile> live;
  tasks::Group cleanUps;
};

}  // namespace lumeris::log
