/*
 * Checks a channel pattern's first character, its other characters and its length, in this order.
 */
#include "pkg/services/live/pipeline/pattern/pattern.h"

#include <algorithm>

namespace lumeris::pattern {
namespace {

constexpr size_t MaxLength = 160;

/// The range from "A" to "z" holds six signs, too.
bool IsAllowed(char byte) {
  return (byte >= 'A' && byte <= 'z') || (byte >= '0' && byte <= '9') || std::string_view("-/=.:*").contains(byte);
}

}  // namespace

Result<> Valid(std::string_view pattern) {
  if (pattern.starts_with('/')) {
    return errors::New("pattern can't start with /");
  }
  if (!std::ranges::all_of(pattern, IsAllowed)) {
    return errors::Format("pattern format error, must match %s", R"(^[A-z0-9_\-/=.:*]*$)");
  }
  // Exactly 160 still passes. Only ASCII gets this far, so bytes and characters are the same
  // count. An empty pattern passes all checks.
  if (pattern.size() > MaxLength) {
    return errors::Format("pattern max length exceeded (%d)", MaxLength);
  }
  return {};
}

}  // namespace lumeris::pattern
