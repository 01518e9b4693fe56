/*
 * Reads versions, prints them and puts them in order. Parse cuts off the build, takes the leading
 * run of digits and dots as the numbers and leaves the rest as the pre-release. Comparing goes
 * through the numbers place by place and turns to the pre-releases only when all of them are
 * equal.
 */
#include "base/semver/version.h"

#include <algorithm>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::semver {
namespace {

bool IsIdentifier(std::string_view word) {
  return !word.empty() &&
         std::ranges::all_of(word, [](char byte) { return text::IsAsciiAlphanumeric(byte) || byte == '-'; });
}

bool IsIdentifiers(std::string_view part) {
  return std::ranges::all_of(text::SplitViews(part, "."), IsIdentifier);
}

std::weak_ordering CompareIdentifiers(std::string_view left, std::string_view right) {
  const bool leftIsNumber = text::IsAsciiDigits(left);
  if (leftIsNumber != text::IsAsciiDigits(right)) {
    return leftIsNumber ? std::weak_ordering::less : std::weak_ordering::greater;
  }
  if (leftIsNumber) {
    // Compared as texts, for they may have any length.
    left = text::TrimLeft(left, "0");
    right = text::TrimLeft(right, "0");
    // Without leading zeros the longer number is the larger, and equal lengths compare like texts:
    // "02" equals "2", and "9" comes before "10".
    if (left.size() != right.size()) {
      return left.size() <=> right.size();
    }
  }
  return left <=> right;
}

std::weak_ordering ComparePreReleases(std::string_view left, std::string_view right) {
  if (left.empty() || right.empty()) {
    // false comes before true, so the side without a pre-release is the greater; two releases are
    // equal.
    return left.empty() <=> right.empty();
  }
  const std::vector<std::string_view> ours = text::SplitViews(left, ".");
  const std::vector<std::string_view> theirs = text::SplitViews(right, ".");
  // When one list begins with the whole other, the shorter comes first: "alpha" before "alpha.1".
  return std::lexicographical_compare_three_way(ours.begin(), ours.end(), theirs.begin(), theirs.end(),
                                                CompareIdentifiers);
}

uint64_t NumberAt(const Version& version, size_t place) {
  return place < version.Numbers.size() ? version.Numbers[place] : 0;
}

}  // namespace

std::string Version::String() const {
  std::string text = text::Join(Numbers, ".", [](uint64_t number) { return text::FormatUint(number); });
  if (!PreRelease.empty()) {
    text += "-" + PreRelease;
  }
  if (!Build.empty()) {
    text += "+" + Build;
  }
  return text;
}

std::weak_ordering Version::operator<=>(const Version& other) const {
  for (size_t place = 0; place < std::max(Numbers.size(), other.Numbers.size()); ++place) {
    if (const auto order = NumberAt(*this, place) <=> NumberAt(other, place); std::is_neq(order)) {
      return order;
    }
  }
  return ComparePreReleases(PreRelease, other.PreRelease);
}

Result<Version> Parse(std::string_view text) {
  const auto invalid = [text] { return errors::Format("invalid semantic version %q", text); };
  const auto [release, build, hasBuild] = text::Cut(text::TrimPrefix(text, "v"), "+");
  // "1.2rc1" gives "1.2" and "rc1". Without a pre-release the search yields npos, and substr takes
  // everything.
  const std::string_view numbers = release.substr(0, release.find_first_not_of("0123456789."));
  const std::string_view tail = release.substr(numbers.size());
  const std::string_view preRelease = text::TrimPrefix(tail, "-");
  // Asks the tail and hasBuild, not the parts, so that "1-" and "1+" are refused for their empty
  // parts.
  if ((!tail.empty() && !IsIdentifiers(preRelease)) || (hasBuild && !IsIdentifiers(build))) {
    return invalid();
  }

  Version version{.PreRelease = std::string(preRelease), .Build = std::string(build)};
  for (const std::string_view digits : text::SplitViews(numbers, ".")) {
    // Also refuses the empty words that "", "1." and "1..2" leave, and numbers beyond 64 bits.
    version.Numbers.push_back(TRY_OR(text::ParseUint(digits), invalid()));
  }
  return version;
}

}  // namespace lumeris::semver
