#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/records/records.h"

namespace lumeris::data {

/// The names and values that identify a series, in ascending byte order of the names.
struct Labels : std::map<std::string, std::string, std::less<>> {
  using map::map;

  /// The value of a label; empty when there is none.
  std::string_view Get(std::string_view name) const;

  bool Equals(const Labels& other) const { return *this == other; }
  /// Whether every label of `subset` is here, with the same value.
  bool Contains(const Labels& subset) const;
  Labels Copy() const { return *this; }

  /// "a=1, b=2", without any quoting.
  std::string String() const;

  /// An object whose keys and values are escaped only as JSON requires, whatever the writer's own escaping.
  Result<> WriteJSON(json::Writer& writer) const;
  std::string MarshalJSON() const;
};
RECORD(Labels);

}  // namespace lumeris::data
