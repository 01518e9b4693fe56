#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/io/io.h"
#include "base/os/file.h"

namespace lumeris::http {

/// Bytes that are kept in memory while they are few, and from then on in a temporary file without a name.
/// Once nobody writes any more, it may be read from any number of threads.
class Spool final : public io::Writer {
 public:
  /// Moves to disk at once if it holds more than that already.
  Result<> LimitMemory(size_t limit);

  Result<> Write(std::string_view data) override;
  Result<size_t> ReadAt(std::span<char> buffer, uint64_t offset) const;
  uint64_t Size() const { return size; }

 private:
  Result<> MoveToDisk();

  size_t maxMemory = 0;
  uint64_t size = 0;
  std::string memory;
  std::optional<os::File> file;
};

}  // namespace lumeris::http
