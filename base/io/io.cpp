/*
 * Moves bytes through readers and writers, in chunks of 32 KiB where a whole stream is drained.
 * The loops rest on `Read` returning 0 only at the end, and an error from either side ends them at
 * once.
 */
#include "base/io/io.h"

#include <algorithm>
#include <array>

#include "base/os/memory.h"

namespace lumeris::io {
namespace {

using Chunk = std::array<char, 32 * 1024>;

}  // namespace

Result<size_t> StringReader::Read(std::span<char> buffer) {
  const size_t count = data.copy(buffer.data(), buffer.size(), position);
  position += count;
  return count;
}

Result<> StringWriter::Write(std::string_view data) {
  Text += data;
  return {};
}

Result<size_t> LimitedReader::Read(std::span<char> buffer) {
  // Leaves the source alone once the limit is used up, as it must not be given an empty buffer.
  if (remaining == 0) {
    return 0;
  }
  const size_t count = TRY(source.Read(buffer.first(std::min<uint64_t>(buffer.size(), remaining))));
  remaining -= count;
  return count;
}

Result<std::string> ReadAll(Reader& reader, size_t limit) {
  std::string all;
  Chunk chunk;
  while (const size_t count = TRY(reader.Read(chunk))) {
    // `all` never exceeds the limit, so this subtraction cannot wrap, whereas adding the sizes
    // could overflow with a limit of `SIZE_MAX`.
    if (count > limit - all.size()) {
      return ErrTooLarge;
    }
    if (count > all.capacity() - all.size()) {
      // Asking for double the size keeps the copying in proportion to the input.
      os::ReserveToFill(all, 2 * all.size() + count);
    }
    all.append(chunk.data(), count);
  }
  return all;
}

Result<> ReadFull(Reader& reader, std::span<char> buffer) {
  for (size_t filled = 0; filled < buffer.size();) {
    const size_t count = TRY(reader.Read(buffer.subspan(filled)));
    if (count == 0) {
      return filled == 0 ? ErrEOF : ErrUnexpectedEOF;
    }
    filled += count;
  }
  return {};
}

Result<uint64_t> Copy(Writer& to, Reader& from) {
  uint64_t total = 0;
  Chunk chunk;
  while (const size_t count = TRY(from.Read(chunk))) {
    TRY(to.Write({chunk.data(), count}));
    total += count;
  }
  return total;
}

}  // namespace lumeris::io
