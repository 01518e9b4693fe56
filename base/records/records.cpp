/*
 * Reads, stores, tests and names values that are known only by a description and an untyped
 * pointer. The kind in the description chooses the C++ type behind the pointer. Integers are
 * widened by Load on the way out and checked by Store on the way in, while IsZeroValue and
 * TypeName descend into parts through the description's own functions and fields.
 */
#include "base/records/records.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

namespace lumeris::records {
namespace {

// Enumerations and durations are described as the integers that they hold, so these copy bytes instead of casting.
template <class T>
T Load(const void* from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

template <class T, class Wide>
bool Store(void* to, Wide value) {
  // in_range compares the mathematical values even when the signs of the types differ. It refuses
  // -1 for a uint8_t, where an ordinary comparison could first turn -1 into a huge unsigned
  // number.
  if (!std::in_range<T>(value)) {
    return false;
  }
  const auto narrow = static_cast<T>(value);
  std::memcpy(to, &narrow, sizeof narrow);
  return true;
}

// Wide stays int64_t or uint64_t as the caller had it, so the range check sees the true value.
// Bool has no case here, although GetInteger reads it, and ends in Fail.
template <class Wide>
bool StoreInteger(Ref ref, Wide value) {
  switch (ref.type->kind) {
    case Kind::Int8:
      return Store<int8_t>(ref.value, value);
    case Kind::Int16:
      return Store<int16_t>(ref.value, value);
    case Kind::Int32:
      return Store<int32_t>(ref.value, value);
    case Kind::Int64:
      return Store<int64_t>(ref.value, value);
    case Kind::Uint8:
      return Store<uint8_t>(ref.value, value);
    case Kind::Uint16:
      return Store<uint16_t>(ref.value, value);
    case Kind::Uint32:
      return Store<uint32_t>(ref.value, value);
    case Kind::Uint64:
      return Store<uint64_t>(ref.value, value);
    default:
      errors::Fail("%s is not an integer", TypeName(*ref.type));
  }
}

}  // namespace

int64_t GetInteger(ConstRef ref) {
  switch (ref.type->kind) {
    case Kind::Bool:
      return Load<bool>(ref.value);
    case Kind::Int8:
      return Load<int8_t>(ref.value);
    case Kind::Int16:
      return Load<int16_t>(ref.value);
    case Kind::Int32:
      return Load<int32_t>(ref.value);
    case Kind::Uint8:
      return Load<uint8_t>(ref.value);
    case Kind::Uint16:
      return Load<uint16_t>(ref.value);
    case Kind::Uint32:
      return Load<uint32_t>(ref.value);
    case Kind::Int64:
    case Kind::Uint64:
      // A Uint64 of 18446744073709551615 comes back as -1; callers that care look at the kind and
      // cast it back.
      return Load<int64_t>(ref.value);
    default:
      errors::Fail("%s is not an integer", TypeName(*ref.type));
  }
}

bool SetInteger(Ref ref, int64_t value) {
  return StoreInteger(ref, value);
}

bool SetUnsigned(Ref ref, uint64_t value) {
  return StoreInteger(ref, value);
}

double GetFloat(ConstRef ref) {
  // Any kind but Float32 is read as a double, so callers must have checked that the kind is a
  // float.
  return ref.type->kind == Kind::Float32 ? Load<float>(ref.value) : Load<double>(ref.value);
}

void SetFloat(Ref ref, double value) {
  if (ref.type->kind == Kind::Float32) {
    *static_cast<float*>(ref.value) = static_cast<float>(value);
  } else {
    *static_cast<double*>(ref.value) = value;
  }
}

bool IsZeroValue(ConstRef ref) {
  const Type& type = *ref.type;
  switch (type.kind) {
    case Kind::Float32:
    case Kind::Float64:
      // Negative zero counts as zero here, and NaN does not.
      return GetFloat(ref) == 0;
    case Kind::Text:
      return static_cast<const std::string*>(ref.value)->empty();
    case Kind::Time:
    case Kind::Opaque:
      // Without the hook nothing is known of the content, so the value counts as not zero.
      return type.hooks.IsZero != nullptr && type.hooks.IsZero(ref.value);
    case Kind::Bytes:
    case Kind::List:
    case Kind::Map:
    case Kind::Optional:
      // Only presence counts: an optional that holds 0 is not a zero value.
      return type.length(ref.value) == 0;
    case Kind::Array:
      // The length of an array is fixed and says nothing, so its elements decide.
      for (size_t i = 0; i < type.length(ref.value); ++i) {
        if (!IsZeroValue({type.element(), type.at(ref.value, i)})) {
          return false;
        }
      }
      return true;
    case Kind::Record:
      return std::ranges::all_of(type.fields, [&](const Field& field) { return IsZeroValue(ref[field]); });
    default:
      return GetInteger(ref) == 0;
  }
}

// Containers and optionals have no name unless declared as types of their own, so theirs is built
// from their parts: a std::map from std::string to std::vector<int64_t> gives
// "map[string][]int64", and an optional text "*string". A declared name comes first and hides the
// structure.
std::string TypeName(const Type& type) {
  if (!type.name.empty()) {
    return std::string(type.name);
  }
  if (type.kind == Kind::Map) {
    return "map[" + TypeName(type.key()) + "]" + TypeName(type.element());
  }
  return (type.kind == Kind::Optional ? "*" : "[]") + TypeName(type.element());
}

}  // namespace lumeris::records
