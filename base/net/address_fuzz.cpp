/*
 * Feeds the same arbitrary bytes to three parsers and aborts, which the fuzzer takes as a crash,
 * when an accepted value changes on its round trip.
 */
#include <cstdint>
#include <cstdlib>

#include "base/net/address.h"

// Whatever is read must come out the same after it was written.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris::net;
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  const auto parts = SplitHostPort(text);
  const auto address = ParseIP(text);
  const auto network = ParseCIDR(text);
  if ((parts && MUST(SplitHostPort(JoinHostPort(parts->Host, parts->Port))) != *parts) ||
      (address && ParseIP(address->String()) != address) ||
      (network && MUST(ParseCIDR(network->String())) != *network)) {
    std::abort();
  }
  return 0;
}
