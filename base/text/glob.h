#pragma once

#include <string_view>

#include "base/errors/result.h"
#include "base/regex/regex.h"

namespace lumeris::text {

/// A wildcard pattern that must match a whole text:
///
///     *       any run of characters without a separator      **      any run of characters
///     ?       one character that is not a separator          [a-z_]  one of a class; [!a-z] one outside it
///     {a,b*}  one of the alternatives, which may nest        \x      the character x
///
/// Matching takes linear time. Immutable, cheap to copy, and safe to share between threads.
class Glob {
 public:
  /// `separators` are ASCII characters; without any, "*" and "**" are the same.
  static Result<Glob> Compile(std::string_view pattern, std::string_view separators = {});

  bool Matches(std::string_view text) const;

 private:
  explicit Glob(regex::Regex compiled);

  regex::Regex expression;
};

}  // namespace lumeris::text
