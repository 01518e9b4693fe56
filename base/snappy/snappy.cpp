/*
 * Compresses bytes with the snappy library's block format, without any stream framing.
 */
#include "base/snappy/snappy.h"

#include <snappy.h>

namespace lumeris::snappy {

std::string Compress(std::string_view data) {
  std::string compressed;
  ::snappy::Compress(data.data(), data.size(), &compressed);
  return compressed;
}

}  // namespace lumeris::snappy
