#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace lumeris::alertmanager::types {

/// Identifies a label set, and with it an alert or a group of alerts. Users see it, and instances compare it.
enum class Fingerprint : uint64_t {};

/// 16 hexadecimal digits.
std::string String(Fingerprint fingerprint);

/// The names and values that identify an alert, in ascending byte order of the names.
struct LabelSet : std::map<std::string, std::string, std::less<>> {
  using map::map;

  /// The value of a label; empty when there is none.
  std::string_view Get(std::string_view name) const;

  types::Fingerprint Fingerprint() const;

  /// `{alertname="test", job="api"}`, sorted by whole entries. It is a part of the keys that instances compare.
  std::string String() const;

  /// The order of lists: smaller sets come first.
  bool ComesBefore(const LabelSet& other) const;
};

}  // namespace lumeris::alertmanager::types
