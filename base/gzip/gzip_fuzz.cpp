/*
 * Decompresses arbitrary bytes in both formats within 1 MiB, ignoring failures, then checks that
 * compressing them loses nothing, with their exact size as the limit.
 */
#include <cstdint>

#include "base/gzip/gzip.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  gzip::Decompress(std::string(input), 1 << 20).Ignore();
  gzip::Decompress(std::string(input), 1 << 20, gzip::Format::Zlib).Ignore();
  if (MUST(gzip::Decompress(gzip::Compress(input), size)) != input) {
    errors::Fail("compressing changed the data");
  }
  return 0;
}
