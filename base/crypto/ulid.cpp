/*
 * Writes the time as ten digits of base 32 and appends sixteen random digits of the same alphabet.
 */
#include "base/crypto/ulid.h"

#include <string_view>

#include "base/crypto/random.h"
#include "base/time/time.h"

namespace lumeris::crypto {
namespace {

/// Crockford's base 32.
constexpr std::string_view Digits = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";

}  // namespace

std::string NewUlid(const Time& now) {
  std::string ulid(10, '0');
  auto milliseconds = static_cast<uint64_t>(now.UnixMilli());
  // Filling from the right keeps leading zeros, without which texts would not sort by time.
  for (auto digit = ulid.rbegin(); digit != ulid.rend(); ++digit) {
    *digit = Digits[milliseconds % Digits.size()];
    milliseconds /= Digits.size();
  }
  return ulid + RandomText(16, Digits);
}

}  // namespace lumeris::crypto
