#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

/// Semantic versions, read as leniently as programs and plug-ins write them.
namespace lumeris::semver {

/// Numbers that one of two versions lacks count as 0. A pre-release comes before its release, and two of them compare
/// by semver.org's rules, so "beta.2" comes before "beta.10" but "beta2" after "beta10". The build takes no part.
///
///   if (version < semver::Version{{7, 10}}) ...
struct Version {
  std::vector<uint64_t> Numbers;
  std::string PreRelease{};
  std::string Build{};

  /// "1.2.3-beta.1+abc".
  std::string String() const;

  std::weak_ordering operator<=>(const Version& other) const;
  bool operator==(const Version& other) const { return std::is_eq(*this <=> other); }
};

/// Reads an optional "v", one or more numbers between dots, an optional pre-release part (after "-", or at once when it
/// begins with a letter) and an optional build part after "+": "9", "v1.2.3-beta.1+abc", "1.2rc1".
Result<Version> Parse(std::string_view text);

}  // namespace lumeris::semver
