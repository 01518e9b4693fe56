/*
 * Compares two described values by walking their types in parallel. Compare picks the way by kind:
 * records, lists, maps and present optionals go down through Descend, which calls Compare again
 * for each part, while other values end in Report. An observer sees every step pushed and popped
 * around what is reported inside it. Without one, IsDecided cuts the walk short at the first
 * difference.
 */
#include "base/records/compare.h"

#include <algorithm>
#include <map>

#include "base/records/print.h"
#include "base/time/time.h"

namespace lumeris::records {
namespace {

size_t LengthOf(ConstRef list) {
  // Optionals are read through the same hooks, as lists of no or one element.
  return list.type->length(list.value);
}

ConstRef ElementOf(ConstRef list, size_t index) {
  return {list.type->element(), list.type->at(list.value, index)};
}

/// Whether an optional is absent, or a list or map without entries.
bool HoldsNothing(ConstRef optional) {
  if (LengthOf(optional) == 0) {
    return true;
  }
  const ConstRef held = ElementOf(optional, 0);
  return (held.type->kind == Kind::List || held.type->kind == Kind::Map) && LengthOf(held) == 0;
}

class Comparison {
 public:
  Comparison(const std::vector<const Field*>& ignored, ComparisonObserver* observer)
      : ignored(ignored), observer(observer) {}

  bool Compare(ConstRef left, ConstRef right) const {
    // Only the left type is looked at, so both values must be of the same type.
    switch (left.type->kind) {
      case Kind::Record:
        return CompareRecords(left, right);
      case Kind::Array:
      case Kind::List:
        return CompareLists(left, right);
      case Kind::Map:
        return CompareMaps(left, right);
      case Kind::Optional:
        if (LengthOf(left) == 1 && LengthOf(right) == 1) {
          return Descend({{}, ElementOf(left, 0), ElementOf(right, 0)});
        }
        // At least one side is absent here. Absent equals absent or an empty list, but an absent
        // number differs from a present 0.
        return Report(HoldsNothing(left) && HoldsNothing(right));
      default:
        return Report(AreEqual(left, right));
    }
  }

 private:
  static bool AreEqual(ConstRef left, ConstRef right) {
    switch (left.type->kind) {
      case Kind::Float32:
      case Kind::Float64:
        // As numbers, not as bits: 0.0 equals -0.0, and NaN differs even from itself.
        return GetFloat(left) == GetFloat(right);
      case Kind::Text:
        return detail::As<std::string>(left.value) == detail::As<std::string>(right.value);
      case Kind::Bytes:
        return detail::As<Bytes>(left.value) == detail::As<Bytes>(right.value);
      case Kind::Time:
        return detail::As<Time>(left.value) == detail::As<Time>(right.value);
      case Kind::Opaque:
        if (left.type->hooks.Equal == nullptr) {
          errors::Fail("%s has no ==", TypeName(*left.type));
        }
        return left.type->hooks.Equal(left.value, right.value);
      default:
        return GetInteger(left) == GetInteger(right);
    }
  }

  bool CompareRecords(ConstRef left, ConstRef right) const {
    bool equal = true;
    for (const Field& field : left.type->fields) {
      // Fields are matched by address, so `ignored` must point into the type's own description, as
      // the results of FindField do. The same field is then skipped at every depth.
      if (std::ranges::find(ignored, &field) != ignored.end()) {
        continue;
      }
      // Embedded records add no step, so their fields appear as if they were the outer record's
      // own.
      equal &=
          field.IsEmbedded() ? CompareRecords(left[field], right[field]) : Descend({&field, left[field], right[field]});
      if (IsDecided(equal)) {
        break;
      }
    }
    return equal;
  }

