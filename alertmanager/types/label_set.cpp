/*
 * Gives a label set its identity: a 64-bit hash with a fixed-width text, and a quoted text form.
 * Hash and text start from the map's name order, so equal sets give equal results however they
 * were filled. Lookup and list order use the same sorted entries.
 */
#include "alertmanager/types/label_set.h"

#include <algorithm>
#include <vector>

#include "base/crypto/fnv.h"
#include "base/text/quote.h"
#include "base/text/strings.h"

namespace lumeris::alertmanager::types {

std::string String(Fingerprint fingerprint) {
  std::string digits(16, '0');
  auto rest = static_cast<uint64_t>(fingerprint);
  // Fills from the last digit, so leading zeros stay: 0x1f becomes "000000000000001f".
  for (auto digit = digits.rbegin(); rest != 0; ++digit, rest >>= 4) {
    *digit = "0123456789abcdef"[rest & 0xf];
  }
  return digits;
}

std::string_view LabelSet::Get(std::string_view name) const {
  const auto found = find(name);
  return found != end() ? std::string_view(found->second) : std::string_view();
}

Fingerprint LabelSet::Fingerprint() const {
  // Ends each name and value, so that a="bc" and ab="c" hash different bytes.
  constexpr std::string_view separator = "\xff";
  uint64_t hash = crypto::Fnv1aHash64("");
  for (const auto& [name, value] : *this) {
    for (const std::string_view piece : {std::string_view(name), separator, std::string_view(value), separator}) {
      hash = crypto::Fnv1aHash64(piece, hash);
    }
  }
  return types::Fingerprint(hash);
}

std::string LabelSet::String() const {
  std::vector<std::string> entries;
  entries.reserve(size());
  for (const auto& [name, value] : *this) {
    entries.push_back(text::Concat(name, "=", text::Quote(value)));
  }
  // This can differ from the order of names: "a0=" sorts before "a=", since '0' is less than '='.
  std::ranges::sort(entries);
  return text::Concat("{", text::Join(entries, ", "), "}");
}

bool LabelSet::ComesBefore(const LabelSet& other) const {
  if (size() != other.size()) {
    return size() < other.size();
  }
  // Both sizes are equal here, so `right` cannot run past its end.
  for (auto left = begin(), right = other.begin(); left != end(); ++left, ++right) {
    if (left->first != right->first) {
      // The set that lacks the smaller of the two names comes first.
      return left->first > right->first;
    }
    if (left->second != right->second) {
      return left->second < right->second;
    }
  }
  return false;
}

}  // namespace lumeris::alertmanager::types
