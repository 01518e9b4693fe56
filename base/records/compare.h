#pragma once

#include <optional>
#include <string_view>
#include <variant>
#include <vector>

#include "base/records/records.h"

namespace lumeris::records {

/// The way from two values to a part that both can have.
struct Step {
  /// Where an element stands in either list, if it is there. Elements may have moved.
  struct Indexes {
    std::optional<size_t> Left;
    std::optional<size_t> Right;
  };
  using Key = ConstRef;

  /// A field of a record, an element of a list or an entry of a map. Nothing for the value of an optional.
  std::variant<std::monostate, const Field*, Indexes, Key> Place;

  ConstRef Left;  ///< Without a value where only the other side has the part; so is `Right`.
  ConstRef Right;
};

/// Follows a comparison. What it is given lasts as long as the compared values.
class ComparisonObserver {
 public:
  virtual ~ComparisonObserver() = default;

  virtual void PushStep(const Step& step) = 0;
  virtual void PopStep() = 0;

  /// Whether the values at the current place are equal. Only for those that are not compared by their parts.
  virtual void Report(bool equal) = 0;
};

/// A field of the record itself, not of its base classes. Throws when there is none.
const Field& FindField(const Type& record, std::string_view name);

template <class T>
const Field& FieldOf(std::string_view name) {
  return FindField(TypeOf<T>(), name);
}

bool EqualValues(ConstRef left, ConstRef right, const std::vector<const Field*>& ignored, ComparisonObserver* observer);

/// Whether two values of one type are equal in all their parts but the `ignored` fields. An absent list or map equals
/// an empty one, times are equal that mean the same instant, and a DESCRIBE_OPAQUE type needs an `==`. Without an
/// observer the comparison ends at the first difference.
template <class T>
bool Equal(const T& left, const T& right, const std::vector<const Field*>& ignored = {},
           ComparisonObserver* observer = nullptr) {
  return EqualValues(ConstRef::To(left), ConstRef::To(right), ignored, observer);
}

}  // namespace lumeris::records
