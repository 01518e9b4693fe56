/*
 * Reads two versions separated by a space and fails when comparing them from the left and from the
 * right gives contradictory answers; inputs that do not parse are passed over.
 */
#include <cstdint>

#include "base/semver/version.h"
#include "base/text/strings.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const auto [first, second, found] = text::Cut({reinterpret_cast<const char*>(data), size}, " ");
  const Result<semver::Version> left = semver::Parse(first);
  const Result<semver::Version> right = semver::Parse(second);
  if (left && right && ((*left < *right) != (*right > *left) || (*left > *right) != (*right < *left))) {
    errors::Fail("the order of %q and %q depends on which is asked", first, second);
  }
  return 0;
}
