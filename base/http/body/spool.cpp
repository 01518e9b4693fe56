/*
 * Collects bytes in memory until a limit would be passed, then moves them to an anonymous file and
 * continues there for good, with offsets unchanged.
 */
#include "base/http/body/spool.h"

namespace lumeris::http {

Result<> Spool::LimitMemory(size_t limit) {
  maxMemory = limit;
  return memory.size() > maxMemory ? MoveToDisk() : Result<>();
}

Result<> Spool::Write(std::string_view data) {
  if (!file && memory.size() + data.size() > maxMemory) {
    TRY(MoveToDisk());
  }
  if (file) {
    TRY(file->Write(data));
  } else {
    memory += data;
  }
  size += data.size();
  return {};
}

Result<size_t> Spool::ReadAt(std::span<char> buffer, uint64_t offset) const {
  if (file) {
    return file->ReadAt(buffer, static_cast<int64_t>(offset));
  }
  return memory.copy(buffer.data(), buffer.size(), offset);
}

Result<> Spool::MoveToDisk() {
  os::File created = TRY(os::File::CreateAnonymous());
  TRY(created.Write(memory));
  // Set only after the write succeeded, so a failure leaves the content in memory.
  file = std::move(created);
  // Swapping releases the memory, which `clear` would keep as capacity.
  std::string().swap(memory);
  return {};
}

}  // namespace lumeris::http
