/*
 * Feeds arbitrary bytes to the parser and checks that no shorter part of a complete reply passes
 * for one.
 */
#include <cstdint>

#include "base/memcached/reply.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  const auto reply = memcached::ParseReply(input, "k");
  if (reply && reply->has_value()) {
    // A whole reply has at least its line end, so `size - 1` can't wrap around.
    for (const size_t cut : {size / 3, size / 2, size - 1}) {
      if (MUST(memcached::ParseReply(input.substr(0, cut), "k"))) {
        errors::Fail("a part of %q passed for a whole reply", input);
      }
    }
  }
  return 0;
}
