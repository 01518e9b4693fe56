#include "pkg/util/shortid.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/text/ascii.h"
#include "base/text/utf8.h"

namespace lumeris::util {

std::string GenerateShortUID() {
  return crypto::NewShortId();
}

bool IsValidShortUID(std::string_view uid) {
  return std::all_of(uid.begin(), uid.end(),
                     [](char byte) { return text::IsAsciiAlphanumeric(byte) || byte == '-' || byte == '_'; });
}

bool IsShortUIDTooLong(std::string_view uid) {
  constexpr size_t MaxLength = 40;
  return text::RuneCount(uid) > MaxLength;
}

}  // namespace lumeris::util
