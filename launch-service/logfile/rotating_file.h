#pragma once

#include <optional>
#include <string>

#include "base/io/io.h"
#include "base/os/file.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::logfile {

struct Limits {
  int64_t FileSize = int64_t{2} << 20;
  size_t RotatedFiles = 10;
  int Days = 31;  ///< How long rotated files are kept.
};

/// A log file that grows up to a size. Then it is moved beside itself, to a name with the time in UTC, such as
/// "server-2024-05-21T09-41-35.123.log", and a new one is begun. File and folder are made by the first write. A file
/// that can't be moved is written on. For one writer at a time.
class RotatingFile final : public io::Writer {
 public:
  explicit RotatingFile(std::string path, Limits limits = {});
  RotatingFile(std::string path, Limits limits, const tasks::Clock& clock);

  Result<> Write(std::string_view data) override;

 private:
  Result<> Open();
  Result<> Rotate();
  void DeleteOldFiles() const;
  std::string RotatedName(const Time& time) const;

  const std::string path;
  const Limits limits;
  const tasks::Clock& clock;
  std::optional<os::File> file;
  int64_t size = 0;
};

}  // namespace lumeris::logfile
