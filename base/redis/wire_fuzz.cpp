/*
 * Feeds arbitrary bytes to the parser in two halves, so that replies also get cut in the middle,
 * and takes out what is complete after each.
 */
#include <cstdint>

#include "base/redis/wire.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  redis::ReplyParser parser;
  for (const std::string_view piece : {input.substr(0, size / 2), input.substr(size / 2)}) {
    if (!parser.Feed(piece)) {
      break;
    }
    while (parser.Next().Or(std::nullopt)) {
    }
  }
  return 0;
}
