#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"

namespace lumeris::dashdiffs {

/// How a value of one document became that of another. Values that are equal have none.
struct Delta {
  enum class Kind : uint8_t {
    Added,
    Deleted,
    Modified,
    Object,   ///< Both values are objects, and differ inside.
    Array,    ///< Both values are arrays, and differ inside.
    Moved,    ///< An element that is only elsewhere in its array, at its old place.
    Arrived,  ///< The same element at its new place.
  };

  Kind What = Kind::Modified;
  json::Value Old;
  json::Value New;

  /// The name, if it is a member of an object.
  std::string Name{};
  /// The place among the old container's members or elements. An added value stands before the old one at this place.
  size_t OldIndex = 0;
  /// The place in the new array.
  size_t NewIndex = 0;

  /// In the order of `OldIndex`.
  std::vector<Delta> Inner{};
};

/// The way from one document to another. Numbers are equal as doubles. The elements of an array keep their order as far
/// as that is possible; those without an equal are taken for the changed form of a similar one nearby.
std::optional<Delta> Compare(const json::Value& base, const json::Value& changed);

/// The delta of two containers as indented JSON, from which other programs can patch the old document: an added value
/// is [new], a changed one [old, new] or [patch, 0, 2], a deleted one [old, 0, 0]; an object with "_t": "a" stands for
/// an array, has keys like "_3" for old places, and tells with ["", 7, 3] where an element has gone.
Result<std::string> FormatDelta(const Delta& delta);

}  // namespace lumeris::dashdiffs