  bool CompareLists(ConstRef left, ConstRef right) const {
    const size_t leftLength = LengthOf(left);
    const size_t rightLength = LengthOf(right);
    // With an observer the walk goes on, to show which elements differ.
    if (IsDecided(leftLength == rightLength)) {
      return false;
    }
    // Where lists differ in length, those elements that are equal from the end on have only moved.
    size_t moved = 0;
    // The probes run without an observer, since they must not report anything. For [a, b, c] and
    // [a, x, b, c] two elements have moved, which leaves a against a and then x alone on the
    // right. Lists of the same length are compared index by index.
    while (leftLength != rightLength && moved < std::min(leftLength, rightLength) &&
           Comparison(ignored, nullptr)
               .Compare(ElementOf(left, leftLength - 1 - moved), ElementOf(right, rightLength - 1 - moved))) {
      ++moved;
    }

    bool equal = true;
    // `moved` is at most the shorter length, so the subtractions cannot wrap around.
    for (size_t i = 0; i < std::max(leftLength, rightLength) - moved && !IsDecided(equal); ++i) {
      Step step;
      Step::Indexes indexes;
      // Past its own remaining elements a side stays without a value, which Descend reports as a
      // difference.
      if (i < leftLength - moved) {
        indexes.Left = i;
        step.Left = ElementOf(left, i);
      }
      if (i < rightLength - moved) {
        indexes.Right = i;
        step.Right = ElementOf(right, i);
      }
      step.Place = indexes;
      equal &= Descend(step);
    }
    return equal;
  }

  bool CompareMaps(ConstRef left, ConstRef right) const {
    if (IsDecided(LengthOf(left) == LengthOf(right))) {
      return false;
    }
    // In the order of the keys' texts, since the maps may be unordered.
    struct Walk {
      ConstRef left;
      ConstRef right;
      // A multimap, so that keys with the same text do not displace each other. The steps point
      // into the maps, which must not change meanwhile.
      std::multimap<std::string, Step> steps;
    } walk{left, right, {}};
    // The callbacks capture nothing and get the walk through `state`. This pass takes every key of
    // the left map, and the right element is null where `find` has none.
    left.type->each(left.value, &walk, [](void* state, const void* key, const void* element) {
      auto& [left, right, steps] = *static_cast<Walk*>(state);
      const ConstRef keyRef(left.type->key(), key);
      const ConstRef other(left.type->element(), right.type->find(right.value, key));
      steps.emplace(Print(keyRef), Step{keyRef, {left.type->element(), element}, other});
    });
    right.type->each(right.value, &walk, [](void* state, const void* key, const void* element) {
      auto& [left, right, steps] = *static_cast<Walk*>(state);
      // Keys on both sides already have their step from the first pass.
      if (left.type->find(left.value, key) == nullptr) {
        const ConstRef keyRef(right.type->key(), key);
        steps.emplace(Print(keyRef), Step{keyRef, {}, {right.type->element(), element}});
      }
    });

    bool equal = true;
    for (const auto& [key, step] : walk.steps) {
      equal &= Descend(step);
      if (IsDecided(equal)) {
        break;
      }
    }
    return equal;
  }

  bool Descend(const Step& step) const {
    if (observer != nullptr) {
      observer->PushStep(step);
    }
    const bool isOnBothSides = step.Left.value != nullptr && step.Right.value != nullptr;
    // A part that one side lacks is reported between push and pop, so the observer knows its
    // place.
    const bool equal = isOnBothSides ? Compare(step.Left, step.Right) : Report(false);
    if (observer != nullptr) {
      observer->PopStep();
    }
    return equal;
  }

  bool Report(bool equal) const {
    if (observer != nullptr) {
      observer->Report(equal);
    }
    return equal;
  }

  /// Whether the comparison can end: the values differ, and no observer wants to know where else.
  bool IsDecided(bool equal) const { return !equal && observer == nullptr; }

  // Held by reference, so the list must outlive the comparison.
  const std::vector<const Field*>& ignored;
  ComparisonObserver* observer;
};

}  // namespace

const Field& FindField(const Type& record, std::string_view name) {
  const auto field = std::ranges::find(record.fields, name, &Field::name);
  if (field == record.fields.end()) {
    errors::Fail("%s has no field %s", TypeName(record), name);
  }
  return *field;
}

bool EqualValues(ConstRef left, ConstRef right, const std::vector<const Field*>& ignored,
                 ComparisonObserver* observer) {
  return Comparison(ignored, observer).Compare(left, right);
}

}  // namespace lumeris::records
